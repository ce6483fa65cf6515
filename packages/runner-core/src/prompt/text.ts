import type { PromptPiece } from './types';

/** Joins sentences into one line of a prompt. */
export function line(...sentences: string[]): string {
  return sentences.join(' ');
}

/** Creates a section that has the same text in every context. */
export function fixedPiece(id: string, lines: readonly string[]): PromptPiece {
  return { id, render: () => lines };
}
