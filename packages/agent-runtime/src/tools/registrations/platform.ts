import { raceAbort } from '../../race-abort';
import {
  generateAvatarVideoToolDefinition,
  generateImageToolDefinition,
  platformConnectToolDefinition,
  platformDeployToolDefinition,
  platformStatusToolDefinition,
} from '../definitions/platform';
import { executeGenerateAvatarVideo, VIDEO_CONTINUES } from '../platform/avatar-tools';
import { executeGenerateImage, type RevealInPreview } from '../platform/image-tools';
import type { PlatformBridge } from '../platform/platform-bridge';
import {
  executePlatformConnect,
  executePlatformDeploy,
  executePlatformStatus,
} from '../platform/platform-tools';
import { STOPPED } from '../results';
import type { ToolRegistration } from '../types';

export interface PlatformToolsOptions {
  workspaceRoot: string;
  platform?: PlatformBridge;
  revealInPreview?: RevealInPreview;
}

/** Tools of the web platform: publishing, project keys, pictures and videos. */
export function platformRegistrations(options: PlatformToolsOptions): ToolRegistration[] {
  const { platform, workspaceRoot: root, revealInPreview } = options;
  if (!platform) return [];
  return [
    // The next two calls cannot be cancelled. `raceAbort` only stops waiting for them when the turn is cancelled.
    {
      definition: platformStatusToolDefinition,
      execute: (_, signal) => raceAbort(executePlatformStatus(platform, root), signal, STOPPED),
    },
    {
      definition: platformConnectToolDefinition,
      execute: ({ input }, signal) =>
        raceAbort(executePlatformConnect(platform, root, input), signal, STOPPED),
    },
    {
      definition: platformDeployToolDefinition,
      execute: (_, signal) => executePlatformDeploy(platform, root, signal),
    },
    {
      definition: generateImageToolDefinition,
      execute: ({ input }, signal) => executeGenerateImage(platform, root, input, revealInPreview, signal),
    },
    {
      definition: generateAvatarVideoToolDefinition,
      execute({ input }, signal) {
        const making = executeGenerateAvatarVideo(platform, root, input, revealInPreview, signal);
        return raceAbort(making, signal, VIDEO_CONTINUES);
      },
    },
  ];
}
