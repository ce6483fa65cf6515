import { join } from 'node:path';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { projectFiles } from '@zolt/agent-runtime/project-files';
import { getRunnerPlatform } from '@zolt/runner-core/platform/index';
import type { AppConfig } from '../config';
import type { Learning } from './learning';
import { createLearningCloud } from './learning-cloud';

const FILE_PATTERN = /^[a-z0-9][a-z0-9._-]{0,63}\.md$/i;

/** Puts what the student answers into a file of their project, where checks and the agent read it. */
export async function saveAnswer(
  learning: Learning,
  { cloudUrl }: AppConfig,
  file: unknown,
  content: unknown,
): Promise<{ saved: true; path: string }> {
  const { account, workspaceRoot } = learning.captureWorkspace();
  if (typeof file !== 'string' || typeof content !== 'string') throw new Error('bad_request');
  if (!FILE_PATTERN.test(file)) throw new Error('bad_filename');
  const run = learning.active();
  const path = join(workspaceRoot, file);
  const project = projectFiles(workspaceRoot, () => false);
  if (await getRunnerPlatform().fs.isLink(path)) await project.remove(path); // what it leads to is no answer
  await project.replace(path, content.endsWith('\n') ? content : `${content}\n`);

  if (run) {
    createLearningCloud({ baseUrl: cloudUrl, token: account.token })
      .saveAnswer({ missionRunId: run.missionRunId, missionId: run.spec.id, file, content })
      .catch((error) => console.warn(`[ZOLT] answer record failed: ${errorMessageOf(error)}`));
  }
  return { saved: true, path };
}
