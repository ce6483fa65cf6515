import type { PromptPiece } from '../types';

/** The project's own rules, as an editor host hands them over. */
export const projectRules: PromptPiece = {
  id: 'shared.project-rules',
  render({ extraSections = [] }) {
    const sections = extraSections.filter((section) => section.trim());
    return sections.length > 0 ? sections.join('\n\n').split('\n') : [];
  },
};
