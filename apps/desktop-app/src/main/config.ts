import { type TierConfig, tierConfigFromEnv } from '@zolt/runner-core/model-tiers';

/** Settings from environment variables, read once at start-up. */
export interface AppConfig {
  /** URL of the agent's cloud service. */
  cloudUrl: string;
  /** URL of the web platform. */
  webUrl: string;
  /** URL of the web platform's sign-in page. */
  signInUrl: string;
  /** The domain under which published sites live. */
  appsHostDomain: string;
  /** Email address for feedback about the app. */
  feedbackAddress: string;
  /** Used at start-up if no stored token works. */
  devToken?: string;
  /** The agent's folder while no project is open, instead of the account's default folder. */
  workspaceRoot?: string;
  tiers: TierConfig;
  /** Port for paired web pages; undefined for the default port. */
  officePort?: number;
  /** Comma-separated origins that may ask to be paired; by default the maker's own sites. */
  officeOrigins?: string;
  /** Authenticates pages that were paired before the app handed the web office to the daemon. */
  officeToken?: string;
  /** How long a project must stay unchanged before it is synced; undefined for the default. */
  syncQuietMs?: number;
  /** Demo mode: every check passes, even without the learning service. */
  isDemo?: boolean;
}

/** This process has read the variable already; programs that the app starts must not inherit it. */
delete process.env.MALLOC_MMAP_THRESHOLD_;

export function readConfig(env = process.env): AppConfig {
  return {
    // The real URLs come from the environment. The defaults end in `.invalid`, so nobody can register them to collect
    // tokens.
    cloudUrl: env.ZOLT_CLOUD_URL || 'https://cloud.zolt.invalid',
    webUrl: env.ZOLT_WEB_URL || 'https://qarn.invalid',
    signInUrl: env.ZOLT_SIGN_IN_URL?.trim() || 'https://qarn.invalid/extension/connect',
    appsHostDomain: env.ZOLT_APPS_HOST || 'apps.qarn.invalid',
    feedbackAddress: env.ZOLT_FEEDBACK_ADDRESS || 'feedback@zolt.invalid',
    ...(env.ZOLT_TOKEN && { devToken: env.ZOLT_TOKEN }),
    ...(env.ZOLT_WORKSPACE_ROOT && { workspaceRoot: env.ZOLT_WORKSPACE_ROOT }),
    tiers: tierConfigFromEnv(env),
    ...(env.ZOLT_OFFICE_PORT && { officePort: Number(env.ZOLT_OFFICE_PORT) }),
    ...(env.ZOLT_OFFICE_ORIGINS !== undefined && { officeOrigins: env.ZOLT_OFFICE_ORIGINS }),
    ...(env.ZOLT_DEMO_MODE === '1' && { isDemo: true }),
    ...(env.ZOLT_SYNC_QUIET_MS && { syncQuietMs: Number(env.ZOLT_SYNC_QUIET_MS) }),
  };
}

/** Returns the app's own environment plus `added`, for a program that the app starts. */
export function environmentWith(added: Record<string, string>): NodeJS.ProcessEnv {
  return { ...process.env, ...added };
}
