/*
 * Collects what a host's system prompt depends on, builds the prompt, and returns it with a record
 * of the facts behind it. Callers can compare that record with the present state later, because
 * the prompt itself is not updated.
 */
import { getMainLocale } from '@zolt/agent-runtime/i18n/main-texts';
import { fetchProjectMemory } from '@zolt/agent-runtime/prompt/project-memory';
import { buildSystemPrompt, describeEnvironment } from '@zolt/agent-runtime/prompt/system-prompt';
import { loadActiveSkills, skillSummaries } from '@zolt/agent-runtime/skills/active-skills';
import { isFreshProject } from '../accounts/project-folders';
import type { PromptFacts } from './host-manager';

export interface HostPromptRequest {
  workspaceRoot: string;
  toolNames: string[];
  /** URL of the web platform, which stores the memory of the student's projects. */
  webUrl: string;
  token: string;
  skipsProjectMemory: boolean;
}

/** Writes the system prompt, which stays the same for the host's whole life. */
export async function writeHostPrompt({
  workspaceRoot,
  toolNames,
  webUrl,
  token,
  skipsProjectMemory,
}: HostPromptRequest): Promise<{ systemPrompt: string; promptFacts: PromptFacts }> {
  // The lookups run in parallel, as none needs another's result. If one of them rejects, no prompt
  // is written. With `skipsProjectMemory`, no memory is requested.
  const [projectMemory, environment, fresh, skills] = await Promise.all([
    skipsProjectMemory ? undefined : fetchProjectMemory({ baseUrl: webUrl, token }),
    describeEnvironment(workspaceRoot),
    isFreshProject(workspaceRoot),
    loadActiveSkills(workspaceRoot),
  ]);
  // Read once, so that the prompt and the recorded facts cannot differ in their locale.
  const locale = getMainLocale();
  const systemPrompt = buildSystemPrompt({
    toolNames,
    workspaceRoot,
    responseLocale: locale,
    environment,
    skills: skillSummaries(skills),
    ...(fresh && { projectSetup: { isFresh: true } }),
    ...(projectMemory && { projectMemory }),
  });
  return {
    systemPrompt,
    promptFacts: { locale, toolNames, fresh, projectMemory: projectMemory !== undefined },
  };
}
