import { PREVIOUS_CONVERSATION_TITLE, UNNAMED_CONVERSATION_TITLE } from '@zolt/agent-protocol/conversation';
import { shortenText } from '@zolt/agent-protocol/whole-characters';
import type { UpdateStatus } from '@zolt/agent-runtime/protocol/app';
import type { ConversationRow } from '@zolt/agent-runtime/protocol/chat';
import type { PageBase, PageModule, Translate } from '../page';

export interface Header {
  setTitle(title: string): void;
  /** Uses the first message as the title if the conversation has none. */
  adoptFirstMessage(text: string): void;
}

const TITLE_MAX_CHARS = 40;

interface UpdatePill {
  label: string;
  visible: boolean;
  disabled?: boolean;
  ready?: boolean;
  error?: boolean;
}

export function createHeader({ zolt, t, el }: PageBase): PageModule<Header> {
  function setUpdatePill({
    label,
    visible,
    disabled = false,
    ready = false,
    error = false,
  }: UpdatePill): void {
    el.updatePill.hidden = !visible;
    if (!visible) return;
    el.updatePill.textContent = label;
    el.updatePill.disabled = disabled;
    el.updatePill.classList.toggle('is-ready', ready);
    el.updatePill.classList.toggle('is-error', error);
  }

  function showUpdateStatus(status: UpdateStatus): void {
    if (status.kind === 'idle' || status.kind === 'checking') {
      setUpdatePill({ label: '', visible: false });
    } else if (status.kind === 'downloading') {
      const v = status.version ? ` v${status.version}` : '';
      const label = t('update.downloading', { v, percent: status.percent });
      setUpdatePill({ label, visible: true, disabled: true });
    } else if (status.kind === 'ready') {
      setUpdatePill({
        label: t('update.readyLabel', { version: status.version }),
        visible: true,
        ready: true,
      });
    } else {
      setUpdatePill({ label: t('update.failed'), visible: true, disabled: true, error: true });
    }
  }

  return {
    verbs: {
      setTitle(title) {
        el.convTitle.textContent = title;
      },
      adoptFirstMessage(text) {
        const current = el.convTitle.textContent?.trim();
        if (text && (!current || current === t('header.newChat'))) {
          el.convTitle.textContent = titleFromFirstMessage(text);
        }
      },
    },
    start() {
      zolt.onUpdateStatus(showUpdateStatus);
      el.updatePill.addEventListener('click', () => {
        if (!el.updatePill.classList.contains('is-ready')) return;
        setUpdatePill({ label: t('update.restarting'), visible: true, disabled: true });
        void zolt.applyUpdate();
      });
    },
  };
}

export function headerTitleFromList(
  id: string | undefined,
  rows: readonly ConversationRow[],
  t: Translate,
): string | undefined {
  return nameOf(t, rows.find((row) => row.clientId === id)?.title);
}

/** Returns the title to show for a stored one. Undefined if the conversation has no title yet. */
export function nameOf(t: Translate, storedTitle = ''): string | undefined {
  const title = storedTitle.trim();
  if (title === PREVIOUS_CONVERSATION_TITLE) return t('conv.previous');
  return title === UNNAMED_CONVERSATION_TITLE ? undefined : title || undefined;
}

export function titleFromFirstMessage(text: string, max = TITLE_MAX_CHARS): string {
  return shortenText(text.replace(/\s+/g, ' ').trim(), max);
}
