import type { LocalizedLabel } from '@zolt/agent-protocol/mission-spec';

/** One line in Korean and in English. */
export type Line = readonly [ko: string, en: string];

export const BLANK: Line = ['', ''];

/** A text of several lines, both languages side by side. The card keeps single line breaks: wrap no paragraph. */
export function text(...lines: readonly Line[]): LocalizedLabel {
  return {
    ko: lines.map(([ko]) => ko).join('\n'),
    en: lines.map(([, en]) => en).join('\n'),
  };
}

/** Several texts with a blank line between them. */
export function paragraphs(...texts: readonly LocalizedLabel[]): LocalizedLabel {
  return {
    ko: texts.map(({ ko }) => ko).join('\n\n'),
    en: texts.map(({ en }) => en).join('\n\n'),
  };
}
