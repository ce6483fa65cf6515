import { stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { assembleSystemPrompt } from '@zolt/runner-core/prompt/assemble';
import type { EnvironmentFacts, SkillSummary } from '@zolt/runner-core/prompt/types';
import { portsOf } from '../preview/project-ports';
import { decodeText, readProjectFile } from '../project/project-files';

export interface SystemPromptOptions {
  /** In the order of the tool catalogue. */
  toolNames: readonly string[];
  workspaceRoot: string;
  /** The app's language at this moment. */
  responseLocale: 'ko' | 'en';
  /** Set for a project without any work in it yet. */
  projectSetup?: { isFresh: true };
  skills?: readonly SkillSummary[];
  projectMemory?: string;
  environment?: EnvironmentFacts;
}

const MAX_FOLDERS_SEARCHED = 12;
const MAX_HEAD_BYTES = 4096;

const ENGLISH_RESPONSES = `# Response language
Always respond to the user in English, regardless of the language of these instructions or of the user's message, unless the user explicitly asks for another language. Keep code, file paths, identifiers, and command names unchanged.`;

/**
 * Returns the system prompt that an agent host uses for all of its turns. The model service caches the prompt, so it
 * must not contain anything that changes from turn to turn.
 */
export function buildSystemPrompt({ responseLocale, skills, ...facts }: SystemPromptOptions): string {
  const prompt = assembleSystemPrompt({
    recipe: 'desktop-main',
    locale: 'ko',
    mode: 'default',
    ...facts,
    ...(skills?.length && { skills }),
  });
  return responseLocale === 'en' ? `${prompt}\n\n${ENGLISH_RESPONSES}` : prompt;
}

/** Returns the facts that sub-agents need too. */
export function describeMachine(workspaceRoot: string): EnvironmentFacts {
  const { dev, data } = portsOf(workspaceRoot);
  return { os: process.platform, arch: process.arch, ...(dev && { serverPorts: { dev, data } }) };
}

export async function describeEnvironment(workspaceRoot: string): Promise<EnvironmentFacts> {
  const machine = describeMachine(workspaceRoot);
  const repository = await findRepository(workspaceRoot);
  if (repository === undefined) return { ...machine, isGitRepo: false };
  const isDenied = () => false; // the app may read this file, unlike the agent
  const head = await readProjectFile(repository, '.git/HEAD', { maxBytes: MAX_HEAD_BYTES, isDenied });
  const text = head.ok ? decodeText(head.bytes) : ''; // a linked working tree has no such file
  const gitBranch = /^ref:\s+refs\/heads\/(.+)$/.exec(text.trim())?.[1];
  return { ...machine, isGitRepo: true, ...(gitBranch && { gitBranch }) };
}

async function findRepository(workspaceRoot: string): Promise<string | undefined> {
  let folder = workspaceRoot;
  for (let searched = 0; searched < MAX_FOLDERS_SEARCHED; searched += 1) {
    const exists = await stat(join(folder, '.git')).then(
      () => true,
      () => false,
    );
    if (exists) return folder;
    folder = dirname(folder); // the root folder is its own parent
  }
  return undefined;
}
