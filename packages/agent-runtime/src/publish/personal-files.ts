import { ATTACHMENT_MAX_BYTES } from '@zolt/agent-protocol/request-guards';
import type { FoundFile } from '@zolt/sync-engine/project/folder-scan';
import { FILE_ATTACH_DIR, IMAGE_ATTACH_DIR } from '../conversations/attachment-store';
import { mediaIdOf } from '../conversations/media-store';
import { decodeWhereEncoded } from '../percent-encoding';
import { escapeRegex } from '../tools/portable/patterns';
import { posixBasename } from '../tools/portable/workspace-policy';
import type { SiteFiles } from './site-files';

/**
 * The notes beside the pages in which the student wrote down wishes and plans. Names with a special meaning to a site
 * generator begin with a dot or an underscore.
 */
const NOTE = /^(?!readme\.)[^/._][^/]*\.md$/i;
/** The copy that stays when a mission begins anew. */
const EARLIER_PAGE = /^earlier-index(-\d+)?\.html$/;
const NAMES_FILES = /\.(html?|css|m?js|json|csv|tsv|svg)$/i;
/** A name, and what follows where a script puts the rest of it together, as in `images/cat-${number}.png`. */
const PICTURE_NAME = new RegExp(
  `(?<![\\p{L}\\p{N}_-]/?)(${IMAGE_ATTACH_DIR}/[^\\s"'\`<>(){}$]*)(["'\`{$]?)`,
  'gu',
);

/**
 * Whether a file is what the student wrote down for themselves, showed the agent or has kept of earlier work. Such a
 * file is part of the site only where a page uses it.
 */
export async function isPersonal(
  file: FoundFile,
  site: SiteFiles,
  sentPictures: ReadonlySet<string>,
): Promise<boolean> {
  const { relPath, stamp } = file;
  const liesIn = (folder: string) => relPath.toLowerCase().startsWith(`${folder}/`);
  if (NOTE.test(relPath) || EARLIER_PAGE.test(relPath) || liesIn(FILE_ATTACH_DIR)) return true;
  // The same folder holds pictures that the agent has made, or that the student has put there for the site.
  const mayBeSent = liesIn(IMAGE_ATTACH_DIR) && stamp.sizeBytes <= ATTACHMENT_MAX_BYTES;
  if (!mayBeSent || sentPictures.size === 0) return false;
  const bytes = await site.read(file, ATTACHMENT_MAX_BYTES);
  return bytes !== undefined && sentPictures.has(mediaIdOf(Buffer.from(bytes).toString('base64')));
}

/** Whether a file of the site may say which others it uses. */
export function canNameFiles(relPath: string): boolean {
  return NAMES_FILES.test(relPath);
}

/**
 * Tells of a personal file whether any of the site's texts names it. A name without the folder may mean the site's own
 * file of that name: what the student has made of an attachment, to be shown in its place.
 */
export function findNames(
  siteTexts: readonly string[],
  sitePaths: readonly string[],
): (relPath: string) => boolean {
  const texts = siteTexts.map((text) => asTyped(text).normalize('NFC'));
  const startedNames = new Set(texts.flatMap(startedNamesIn));
  const ownNames = new Set(sitePaths.map((relPath) => posixBasename(relPath).normalize('NFC')));
  return (relPath) => {
    const path = relPath.normalize('NFC');
    if ([...startedNames].some((start) => path.startsWith(start))) return true;
    const name = posixBasename(path);
    const called = ownNames.has(name) ? path : name;
    const wholeName = new RegExp(`(?<![\\p{L}\\p{N}_-])${escapeRegex(called)}`, 'u');
    return texts.some((text) => wholeName.test(text));
  };
}

function startedNamesIn(text: string): string[] {
  return [...text.matchAll(PICTURE_NAME)].flatMap(([, name = '', end]) => (end ? [name] : []));
}

/** Addresses may have any character of a name as "%" with its bytes, and pages write "&" as an entity. */
function asTyped(text: string): string {
  return decodeWhereEncoded(text.replaceAll('&amp;', '&'));
}
