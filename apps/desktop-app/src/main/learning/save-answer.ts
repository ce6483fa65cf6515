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

/** Saves answers one at a time: otherwise, a long older answer could overwrite a short newer one. */
const writes = createSerialChain();

/**
 * Saves the student's answer as a file in the mission's project, where checks and the agent read it. `missionRunId`
 * identifies the project, because the student may have opened another one meanwhile.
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
  const found = isNamed
    ? stores.missions.findRun(missionRunId)
    : { folder: workspaceRoot, run: learning.active() };
  if (!found) throw new Error('no_active_mission');
  const { folder, run } = found;
  const path = join(folder, file);
  const project = projectFiles(folder, () => false);
  await writes.run(async () => {
    if (await getRunnerPlatform().fs.isLink(path))
      await project.remove(path); // removes only the link: its target is not an answer
    else if (await isHiddenFromTextBox(folder, file)) {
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

/** Returns the saved answer. Undefined if there is none, or if the text box could not show it. */
export async function readAnswer(folder: string, file: string): Promise<string | undefined> {
  if (!FILE_PATTERN.test(file)) return undefined;
  const shown = await readWorkspaceFile(folder, file).catch(() => undefined); // no answer yet
  return shown && isWhole(shown) ? shown.content.replace(/\r?\n$/, '') : undefined;
}

/**
 * Whether the answer file exists but cannot be read completely. The text box is empty then, and saving would overwrite
 * a file that the student has not seen.
 */
async function isHiddenFromTextBox(folder: string, file: string): Promise<boolean> {
  if (!lstatSync(join(folder, file), { throwIfNoEntry: false })) return false;
  const shown = await readWorkspaceFile(folder, file).catch(() => undefined); // may be a folder
  return !shown || !isWhole(shown);
}

const isWhole = ({ truncated, tooLarge, binary }: WorkspaceFileView) => !truncated && !tooLarge && !binary;
