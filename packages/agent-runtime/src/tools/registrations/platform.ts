import { raceAbort } from '../../race-abort';
import {
  generateAvatarVideoToolDefinition,
  generateImageToolDefinition,
  platformConnectToolDefinition,
  platformDeployToolDefinition,
  platformStatusToolDefinition,
} from '../definitions/platform';
import { executeGenerateAvatarVideo } from '../platform/avatar-tools';
import { executeGenerateImage, type RevealInPreview } from '../platform/image-tools';
import type { PlatformBridge } from '../platform/platform-bridge';
import {
  executePlatformConnect,
  executePlatformDeploy,
  executePlatformStatus,
} from '../platform/platform-tools';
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
    { definition: platformStatusToolDefinition, execute: () => executePlatformStatus(platform, root) },
    {
      definition: platformConnectToolDefinition,
      // It waits behind pictures that are still being drawn; a stop need not.
      execute: ({ input }, signal) => raceAbort(executePlatformConnect(platform, root, input), signal),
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
      execute: ({ input }, signal) =>
        executeGenerateAvatarVideo(platform, root, input, revealInPreview, signal),
    },
  ];
}
