import { ATTACHMENT_MAX_BYTES } from '@zolt/agent-protocol/request-guards';
import type { FoundFile } from '@zolt/sync-engine/project/folder-scan';
import { FILE_ATTACH_DIR, IMAGE_ATTACH_DIR } from '../conversations/attachment-store';
import { mediaIdOf } from '../conversations/media-store';
import { decodeWhereEncoded } from '../percent-encoding';
import { escapeRegex } from '../tools/portable/patterns';
import { posixBasename } from '../tools/portable/workspace-policy';
import type { SiteFiles } from './site-files';

/**
 * The student's notes about wishes and plans, such as "wish.md" beside the pages. Names that begin with a dot or an
 * underscore don't count, because they have a special meaning to site generators.
 */
const NOTE = /^(?!readme\.)[^/._][^/]*\.md$/i;
/** The copy of the old page that is kept when the student restarts a mission. */
const EARLIER_PAGE = /^earlier-index(-\d+)?\.html$/;
const FILES_WITH_REFERENCES = /\.(html?|css|m?js|json|csv|tsv|svg)$/i;
/**
 * The beginning of a picture's path in a page or script, and the character that ends it. A script may add the rest of
 * the path, as in `images/cat-${number}.png`.
 */
const PICTURE_PATH_START = new RegExp(
  `(?<![\\p{L}\\p{N}_-]/?)(${IMAGE_ATTACH_DIR}/[^\\s"'\`<>(){}$]*)(["'\`{$]?)`,
  'gu',
);

/**
 * Whether a file is the student's own note, an attachment for the agent, or a copy of earlier work. Such a file is
 * published only if the site uses it.
 */
export async function isPersonal(
  file: FoundFile,
  site: SiteFiles,
  sentPictures: ReadonlySet<string>,
): Promise<boolean> {
  const { relPath, stamp } = file;
  const liesIn = (folder: string) => relPath.toLowerCase().startsWith(`${folder}/`);
  if (NOTE.test(relPath) || EARLIER_PAGE.test(relPath) || liesIn(FILE_ATTACH_DIR)) return true;
  // Only pictures that the student sent to the agent are personal. The folder also contains pictures for the site,
  // which the agent made or the student added.
  const mayBeSent = liesIn(IMAGE_ATTACH_DIR) && stamp.sizeBytes <= ATTACHMENT_MAX_BYTES;
  if (!mayBeSent || sentPictures.size === 0) return false;
  const bytes = await site.read(file, ATTACHMENT_MAX_BYTES);
  return bytes !== undefined && sentPictures.has(mediaIdOf(Buffer.from(bytes).toString('base64')));
}

/** Whether a file can refer to other files of the site, as pages and scripts do. */
export function canNameFiles(relPath: string): boolean {
  return FILES_WITH_REFERENCES.test(relPath);
}

/**
 * Returns a function that tells whether the site's texts mention a personal file. The file name without its folder is
 * enough, unless another file of the site has the same name, such as an edited copy of an attachment.
 */
export function createUsageCheck(
  siteTexts: readonly string[],
  sitePaths: readonly string[],
): (relPath: string) => boolean {
  const texts = siteTexts.map((text) => decodeUrls(text).normalize('NFC'));
  const pathStarts = new Set(texts.flatMap(pathStartsIn));
  const ownNames = new Set(sitePaths.map((relPath) => posixBasename(relPath).normalize('NFC')));
  return (relPath) => {
    const path = relPath.normalize('NFC');
    if ([...pathStarts].some((start) => path.startsWith(start))) return true;
    const name = posixBasename(path);
    const reference = ownNames.has(name) ? path : name;
    const mention = new RegExp(`(?<![\\p{L}\\p{N}_-])${escapeRegex(reference)}`, 'u');
    return texts.some((text) => mention.test(text));
  };
}

function pathStartsIn(text: string): string[] {
  return [...text.matchAll(PICTURE_PATH_START)].flatMap(([, name = '', end]) => (end ? [name] : []));
}

/** Decodes percent-encoding and `&amp;`, so that URLs in the text match the names of files. */
function decodeUrls(text: string): string {
  return decodeWhereEncoded(text.replaceAll('&amp;', '&'));
}
