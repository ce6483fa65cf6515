import type { PromptPiece } from '../types';

/** The project's own rules, as passed in by an editor extension. */
export const projectRules: PromptPiece = {
  id: 'shared.project-rules',
  render({ extraSections = [] }) {
    const sections = extraSections.filter((section) => section.trim());
    return sections.length > 0 ? sections.join('\n\n').split('\n') : [];
  },
};
