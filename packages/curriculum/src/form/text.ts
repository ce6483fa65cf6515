import type { LocalizedLabel } from '@zolt/agent-protocol/course/mission-spec';

/** One line in Korean and English, or a single string for both, such as a line of code. */
export type Line = readonly [ko: string, en: string] | string;

export const BLANK: Line = '';

/** Joins lines to a text in both languages. The mission card keeps single line breaks, so don't wrap paragraphs. */
export function text(...lines: readonly Line[]): LocalizedLabel {
  const inOne = (language: 0 | 1) =>
    lines.map((line) => (typeof line === 'string' ? line : line[language])).join('\n');
  return { ko: inOne(0), en: inOne(1) };
}

/**
 * Quotes a message that the student should send. Bold type tells it from example answers, which are quoted too.
 */
export function quoted({ ko, en }: LocalizedLabel): Line {
  return [`> **${ko}**`, `> **${en}**`];
}

/** Joins texts with a blank line between them. */
export function paragraphs(...texts: readonly LocalizedLabel[]): LocalizedLabel {
  return {
    ko: texts.map(({ ko }) => ko).join('\n\n'),
    en: texts.map(({ en }) => en).join('\n\n'),
  };
}
