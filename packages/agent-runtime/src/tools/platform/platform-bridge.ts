/** What the agent's tools ask of the web platform, with the records that travel between them. */
export interface PlatformBridge extends ImageGenerator {
  status(workspaceRoot: string): Promise<PlatformStatus>;
  connect(workspaceRoot: string, options: { allowRotate: boolean }): Promise<PlatformConnectResult>;
  deploy(workspaceRoot: string, signal?: AbortSignal): Promise<PlatformDeployResult>;
  startAvatarVideo(request: AvatarVideoRequest): Promise<AvatarVideoStart>;
  pollAvatarVideo(request: AvatarPollRequest): Promise<AvatarVideoPoll>;
  /** Leaves a job to the app, which saves the video when it is ready. */
  handoffAvatarVideo(handoff: AvatarVideoHandoff): Promise<void>;
  /** Forgets a job, so that the same request makes a new one. */
  clearAvatarVideo(dedupeKey: string): Promise<void>;
}

export interface ImageGenerator {
  generateImage(request: ImageRequest): Promise<GeneratedImage>;
}

export type PlatformStatus = {
  signedIn: boolean;
  platformBaseUrl: string;
  /** Somebody is signed in, and their first project is still on its way here. */
  isOpening?: boolean;
} & ({ connected: false } | ({ connected: true } & ConnectedProject));

interface ConnectedProject {
  projectId: string;
  projectName: string;
  /** The platform answered the project's record. */
  reachable: boolean;
  /** A key is in force on the platform. */
  hasProjectKey: boolean;
  /** The project folder holds that very key. */
  cachedKeyAvailable: boolean;
  publishedUrl: string | null;
}

export type PlatformConnectResult =
  | {
      ok: false;
      reason: 'not_signed_in' | 'not_connected' | 'needs_rotation';
      /** Korean, for the agent. */
      message: string;
    }
  | {
      ok: true;
      projectId: string;
      /** Public: made to stand in the published page. */
      projectKey: string;
      platformBaseUrl: string;
      sdkUrl: string;
      /** Replaced a key that was in force. */
      rotated: boolean;
    };

export interface PlatformDeployResult {
  url: string;
  absoluteUrl: string;
  revision: number;
  fileCount: number;
}

export interface ImageRequest {
  prompt: string;
  aspect?: string;
  quality?: string;
}

export interface GeneratedImage {
  /** A PNG in base64. */
  b64: string;
  /** May be empty, as `size`. */
  model: string;
  size: string;
  aspect: string;
  quality: string;
}

/** One cut of a video: somebody talks to the camera, or is seen at work while the text is spoken. */
export interface AvatarBeat {
  kind: 'talk' | 'work';
  text: string;
  scene?: string;
  motion?: string;
}

export interface AvatarVideoRequest {
  portraitPrompt: string;
  beats: AvatarBeat[];
  voice: string;
  resolution?: string;
  /** The same request in the same folder has the same key, and joins the job that runs already. */
  dedupeKey?: string;
}

export interface AvatarVideoStart {
  requestId: string;
  /** The platform's own text; every poll sends the latest one. */
  state: string;
  alreadyBackgrounded: boolean;
}

export interface AvatarPollRequest {
  requestId: string;
  state: string;
  dedupeKey?: string;
}

export interface AvatarVideoPoll {
  /** "completed", "failed", or anything else while the video is made. */
  status: string;
  videoUrl?: string;
  state?: string;
  progress?: unknown;
}

export interface AvatarVideoHandoff {
  key: string;
  targetAbsPath: string;
  /** The same path relative to the project. */
  targetRel: string;
  state: string;
}
