/*
 * Publishes a project as a website in three steps and serves the result. The client sends its file
 * list to begin and learns which contents are still needed, uploads each of them under its hash,
 * and sends the list again to commit, which chooses the label. The routes share one record, in
 * which contents are stored once by hash for all sites and a site holds only its file list.
 * Serving a page goes from the label to the file entry, then to its hash and the bytes in
 * `Memory`.
 */
import { createHash } from 'node:crypto';
import { isRecord } from '@zolt/agent-protocol/records';
import { type PublicRoute, type ReceivedRequest, Refusal, type Route } from '../http';
import type { Memory, MemoryRecord } from '../memory';
import { nextTimestamp, PROJECT_PATH, type ProjectStore } from './projects';

interface SiteFile {
  relPath: string;
  sha256: string;
  sizeBytes: number;
  contentType: string;
}

interface Site {
  projectId: string;
  files: SiteFile[];
  revision: number;
}

interface Web {
  /** Sites by label, the first part of their host name. */
  sites: Record<string, Site>;
  /** Keys of the uploaded contents in `Memory`, by hash. */
  contents: Record<string, string>;
}

const MAX_LABEL_CHARS = 40;

/** Routes that publish projects, and serve them at `/sites/LABEL/` and at `LABEL.localhost`. */
export function siteRoutes(store: ProjectStore, memory: Memory): (Route | PublicRoute)[] {
  const web = memory.record<Web>('web', () => ({ sites: {}, contents: {} }));
  // The set drops duplicates, so two files with the same content need one upload.
  const missingOf = (files: SiteFile[]) => [
    ...new Set(files.map(({ sha256 }) => sha256).filter((hash) => !web.value.contents[hash])),
  ];

  return [
    {
      method: 'POST',
      path: new RegExp(`^${PROJECT_PATH}/deploy/begin$`),
      answer(request, _response, id = '') {
        store.open(request, id);
        const uploads = missingOf(filesOf(request.body)).map((sha256) => ({
          sha256,
          signedUrl: `${originOf(request)}/site-contents/${sha256}`,
        }));
        return { uploads };
      },
    },
    {
      method: 'PUT',
      path: /^\/site-contents\/([0-9a-f]{64})$/,
      isPublic: true,
      answer({ bytes }, _response, sha256 = '') {
        // Sites find their contents by hash alone, so bytes under a wrong hash would be served in
        // place of the right ones.
        if (createHash('sha256').update(bytes).digest('hex') !== sha256)
          throw new Refusal(400, 'wrong_content');
        if (web.value.contents[sha256]) throw new Refusal(409, 'The resource already exists');
        web.value.contents[sha256] = memory.keepBytes(bytes);
        web.changed();
        return {};
      },
    },
    {
      method: 'POST',
      path: new RegExp(`^${PROJECT_PATH}/deploy/commit$`),
      answer(request, response, id = '') {
        const project = store.open(request, id);
        const files = filesOf(request.body);
        const missing = missingOf(files);
        // Nothing has changed at this point, so the client can upload the missing contents and
        // commit again.
        if (missing.length > 0) {
          response.writeHead(409, { 'Content-Type': 'application/json' });
          response.end(JSON.stringify({ error: 'blobs_missing', missing }));
          return undefined;
        }
        const { subdomain } = isRecord(request.body) ? request.body : {};
        const { slug, shortShareId } = project.value.project;
        // The wished subdomain comes first, then the current label, then the slug. A wish without
        // Latin letters or digits becomes empty and falls through to the next.
        const label = freeLabel(web, id, labelOf(subdomain) || shortShareId || labelOf(slug) || 'site');
        // The count is read before the old entry is deleted, so it goes on under a new label:
        // revision 2 becomes 3. A first deployment gets 1.
        const revision = (web.value.sites[shortShareId ?? '']?.revision ?? 0) + 1;
        // The old label becomes free for others; if the label stays the same, the next line puts
        // the site back.
        if (shortShareId) delete web.value.sites[shortShareId];
        web.value.sites[label] = { projectId: id, files, revision };
        web.changed();
        project.value.project.shortShareId = label;
        project.changed();
        const sizeBytes = files.reduce((sum, file) => sum + file.sizeBytes, 0);
        return {
          url: `${originOf(request)}/sites/${label}/`,
          shortShareId: label,
          deploy: { revision, sizeBytes, fileCount: files.length, deployedAt: nextTimestamp() },
        };
      },
    },
    {
      method: 'GET',
      path: /^\/sites\/([^/]+)(\/.*)?$/,
      isPublic: true,
      answer({ path: requestPath }, response, label = '', path) {
        // Without the final slash, a browser would resolve the page's relative links against
        // `/sites/`.
        if (path === undefined) return void response.writeHead(308, { Location: `${requestPath}/` }).end();
        const wanted = path.slice(1);
        // The path `/` finds index.html, and both `/a` and `/a/` find a/index.html.
        const names = [wanted, `${wanted.replace(/\/$/, '')}/index.html`.replace(/^\//, '')];
        const file = web.value.sites[label]?.files.find(({ relPath }) => names.includes(relPath));
        const key = web.value.contents[file?.sha256 ?? ''];
        if (!file || !key) throw new Refusal(404, 'not_found');
        response.writeHead(200, { 'Content-Type': file.contentType }).end(memory.bytes(key));
      },
    },
  ];
}

/** Turns a name into a label for the URL. The app shows the label by the same rules before it publishes a project. */
function labelOf(wish: unknown): string {
  // Accents are split off before they are removed, so `Café Été!` becomes `cafe-ete`. The cut can
  // leave a hyphen at the end, which is why it is trimmed once more.
  return String(wish ?? '')
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, MAX_LABEL_CHARS)
    .replace(/-$/, '');
}

function freeLabel({ value: { sites } }: MemoryRecord<Web>, projectId: string, wish: string): string {
  // A label that already belongs to this project counts as free, so publishing again keeps it. If
  // another project has `cats`, the result is `cats-2`.
  const isFree = (label: string) => (sites[label]?.projectId ?? projectId) === projectId;
  let label = wish;
  for (let number = 2; !isFree(label); number += 1) label = `${wish}-${number}`;
  return label;
}

/**
 * The host comes from the request, so the links lead back to the name and port that the client
 * used.
 */
export function originOf({ headers }: ReceivedRequest): string {
  return `http://${headers.host}`;
}

function filesOf(body: unknown): SiteFile[] {
  const files = isRecord(body) ? body.files : undefined;
  if (!Array.isArray(files) || files.length === 0)
    throw new Refusal(400, 'no_files', 'There is nothing to publish.');
  return files;
}
