import type { PromptPiece } from '../types';

/** The student's notes on the project. A heading would make the notes look like rules. */
export const projectMemory: PromptPiece = {
  id: 'shared.project-memory',
  render({ projectMemory }) {
    const memory = projectMemory?.trim();
    return memory ? memory.split('\n') : [];
  },
};
