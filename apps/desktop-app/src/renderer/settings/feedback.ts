import type { Needs, PageModule } from '../page';
import { readStored, writeStored } from '../page-storage';

/** The form for feedback to the makers of the app. Unsent text is kept until the student signs out. */
export interface Feedback {
  clearStatus(): void;
}

const DRAFT_KEY = 'zolt-feedback-draft';
const AUTH_ERRORS: ReadonlySet<string | undefined> = new Set(['not_signed_in', 'http_401', 'http_403']);

export function createFeedback(page: Needs<'session'>): PageModule<Feedback> {
  const { zolt, t, el } = page;
  const { settingsFeedback: box, settingsFeedbackSend: button, settingsFeedbackStatus: status } = el;

  function emptyBox(): void {
    box.value = '';
    writeStored(DRAFT_KEY, '');
  }

  async function sendSettingsFeedback(): Promise<void> {
    const message = box.value.trim();
    if (!message) {
      status.textContent = t('feedback.empty');
      box.focus();
      return;
    }
    if (button.disabled) return;
    button.disabled = true;
    box.disabled = true;
    status.textContent = t('feedback.sending');
    status.textContent = t(await submit(message));
    button.disabled = false;
    box.disabled = false;
    if (el.settingsDialog.open) box.focus();
  }

  async function submit(message: string) {
    try {
      const { ok, error } = await zolt.submitFeedback(message);
      if (!ok) return AUTH_ERRORS.has(error) ? 'feedback.reauth' : 'feedback.failed';
      emptyBox();
      return 'feedback.thanks';
    } catch {
      return 'feedback.failed';
    }
  }

  return {
    verbs: {
      clearStatus() {
        status.textContent = '';
      },
    },
    start() {
      box.value = readStored(DRAFT_KEY) ?? '';
      box.addEventListener('input', () => writeStored(DRAFT_KEY, box.value));
      button.addEventListener('click', () => void sendSettingsFeedback());
      box.addEventListener('keydown', (event) => {
        if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return;
        event.preventDefault();
        void sendSettingsFeedback();
      });
    },
    signInChanged() {
      if (!page.session.signedIn) emptyBox();
    },
  };
}
