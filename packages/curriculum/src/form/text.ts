import type { LocalizedLabel } from '@zolt/agent-protocol/course/mission-spec';

/** One line in Korean and in English, or one that both have, such as a line of code. */
export type Line = readonly [ko: string, en: string] | string;

export const BLANK: Line = '';

/** A text of several lines, both languages side by side. The card keeps single line breaks: wrap no paragraph. */
export function text(...lines: readonly Line[]): LocalizedLabel {
  const inOne = (language: 0 | 1) =>
    lines.map((line) => (typeof line === 'string' ? line : line[language])).join('\n');
  return { ko: inOne(0), en: inOne(1) };
}

/**
 * A sentence to send, as a line of its own, bold since examples are quoted too. Its constant is also the first chip of
 * the mission's prompt.
 */
export function quoted({ ko, en }: LocalizedLabel): Line {
  return [`> **${ko}**`, `> **${en}**`];
}

/** Several texts with a blank line between them. */
export function paragraphs(...texts: readonly LocalizedLabel[]): LocalizedLabel {
  return {
    ko: texts.map(({ ko }) => ko).join('\n\n'),
    en: texts.map(({ en }) => en).join('\n\n'),
  };
}
