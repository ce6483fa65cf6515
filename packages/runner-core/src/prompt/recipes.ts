import {
  ambitiousTasks,
  communicationStyle,
  parallelWork,
  softwareEngineeringFocus,
  taskManagement,
  truthfulReporting,
} from './pieces/behaviour';
import { desktopPieces } from './pieces/desktop';
import { inlineEditPieces } from './pieces/inline-edit';
import { projectMemory } from './pieces/project-memory';
import { projectRules } from './pieces/project-rules';
import { subagentPieces } from './pieces/subagent';
import { vscodePieces } from './pieces/vscode';
import type { PromptPiece, PromptRecipe } from './types';

/** The sections of each agent's system prompt, in order. */
export const recipes: ReadonlyMap<string, PromptRecipe> = new Map(
  [
    recipe('desktop-main', [
      desktopPieces.identity,
      communicationStyle,
      softwareEngineeringFocus,
      desktopPieces.actFirst,
      ambitiousTasks,
      parallelWork,
      truthfulReporting,
      desktopPieces.toolCatalog,
      // Tells the agent on a tablet what it can't do there.
      desktopPieces.tabletSurface,
      desktopPieces.skillCatalog,
      taskManagement,
      desktopPieces.workspaceRules,
      desktopPieces.environment,
      desktopPieces.outputTone,
      desktopPieces.safety,
      // Comes after the safety rules, because the student's notes can't be trusted like rules.
      projectMemory,
      desktopPieces.learningMode,
      desktopPieces.setupGuide,
    ]),
    recipe('vscode-main', [
      vscodePieces.identity,
      vscodePieces.actFirst,
      vscodePieces.neverEndOnIntention,
      vscodePieces.softwareEngineeringFocus,
      vscodePieces.dontDeferFixes,
      vscodePieces.toolCatalog,
      vscodePieces.taskManagement,
      vscodePieces.applyPatchOpTypes,
      vscodePieces.howToPatchHunks,
      vscodePieces.whenReplaceOverHunks,
      vscodePieces.guidelines,
      projectRules,
    ]),
    recipe('inline-edit', [inlineEditPieces.identity, inlineEditPieces.outputRules]),
    recipe('subagent-explore', [subagentPieces.exploreBody]),
    recipe('subagent-general', [subagentPieces.generalBody]),
  ].map((entry) => [entry.name, entry]),
);

function recipe(name: string, pieces: readonly PromptPiece[]): PromptRecipe {
  return { name, pieces };
}
