/** One section of a system prompt. */
export interface PromptPiece {
  /** Stable name for engineers; it never shows in the prompt. */
  readonly id: string;
  /** The section's lines, none when it has nothing to say here. The same context always gives the same lines. */
  render(context: PromptContext): readonly string[];
}

export interface PromptRecipe {
  readonly name: string;
  readonly pieces: readonly PromptPiece[];
}

/** Everything a piece may look at. An absent member is the neutral case. */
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
  /** Project rules of an editor host, each a block of one or more lines. */
  extraSections?: readonly string[];
}

export interface SkillSummary {
  name: string;
  description: string;
  whenToUse?: string;
}

export interface EnvironmentFacts {
  /** The platform's id, such as "darwin", "win32" or "linux". */
  os: string;
  arch?: string;
  /** Absent when nobody looked; the prompt then says nothing about git. */
  isGitRepo?: boolean;
  gitBranch?: string;
  /** The ports that the project has to itself: for the server of its page, and for one that gives that its data. */
  serverPorts?: { dev: number; data: number };
}

export function isToolOffered(context: PromptContext, name: string): boolean {
  return context.toolNames?.includes(name) ?? true;
}

export function hasShell(context: PromptContext): boolean {
  return isToolOffered(context, 'terminal_run');
}
