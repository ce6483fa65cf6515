import type { Failure, FailureReport } from '@zolt/agent-protocol/failures';
import { event, message, request } from './channel';

/** The app itself, the person's account, and what runs on the machine. */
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
  /** The page to sign in on, when the system opens no browser for it. */
  SIGN_IN_ADDRESS: event<string>(),
  /** Who is signed in is known only once the person has unlocked the system's key store. */
  KEY_STORE_AWAITED: event(),
  MENU_ACTION: event<MenuAction>(),
  UPDATE_STATUS: event<UpdateStatus>(),
  BACKGROUND_SHELLS_CHANGED: event<BackgroundShellSummary[]>(),
};

export interface AuthState {
  signedIn: boolean;
  source: 'none' | 'real' | 'dev';
  /** Why nobody is, although somebody has signed in. */
  problem?: FailureReport;
}

export interface BackgroundShellSummary {
  id: string;
  command: string;
  pid?: number;
  status: 'running' | 'exited' | 'killed';
  previewUrl?: string;
  /** Known where it answers on one of the project's own ports: the page, or only data for it. */
  serves?: 'page' | 'data';
  startedAt: number;
  /** The folder of the project that it belongs to. */
  workspaceRoot: string;
}

export interface AppInfo {
  version: string;
  buildId: string;
  /** The operating system, such as "darwin", "win32" or "linux". */
  platform: string;
  /** The desktop shows no menu bar: the page has to offer the app's menus itself. */
  menusInPage?: boolean;
  workspaceRoot: string;
  /** Where a person looks after their account on the web platform. */
  portalUrl: string;
  /** Published sites most likely live here; the address of each is known once it is online. */
  appsHost: string;
}

export type UpdateStatus =
  | { kind: 'idle' | 'checking' }
  | { kind: 'downloading'; percent: number; version?: string }
  | { kind: 'ready'; version: string }
  | { kind: 'error'; message: string };

/** The person's account; a member that the service does not name is null. */
export interface UserProfile {
  name: string | null;
  email: string | null;
  role: string | null;
  /** Null while the service has not resolved the account. */
  accountId: string | null;
}

/** How much of the agent the person has used. */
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
  /** In pixels of the window. */
  x: number;
  y: number;
}

export type OfficeStatus =
  | { state: 'open' | 'port_taken'; port: number }
  | { state: 'failed'; message: string; failure?: Failure | undefined };

export interface McpStatus {
  configPath: string;
  /** How many there are from all servers. */
  tools: number;
  servers: { name: string; tools: number; failed: boolean }[];
  warnings: string[];
}
