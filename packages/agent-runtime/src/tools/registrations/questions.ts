import { askChoiceToolDefinition, fillBlanksToolDefinition } from '../definitions/questions';
import { type AskChoiceBridge, executeAskChoice } from '../questions/ask-tools';
import { executeFillBlanks, type FillBlanksBridge } from '../questions/fill-blanks-tools';
import type { ToolRegistration } from '../types';

export interface QuestionToolsOptions {
  askChoice?: AskChoiceBridge;
  fillBlanks?: FillBlanksBridge;
}

/** Tools that pause the turn to ask the student something. */
export function questionRegistrations({ askChoice, fillBlanks }: QuestionToolsOptions): ToolRegistration[] {
  const registrations: ToolRegistration[] = [];
  if (askChoice) {
    registrations.push({
      definition: askChoiceToolDefinition,
      execute: ({ toolUseId, input }, signal) => executeAskChoice(askChoice, input, toolUseId, signal),
    });
  }
  if (fillBlanks) {
    registrations.push({
      definition: fillBlanksToolDefinition,
      execute: ({ toolUseId, input }, signal) => executeFillBlanks(fillBlanks, input, toolUseId, signal),
    });
  }
  return registrations;
}
