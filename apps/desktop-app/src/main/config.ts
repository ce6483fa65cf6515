import { type TierConfig, tierConfigFromEnv } from '@zolt/runner-core/model-tiers';

/** What the environment sets, read once at start-up. */
export interface AppConfig {
  /** The agent cloud service. */
  cloudUrl: string;
  /** The web platform. */
  webUrl: string;
  /** The web platform's page on which people sign in. */
  signInUrl: string;
  /** The domain under which published sites live. */
  appsHostDomain: string;
  /** Where people write to when something is wrong with the app. */
  feedbackAddress: string;
  /** Signs in at start-up where no stored token does. */
  devToken?: string;
  /** Where the agent works while no project is open, instead of the person's own folder. */
  workspaceRoot?: string;
  tiers: TierConfig;
  /** The port on which paired web pages reach the agent, where not the usual one. */
  officePort?: number;
  /** The web pages that may ask to be paired, with commas between them; the maker's own when absent. */
  officeOrigins?: string;
  /** What the pages prove themselves with that the app had paired before it left the web office to the daemon. */
  officeToken?: string;
  /** How long a project must be quiet before its changes go to the web platform, where not the usual time. */
  syncQuietMs?: number;
  /** For showing the course around: every check passes, also without the learning service. */
  isDemo?: boolean;
}

/** It is for this process alone, which has read it already, and not for the programs that the app starts. */
delete process.env.MALLOC_MMAP_THRESHOLD_;

export function readConfig(env = process.env): AppConfig {
  return {
    // The real addresses come from the environment: a token must never go to a domain that nobody owns.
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

/** For programs that the app starts: its own environment and a little more. */
export function environmentWith(added: Record<string, string>): NodeJS.ProcessEnv {
  return { ...process.env, ...added };
}
