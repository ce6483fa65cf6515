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
  /** What the student sees, or their work alone. */
  PREVIEW_VIEW_RELOAD: message<[what?: 'work']>(),
  PREVIEW_PICK_TOGGLE: message<[on: boolean]>(),
  PREVIEW_NAV_BACK: message(),
  PREVIEW_NAV_FORWARD: message(),

  PREVIEW_OPEN: event<PreviewOpenPayload>(),
  /** A video that the platform makes for the project could not be fetched, or not even made. */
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
  /** The page that was opened is not there any more. */
  isGone?: true;
  /** The project can start a server of its own. */
  hasServerScript?: true;
  /** That tells its page of changes by itself. */
  isServerLive?: true;
  /** Where the one answers that the student has started. */
  devUrl?: string;
}

export interface DevPreviewReply {
  url: string | null;
  error?: string;
  failure?: Failure;
}

/** In pixels of the window. */
export interface PreviewBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface PreviewViewShowRequest {
  url: string;
  bounds: PreviewBounds;
  /** Loads the address again although the view shows it. */
  home?: boolean;
  /** The student has opened the address themselves. */
  isChosen?: boolean;
  /** What a screen reader calls the view. */
  name?: string;
  /** The student has gone there: the keys are for the page that it shows. */
  isEntered?: boolean;
}

/** A page that was stopped had begun; one that has failed never came. */
export type PreviewViewStatus = 'loaded' | 'failed' | 'stopped';

export interface PreviewNavState {
  url: string;
  canGoBack: boolean;
  canGoForward: boolean;
}

/** The agent has put something of the student's on the stage. */
export interface PreviewOpenPayload {
  url: string;
}

export interface VideoNotSavedPayload {
  /** Relative to the project. */
  path: string;
  /** There is no video that could be fetched later. */
  hasFailed?: true;
}

/** An element of the previewed page that the student pointed at. */
export interface PickedElement {
  /** A short CSS selector. */
  selector: string;
  tag: string;
  id?: string;
  classes?: string[];
  /** The beginning of its text, white space collapsed. */
  text?: string;
}
