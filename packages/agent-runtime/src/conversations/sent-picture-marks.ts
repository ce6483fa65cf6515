import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { projectFiles } from '../project/project-files';
import { HISTORY_DIR } from '../tools/portable/workspace-policy';
import { mediaIdOf } from './media-store';

/**
 * An empty file for each picture that came with a message, named by its media id. The conversations say it as well, but
 * only on the computer on which they were held: the cloud gives them back without their pictures.
 */
const MARKS = join(HISTORY_DIR, 'sent-pictures');

export async function markSentPicture(project: string, base64: string): Promise<void> {
  await projectFiles(project, () => false)
    .create(join(project, MARKS, mediaIdOf(base64)), '')
    .catch(() => undefined); // this computer knows without it
}

export function readSentPictureMarks(project: string): Promise<string[]> {
  return readdir(join(project, MARKS)).catch(() => []);
}
