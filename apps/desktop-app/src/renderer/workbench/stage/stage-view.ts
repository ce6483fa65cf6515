import type { PreviewBounds } from '@zolt/agent-runtime/protocol/preview';
import type { Needs, PageModule } from '../../page';
import { setHidden } from '../../widgets/dom';
import type { PaneStageLayout } from '../pane-stage';
import { isLocalhostUrl } from './preview-address';
import { chooseStageNotice } from './stage-notice';

/**
 * Positions the view in which the main process shows the student's page. The view is always on top, so it is hidden
 * while something else, such as a menu, needs its space.
 */
export interface StageView {
  renderStage(layout: PaneStageLayout): void;
  renderAddress(): void;
  scheduleReconcilePreviewView(): void;
  /** Focuses the page in the view as soon as it shows. */
  enter(): void;
}

export function createStageView(
  page: Needs<'announcer' | 'pane' | 'paneMenu' | 'picker' | 'stage'>,
): PageModule<StageView> {
  const { zolt, t, el } = page;
  let isReconcileScheduled = false;
  let isEntryPending = false;

  function renderStage(layout: PaneStageLayout): void {
    if (page.pane.isOpen) {
      renderNotice();
      renderAddress();
      setHidden(el.panePickHint, !page.picker.isPicking);
    }
    reconcilePreviewView(layout);
  }

  function renderNotice(): void {
    const notice = chooseStageNotice(t, page.stage.facts);
    setHidden(el.previewPaneEmpty, !notice);
    setHidden(el.previewStart, notice?.start === undefined);
    el.previewEmptyText.textContent = notice?.text ?? '';
    el.previewStart.textContent = notice?.start ?? '';
    renderStartNote(notice?.start !== undefined);
    // Needed for a server's page, too: the answer decides whether that page reloads after changes.
    void page.stage.ensureStaticPreviewIfStatic();
  }

  /** Warns the student before they start code that would run outside the sandbox. */
  function renderStartNote(canStart: boolean): void {
    const { isDevConfined } = page.stage.facts;
    if (canStart && isDevConfined === undefined) void page.stage.askForSandbox();
    setHidden(el.previewStartNote, !canStart || isDevConfined !== false);
  }

  function renderAddress(): void {
    const { url = '', hasFailed } = page.stage.facts;
    const address = (!hasFailed && page.stage.navState?.url) || url;
    el.paneAddress.value = address;
    el.paneAddress.title = address;
    // A remote page could imitate the app and ask for a password, so its URL is always visible.
    setHidden(el.paneAddress, isLocalAddress(address) && !page.paneMenu.isAddressShown);
  }

  function reconcilePreviewView(layout: PaneStageLayout): void {
    const { url, hasFailed, hasStopped } = page.stage.facts;
    const isCovered = el.chatScreen.hidden || document.querySelector('dialog[open]') !== null;
    const isOnScreen = page.pane.isOpen && layout.stageVisible && !isCovered;
    setHidden(el.previewPaneHint, !(isOnScreen && hasFailed && !hasStopped));
    const isDragging = document.body.classList.contains('resizing-columns');
    const body = el.previewPaneBody.getBoundingClientRect();
    if (url === undefined) {
      page.stage.requestHome(); // the next page must load from scratch, even if its URL is the same
      // Announces why there is no page to focus.
      if (isEntryPending) page.announcer.say(el.previewEmptyText.textContent);
      isEntryPending = false;
    }
    const { x, y, width, height } = body;
    const bounds: PreviewBounds = { x, y, width, height };
    const { isChosen } = page.stage;
    if (!isOnScreen || hasFailed || isDragging || isOverlaid(body)) zolt.previewViewHide();
    else if (url === undefined) zolt.previewViewBounds(bounds);
    else {
      zolt.previewViewShow({
        url,
        bounds,
        isChosen,
        name: t(page.pane.stageTab === 'lesson' ? 'pane.tabLesson' : 'pane.tabWork'),
        ...(page.stage.takeHomeRequest() && { home: true }),
        ...(isEntryPending && { isEntered: true }),
      });
      isEntryPending = false;
    }
  }

  function scheduleReconcilePreviewView(): void {
    if (isReconcileScheduled) return;
    isReconcileScheduled = true;
    requestAnimationFrame(() => {
      isReconcileScheduled = false;
      reconcilePreviewView(page.pane.stageLayoutNow());
    });
  }

  return {
    verbs: {
      renderStage,
      renderAddress,
      scheduleReconcilePreviewView,
      enter() {
        isEntryPending = true;
        scheduleReconcilePreviewView();
      },
    },
    start() {
      addEventListener('resize', scheduleReconcilePreviewView);
      const observer = new MutationObserver(scheduleReconcilePreviewView);
      observer.observe(document.documentElement, { subtree: true, attributeFilter: ['hidden', 'open'] });
      observer.observe(document.body, { attributeFilter: ['class'] }); // for `resizing-columns`, which hides the view
      el.previewHintOpen.addEventListener('click', () => {
        const url = page.stage.currentStageUrl();
        if (url !== undefined) void zolt.openExternalUrl(url);
      });
    },
  };
}

const isLocalAddress = (address: string) => /^(file:|$)/.test(address) || isLocalhostUrl(address);

function isOverlaid(stage: DOMRect): boolean {
  return [...document.querySelectorAll('.popover, .sidebar')].some((popover) => {
    const { left, right, top, bottom, width, height } = popover.getBoundingClientRect();
    if (width === 0 || height === 0) return false; // hidden
    return left < stage.right && right > stage.left && top < stage.bottom && bottom > stage.top;
  });
}
