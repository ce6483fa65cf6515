import { getMainLocale } from '@zolt/agent-runtime/i18n/main-texts';

const ANSWER_LANGUAGE = {
  en: 'Always respond in English. Keep code, file paths, identifiers, and command names unchanged.',
  ko: '답변은 한국어로 작성하세요. 파일 경로·명령어·코드·식별자는 원문 그대로 두세요.',
};

export const LANGUAGE_NOTES = Object.values(ANSWER_LANGUAGE);

/** Tells the model the app's language when it has changed since the host's system prompt was written. */
export function localeDriftNote(promptLocale: 'ko' | 'en'): string | undefined {
  const locale = getMainLocale();
  return locale === promptLocale ? undefined : ANSWER_LANGUAGE[locale];
}

export function joinNotes(...notes: (string | undefined)[]): string | undefined {
  return notes.filter(Boolean).join('\n\n') || undefined;
}
