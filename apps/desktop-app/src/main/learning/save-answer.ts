import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { projectFiles } from '@zolt/agent-runtime/project/project-files';
import { readWorkspaceFile, uniquifyRel } from '@zolt/agent-runtime/project/workspace-files';
import type { WorkspaceFileView } from '@zolt/agent-runtime/protocol/projects';
import { createSerialChain } from '@zolt/agent-runtime/serial-chain';
import { getRunnerPlatform } from '@zolt/runner-core/platform/index';
import type { Stores } from '../accounts/stores';
import type { AppConfig } from '../config';
import type { Learning } from './learning';
import { learningCloudFor } from './service/learning-cloud';

const FILE_PATTERN = /^[a-z0-9][a-z0-9._-]{0,63}\.md$/i;

/** A long answer takes longer to write than the few words after it. */
const writes = createSerialChain();

/**
 * Puts what the student answers into a file of the mission's project, where checks and the agent read it. The last
 * words may arrive when the student has already gone to another project.
 */
export async function saveAnswer(
  { learning, stores, config }: { learning: Learning; stores: Stores; config: AppConfig },
  given: { file: unknown; text: unknown; missionRunId: unknown },
): Promise<{ saved: true; path: string }> {
  const { account, workspaceRoot } = learning.captureWorkspace();
  const { file, text: content, missionRunId } = given;
  if (typeof file !== 'string' || typeof content !== 'string') throw new Error('bad_request');
  if (!FILE_PATTERN.test(file)) throw new Error('bad_filename');
  const isNamed = typeof missionRunId === 'string';
  const place = isNamed
    ? stores.missions.findRun(missionRunId)
    : { folder: workspaceRoot, run: learning.active() };
  if (!place) throw new Error('no_active_mission');
  const { folder, run } = place;
  const path = join(folder, file);
  const project = projectFiles(folder, () => false);
  await writes.run(async () => {
    if (await getRunnerPlatform().fs.isLink(path))
      await project.remove(path); // what it leads to is no answer
    else if (await isHiddenFromBox(folder, file)) {
      await project.move(path, join(folder, await uniquifyRel(folder, file)));
    }
    await project.replace(path, content.endsWith('\n') ? content : `${content}\n`);
  });

  if (run) {
    learningCloudFor(account, config)
      .saveAnswer({ missionRunId: run.missionRunId, missionId: run.spec.id, file, content })
      .catch((error) => console.warn(`[ZOLT] answer record failed: ${errorMessageOf(error)}`));
  }
  return { saved: true, path };
}

/** The answer as its file has it now; none where the box cannot show it either. */
export async function readAnswer(folder: string, file: string): Promise<string | undefined> {
  if (!FILE_PATTERN.test(file)) return undefined;
  const shown = await readWorkspaceFile(folder, file).catch(() => undefined); // nothing was answered yet
  return shown && isWhole(shown) ? shown.content.replace(/\r?\n$/, '') : undefined;
}

/** The box stays empty for a file that cannot be read whole, and the student does not know what they write over. */
async function isHiddenFromBox(folder: string, file: string): Promise<boolean> {
  if (!lstatSync(join(folder, file), { throwIfNoEntry: false })) return false;
  const shown = await readWorkspaceFile(folder, file).catch(() => undefined); // it may not even be a file
  return !shown || !isWhole(shown);
}

const isWhole = ({ truncated, tooLarge, binary }: WorkspaceFileView) => !truncated && !tooLarge && !binary;
