/** What a command may access. "~" at the start of a path stands for the student's home folder. */
export interface SandboxPolicy {
  /** The project folder. */
  workspaceRoot: string;
  allowWrite: string[];
  denyWrite: string[];
  denyRead: string[];
  /** Readable even inside a folder of `denyRead`. */
  allowRead: string[];
  /** `["*"]` allows every domain. */
  allowedDomains: string[];
  /** Whether commands may listen on local ports. */
  allowLocalBinding: boolean;
}

export interface SandboxPolicyOptions {
  /** The project folder. */
  workspaceRoot: string;
  userDataDir?: string;
  extraAllowWrite?: readonly string[];
  extraDenyWrite?: readonly string[];
  extraDenyRead?: readonly string[];
  allowedDomains?: readonly string[];
  /** If set, commands can read only these paths and the project in the home folder, and cannot use package caches. */
  onlyOfHome?: readonly string[];
}

/** The policy in the format of the sandbox runtime. */
export interface RuntimeConfig {
  network: { allowedDomains: string[]; deniedDomains: string[]; allowLocalBinding: boolean };
  filesystem: { allowWrite: string[]; denyWrite: string[]; denyRead: string[]; allowRead: string[] };
  windows?: { srtWin: { path: string } };
}

export const PACKAGE_CACHE_WRITE_PATHS = [
  '~/.npm',
  '~/.cache',
  '~/Library/Caches',
  '~/.bun/install/cache',
  '~/.deno',
  '~/.local/share/pnpm',
  '~/Library/pnpm',
  '~/.yarn',
] as const;

export const CREDENTIAL_DENY_READ_PATHS = [
  '~/.ssh',
  '~/.aws',
  '~/.gnupg',
  '~/.docker',
  '~/.kube',
  '~/.config/gh',
  '~/.config/gcloud',
  '~/.netrc',
  '~/.npmrc',
  '~/.pypirc',
  '~/.git-credentials',
  '~/.config/git/credentials',
  '~/.minecraft/launcher_accounts.json',
  '~/.minecraft/launcher_accounts_microsoft_store.json',
  '~/.claude',
  '~/.codex',
  '~/Library/Keychains',
] as const;

export const PROTECTED_WORKSPACE_SUBPATHS = ['.zolt', '.git/hooks', '.git/config'] as const;

export function buildSandboxPolicy(options: SandboxPolicyOptions): SandboxPolicy {
  const { workspaceRoot, userDataDir = '', onlyOfHome } = options;
  const caches = onlyOfHome ? [] : PACKAGE_CACHE_WRITE_PATHS;
  return {
    workspaceRoot,
    allowWrite: distinct([workspaceRoot, ...caches, ...(options.extraAllowWrite ?? [])]),
    denyWrite: distinct([
      ...PROTECTED_WORKSPACE_SUBPATHS.map((path) => joinWorkspacePath(workspaceRoot, path)),
      ...(options.extraDenyWrite ?? []),
    ]),
    denyRead: distinct([
      ...(onlyOfHome ? ['~'] : []),
      ...CREDENTIAL_DENY_READ_PATHS,
      userDataDir,
      ...(options.extraDenyRead ?? []),
    ]),
    allowRead: distinct([workspaceRoot, ...(onlyOfHome ?? [])]),
    allowedDomains: distinct(options.allowedDomains ?? ['*']),
    allowLocalBinding: true,
  };
}

export function joinWorkspacePath(workspaceRoot: string, path: string): string {
  return `${workspaceRoot.replace(/\/$/, '')}/${path}`;
}

/** Policies with the same key share one session. */
export function policyKey(policy: SandboxPolicy): string {
  return JSON.stringify([
    policy.workspaceRoot,
    policy.allowWrite,
    policy.denyWrite,
    policy.denyRead,
    policy.allowRead,
    policy.allowedDomains,
    policy.allowLocalBinding,
  ]);
}

export function toRuntimeConfig(policy: SandboxPolicy): RuntimeConfig {
  const { allowWrite, denyWrite, denyRead, allowRead } = policy;
  return { network: networkConfig(policy), filesystem: { allowWrite, denyWrite, denyRead, allowRead } };
}

/** Returns the config for starting the runtime. It has no rules for files, because each command brings its own. */
export function baselineConfig(policy: SandboxPolicy, srtWinPath?: string): RuntimeConfig {
  return {
    network: networkConfig(policy),
    filesystem: { allowWrite: [], denyWrite: [], denyRead: [], allowRead: [] },
    ...(srtWinPath !== undefined && { windows: { srtWin: { path: srtWinPath } } }),
  };
}

function networkConfig({ allowedDomains, allowLocalBinding }: SandboxPolicy): RuntimeConfig['network'] {
  return { allowedDomains, deniedDomains: [], allowLocalBinding };
}

function distinct(entries: readonly string[]): string[] {
  return [...new Set(entries)].filter((entry) => entry !== '');
}
