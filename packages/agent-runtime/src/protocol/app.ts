import type { Failure, FailureReport } from '@zolt/agent-protocol/failures';
import { event, message, request } from './channel';

/** The app itself, the student's account, and background processes. */
export const appChannels = {
  APP_INFO: request<[], AppInfo>(),
  GET_AUTH_STATE: request<[], AuthState>(),
  START_SIGN_IN: request(),
  SIGN_OUT: request(),
  GET_PROFILE: request<[], UserProfile | null>(),
  GET_USAGE: request<[], UsageSummary | null>(),
  FEEDBACK_SUBMIT: request<[message: string], FeedbackResult>(),
  GET_OPEN_AT_LOGIN: request<[], boolean>(),
  SET_OPEN_AT_LOGIN: request<[on: boolean], boolean>(),
  POPUP_APP_MENU: request<[PopupAppMenuRequest]>(),
  APPLY_UPDATE: request(),
  OPEN_EXTERNAL: request<[address: string]>(),
  GET_OFFICE_STATUS: request<[], OfficeStatus>(),
  GET_MCP_STATUS: request<[], McpStatus | null>(),
  LIST_BACKGROUND_SHELLS: request<[], BackgroundShellSummary[]>(),
  KILL_BACKGROUND_SHELL: request<[id: string], boolean>(),

  SET_THEME: message<[theme: string]>(),
  SET_LOCALE: message<[locale: string]>(),

  AUTH_STATE_CHANGED: event<AuthState>(),
  /** The URL of the sign-in page. Sent if the browser did not open, so that the student can open the page. */
  SIGN_IN_ADDRESS: event<string>(),
  /** Sent when reading the stored sign-in takes long: the student may have to unlock the system's key store. */
  KEY_STORE_AWAITED: event(),
  MENU_ACTION: event<MenuAction>(),
  UPDATE_STATUS: event<UpdateStatus>(),
  BACKGROUND_SHELLS_CHANGED: event<BackgroundShellSummary[]>(),
};

export interface AuthState {
  signedIn: boolean;
  source: 'none' | 'real' | 'dev';
  /** Why `signedIn` is false although the student has signed in. */
  problem?: FailureReport;
}

export interface BackgroundShellSummary {
  id: string;
  command: string;
  pid?: number;
  status: 'running' | 'exited' | 'killed';
  previewUrl?: string;
  /** Whether the server delivers the project's page or only data for it. Known only for the project's own ports. */
  serves?: 'page' | 'data';
  startedAt: number;
  /** The folder of the project that the process belongs to. */
  workspaceRoot: string;
}

export interface AppInfo {
  version: string;
  buildId: string;
  /** The operating system, such as "darwin", "win32" or "linux". */
  platform: string;
  /** Whether the page has to show the app's menus, because the window has no menu bar. */
  menusInPage?: boolean;
  workspaceRoot: string;
  /** URL of the student's account page on the web platform. */
  portalUrl: string;
  /** The probable host of published sites. A site's actual URL is known once it is online. */
  appsHost: string;
}

export type UpdateStatus =
  | { kind: 'idle' | 'checking' }
  | { kind: 'downloading'; percent: number; version?: string }
  | { kind: 'ready'; version: string }
  | { kind: 'error'; message: string };

/** The student's account. A field is null if the service does not send it. */
export interface UserProfile {
  name: string | null;
  email: string | null;
  role: string | null;
  /** Null while the service has not resolved the account. */
  accountId: string | null;
}

/** How much of the agent's quota the student has used. */
export interface UsageSummary {
  used: number;
  cap: number | null;
  unlimited: boolean;
  remaining: number | null;
}

export interface FeedbackResult {
  ok: boolean;
  stored: boolean;
  notified: boolean;
  /** "not_signed_in", "empty_message", "network", or "http_" and the status. */
  error?: string;
}

export type MenuAction = 'new-conversation' | 'open-folder';

export interface PopupAppMenuRequest {
  /** Such as "file". */
  submenuId: string;
  /** In pixels, relative to the window. */
  x: number;
  y: number;
}

export type OfficeStatus =
  | { state: 'open' | 'port_taken'; port: number }
  | { state: 'failed'; message: string; failure?: Failure | undefined };

export interface McpStatus {
  configPath: string;
  /** Number of tools from all servers. */
  tools: number;
  servers: { name: string; tools: number; failed: boolean }[];
  warnings: string[];
}
