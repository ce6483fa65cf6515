import type { Failure } from '@zolt/agent-protocol/failures';
import { event, message, previewMessage, request } from './channel';

/** The preview servers, and the view that shows the student's page. */
export const previewChannels = {
  PREVIEW_STATIC_ENSURE: request<[opened?: string], StaticPreviewReply>(),
  PREVIEW_STATIC_STOP: request(),
  PREVIEW_DEV_ENSURE: request<[], DevPreviewReply>(),
  PREVIEW_DEV_STOP: request(),
  /** Whether the development server would run in the sandbox. */
  PREVIEW_DEV_CONFINED: request<[], boolean>(),

  PREVIEW_VIEW_SHOW: message<[PreviewViewShowRequest]>(),
  PREVIEW_VIEW_HIDE: message(),
  PREVIEW_VIEW_BOUNDS: message<[PreviewBounds]>(),
  /** Reloads the visible page. With "work", reloads the student's own work instead, even behind a lesson. */
  PREVIEW_VIEW_RELOAD: message<[what?: 'work']>(),
  PREVIEW_PICK_TOGGLE: message<[on: boolean]>(),
  PREVIEW_NAV_BACK: message(),
  PREVIEW_NAV_FORWARD: message(),

  PREVIEW_OPEN: event<PreviewOpenPayload>(),
  /** Sent when the platform could not make a video, or the app could not save it. */
  VIDEO_NOT_SAVED: event<VideoNotSavedPayload>(),
  PREVIEW_VIEW_STATUS: event<PreviewViewStatus>(),
  PREVIEW_ELEMENT_PICKED: event<PickedElement>(),
  PREVIEW_NAV_STATE: event<PreviewNavState>(),

  PREVIEW_PICK_MODE: previewMessage<boolean>(),
  PREVIEW_PICKED: previewMessage<PickedElement>(),
};

export interface StaticPreviewReply {
  url: string | null;
  hasIndex: boolean;
  /** The opened page no longer exists. */
  isGone?: true;
  /** The project has a script that starts its own server. */
  hasServerScript?: true;
  /** The project's own server tells its page about changes, so the app need not reload the page. */
  isServerLive?: true;
  /** URL of the project's own server, if the student has started it. */
  devUrl?: string;
}

export interface DevPreviewReply {
  url: string | null;
  error?: string;
  failure?: Failure;
}

/** In pixels, relative to the window. */
export interface PreviewBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface PreviewViewShowRequest {
  url: string;
  bounds: PreviewBounds;
  /** Loads the URL again even if the view already shows it. */
  home?: boolean;
  /** Whether the student has opened the URL themselves. */
  isChosen?: boolean;
  /** The view's name for screen readers. */
  name?: string;
  /** Whether to move the focus into the view, because the student has gone there. */
  isEntered?: boolean;
}

/** "failed" means that the page could not be loaded, "stopped" that it crashed, hung or was ended by the app. */
export type PreviewViewStatus = 'loaded' | 'failed' | 'stopped';

export interface PreviewNavState {
  url: string;
  canGoBack: boolean;
  canGoForward: boolean;
}

/** Sent to show one of the student's pages or files in the preview. */
export interface PreviewOpenPayload {
  url: string;
}

export interface VideoNotSavedPayload {
  /** Relative to the project. */
  path: string;
  /** The platform could not make the video, so there is nothing to download later. */
  hasFailed?: true;
}

/** An element of the previewed page that the student pointed at. */
export interface PickedElement {
  /** A short CSS selector. */
  selector: string;
  tag: string;
  id?: string;
  classes?: string[];
  /** The beginning of the element's text, with white space collapsed. */
  text?: string;
}
