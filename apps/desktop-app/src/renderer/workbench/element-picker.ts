import type { PickedElement } from '@zolt/agent-runtime/protocol/preview';
import type { Needs, PageModule } from '../page';
import { setHidden } from '../widgets/dom';
import { isDrawerTab } from './pane-stage';
import { pickedChipLabel } from './picked-element';

/** Lets the student pick an element of their page. The next message will be about that element. */
export interface Picker {
  readonly isPicking: boolean;
  readonly pickedElement: PickedElement | undefined;
  togglePickMode(): void;
  /** Shows the picked element in the composer, or removes it if `element` is undefined. */
  setPickedElement(element: PickedElement | undefined): void;
}

export function createPicker(page: Needs<'pane'>): PageModule<Picker> {
  const { zolt, el } = page;
  let isPicking = false;
  let pickedElement: PickedElement | undefined;

  function setPickMode(on: boolean): void {
    isPicking = on;
    zolt.previewPickToggle(on);
    page.pane.renderPane();
  }

  function togglePickMode(): void {
    if (!isPicking && (!page.pane.isOpen || isDrawerTab(page.pane.activeTab))) {
      page.pane.setPaneTab(page.pane.stageTab, true);
      page.pane.setPreviewPaneOpen(true);
    }
    setPickMode(!isPicking);
  }

  function setPickedElement(element: PickedElement | undefined): void {
    pickedElement = element;
    setHidden(el.pickedChip, !element);
    el.pickedChipLabel.textContent = element ? pickedChipLabel(element) : '';
    el.pickedChipLabel.title = element?.selector ?? '';
  }

  return {
    verbs: {
      get isPicking() {
        return isPicking;
      },
      get pickedElement() {
        return pickedElement;
      },
      togglePickMode,
      setPickedElement,
    },
    start() {
      zolt.onPreviewElementPicked((element) => {
        isPicking = false; // the preview has already ended pick mode
        setPickedElement(element);
        page.pane.renderPane();
        el.input.focus();
      });
      el.panePickCancel.addEventListener('click', () => setPickMode(false));
      el.pickedChipClear.addEventListener('click', () => {
        setPickedElement(undefined);
        el.input.focus();
      });
    },
  };
}
