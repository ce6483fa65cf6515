import type { PromptPiece } from '../types';

/** What the student wrote about the project. It has no heading that would lend it the weight of a rule. */
export const projectMemory: PromptPiece = {
  id: 'shared.project-memory',
  render({ projectMemory }) {
    const memory = projectMemory?.trim();
    return memory ? memory.split('\n') : [];
  },
};
