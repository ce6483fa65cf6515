import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { projectFiles } from '../project/project-files';
import { HISTORY_DIR } from '../tools/portable/workspace-policy';
import { mediaIdOf } from './media-store';

/**
 * Holds an empty file for each picture that the student sent, named by its media id. Other computers need these marks,
 * because conversations come back from the cloud without their pictures.
 */
const MARKS_DIR = join(HISTORY_DIR, 'sent-pictures');

export async function markSentPicture(project: string, base64: string): Promise<void> {
  await projectFiles(project, () => false)
    .create(join(project, MARKS_DIR, mediaIdOf(base64)), '')
    .catch(() => undefined); // not fatal: this computer finds the picture in its conversations
}

export function readSentPictureMarks(project: string): Promise<string[]> {
  return readdir(join(project, MARKS_DIR)).catch(() => []);
}
