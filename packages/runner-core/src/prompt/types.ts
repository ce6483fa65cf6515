/** One section of a system prompt. */
export interface PromptPiece {
  /** Identifies the section in code. Never part of the prompt. */
  readonly id: string;
  /** Returns the lines of the section; none if it does not apply. The same context must always give the same lines. */
  render(context: PromptContext): readonly string[];
}

export interface PromptRecipe {
  readonly name: string;
  readonly pieces: readonly PromptPiece[];
}

/** Everything that a section may depend on. */
export interface PromptContext {
  /** Name of the recipe to render. */
  recipe: string;
  /** "ko" gives the shared behavioural pieces in Korean, any other value in English. */
  locale: string;
  /** Absolute path of the folder the agent works in. */
  workspaceRoot?: string;
  /** Names of the offered tools. Absent: every tool is offered; empty: none is. */
  toolNames?: readonly string[];
  /** The kind of machine the agent works on; only "tablet" changes the prompt. */
  hostSurface?: string;
  /** "learning" adds the guidance for beginners. */
  mode?: string;
  projectSetup?: { isFresh: boolean };
  /** The skills that the agent may load, in the order to list them. */
  skills?: readonly SkillSummary[];
  /** Notes on the project, written by the student on the web platform. */
  projectMemory?: string;
  environment?: EnvironmentFacts;
  /** Project rules from an editor extension, each a block of one or more lines. */
  extraSections?: readonly string[];
}

export interface SkillSummary {
  name: string;
  description: string;
  whenToUse?: string;
}

export interface EnvironmentFacts {
  /** The operating system as Node names it, such as "darwin", "win32" or "linux". */
  os: string;
  arch?: string;
  /** Undefined if unknown. The prompt then does not mention git. */
  isGitRepo?: boolean;
  gitBranch?: string;
  /** Ports reserved for the project: `dev` for the server of its page, `data` for an API server. */
  serverPorts?: { dev: number; data: number };
}

export function isToolOffered(context: PromptContext, name: string): boolean {
  return context.toolNames?.includes(name) ?? true;
}

export function hasShell(context: PromptContext): boolean {
  return isToolOffered(context, 'terminal_run');
}
