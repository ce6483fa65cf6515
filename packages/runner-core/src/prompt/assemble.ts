import { recipes } from './recipes';
import type { PromptContext } from './types';

/**
 * Renders the system prompt for `context.recipe`. The same context always gives the same text, so that a provider can
 * cache it.
 */
export function assembleSystemPrompt(context: PromptContext): string {
  const recipe = recipes.get(context.recipe);
  if (!recipe) throw new Error(`Unknown system-prompt recipe: ${context.recipe}`);
  return recipe.pieces
    .map((piece) => piece.render(context))
    .filter((lines) => lines.length > 0)
    .map((lines) => lines.join('\n'))
    .join('\n\n');
}
