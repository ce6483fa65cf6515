/** Connects the agent's tools to the web platform. */
export interface PlatformBridge extends ImageGenerator {
  status(workspaceRoot: string): Promise<PlatformStatus>;
  connect(workspaceRoot: string, options: { allowRotate: boolean }): Promise<PlatformConnectResult>;
  deploy(workspaceRoot: string, signal?: AbortSignal): Promise<PlatformDeployResult>;
  startAvatarVideo(request: AvatarVideoRequest): Promise<AvatarVideoStart>;
  pollAvatarVideo(request: AvatarPollRequest): Promise<AvatarVideoPoll>;
  /** Lets the app finish the video in the background and save it. */
  handoffAvatarVideo(handoff: AvatarVideoHandoff): Promise<void>;
  /** Forgets a job, so that the same request starts a new video. */
  clearAvatarVideo(dedupeKey: string): Promise<void>;
}

export interface ImageGenerator {
  generateImage(request: ImageRequest): Promise<GeneratedImage>;
}

export type PlatformStatus = {
  signedIn: boolean;
  platformBaseUrl: string;
  /** True while the student's projects are loading after sign-in. During that time, `signedIn` is still false. */
  isOpening?: boolean;
} & ({ connected: false } | ({ connected: true } & ConnectedProject));

interface ConnectedProject {
  projectId: string;
  projectName: string;
  /** False if the platform does not respond, or no longer has this project. */
  reachable: boolean;
  /** Whether the project has an active key on the platform. */
  hasProjectKey: boolean;
  /** Whether the active key is also stored in the project folder. */
  cachedKeyAvailable: boolean;
  publishedUrl: string | null;
}

export type PlatformConnectResult =
  | {
      ok: false;
      reason: 'not_signed_in' | 'not_connected' | 'needs_rotation';
      /** Tells the agent in Korean what to do. */
      message: string;
    }
  | {
      ok: true;
      projectId: string;
      /** Not a secret: the key is meant to be part of published pages. */
      projectKey: string;
      platformBaseUrl: string;
      sdkUrl: string;
      /** Whether an active key was replaced. Pages published with the old key must be published again. */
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
  /** `model` and `size` are empty if the platform does not report them. */
  model: string;
  size: string;
  aspect: string;
  quality: string;
}

/** One scene of a video. The person either speaks to the camera, or is seen working while a voice reads the text. */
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
  /** Identifies the request. Repeating it in the same project continues the running job instead of starting another. */
  dedupeKey?: string;
}

export interface AvatarVideoStart {
  requestId: string;
  /** Only the platform understands this value. Each poll must send back the latest one. */
  state: string;
  alreadyBackgrounded: boolean;
}

export interface AvatarPollRequest {
  requestId: string;
  state: string;
  dedupeKey?: string;
}

export interface AvatarVideoPoll {
  /** `completed` or `failed`. Any other value means that the video is not finished yet. */
  status: string;
  videoUrl?: string;
  state?: string;
  progress?: unknown;
}

export interface AvatarVideoHandoff {
  key: string;
  targetAbsPath: string;
  /** `targetAbsPath` relative to the project. */
  targetRel: string;
  state: string;
}
