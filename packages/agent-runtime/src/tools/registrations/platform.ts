import { raceAbort } from '../../race-abort';
import {
  generateAvatarVideoToolDefinition,
  generateImageToolDefinition,
  platformConnectToolDefinition,
  platformDeployToolDefinition,
  platformStatusToolDefinition,
} from '../definitions/platform';
import { executeGenerateAvatarVideo, VIDEO_GOES_ON } from '../platform/avatar-tools';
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

/** What the web platform does for a project: publishing, a key for its data, pictures and videos. */
export function platformRegistrations(options: PlatformToolsOptions): ToolRegistration[] {
  const { platform, workspaceRoot: root, revealInPreview } = options;
  if (!platform) return [];
  return [
    // The platform may be silent, and a key waits for what was asked before; a stop need not.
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
        return raceAbort(making, signal, VIDEO_GOES_ON);
      },
    },
  ];
}
