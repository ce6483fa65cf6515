import { getMainLocale } from '@zolt/agent-runtime/i18n/main-texts';

const ANSWER_LANGUAGE = {
  en: 'Always respond in English. Keep code, file paths, identifiers, and command names unchanged.',
  ko: '답변은 한국어로 작성하세요. 파일 경로·명령어·코드·식별자는 원문 그대로 두세요.',
};

const WEB_OFFICE = {
  en:
    'This message came from the web office. Keep file paths, commands, code and identifiers as they are, and ' +
    'answer in the language of this message.',
  ko:
    '이 메시지는 웹 사무실 화면에서 왔습니다. 답변은 한국어로 작성하세요. ' +
    '다만 파일 경로·명령어·코드·식별자는 번역하지 말고 원문 그대로 두세요.',
};

const NO_QUESTION_CARDS = {
  en:
    'Question cards cannot be answered in the web office, so ask in your text instead of calling ask_choice or ' +
    'fill_blanks.',
  ko: '웹 사무실에서는 질문 카드에 답할 수 없으니, ask_choice나 fill_blanks를 부르지 말고 글로 물어보세요.',
};

/**
 * All notes on how to answer. Each note applies only to the turn that it was sent with. Stored conversations contain
 * these texts, so a changed text would no longer be recognized there.
 */
export const ANSWER_NOTES = [ANSWER_LANGUAGE, WEB_OFFICE, NO_QUESTION_CARDS].flatMap(Object.values<string>);

/** Tells the model how to answer a message from a paired web page. */
export const officeNote = () => `${WEB_OFFICE[getMainLocale()]} ${NO_QUESTION_CARDS[getMainLocale()]}`;

/** Returns a note for the model if the app's language has changed since the host's system prompt was written. */
export function localeDriftNote(promptLocale: 'ko' | 'en'): string | undefined {
  const locale = getMainLocale();
  return locale === promptLocale ? undefined : ANSWER_LANGUAGE[locale];
}

export function joinNotes(...notes: (string | undefined)[]): string | undefined {
  return notes.filter(Boolean).join('\n\n') || undefined;
}
