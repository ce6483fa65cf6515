/*
 * Holds one curriculum at a time and serves it as three JSON documents: the latest revision, the
 * bundle with its asset list, and the asset contents. The names of the last two are built from the
 * revision that `latest` gives.
 */
import { createHash } from 'node:crypto';
import type { ContentBundle } from '@zolt/agent-protocol/course/content-bundle';
import { type PublicRoute, Refusal } from './http';

/** Serves the curriculum that a test has delivered. It replaces the app's built-in one. */
export interface ContentFeed {
  routes: PublicRoute[];
  /** `files` holds the bundle's starter files and lessons by path. */
  deliver(bundle: Omit<ContentBundle, 'assets'>, files?: Record<string, string>): void;
}

export function createContentFeed(): ContentFeed {
  let answers = new Map<string, unknown>();
  return {
    routes: [
      {
        isPublic: true,
        method: 'GET',
        path: /^\/updates\/content\/([^/]+)\.json$/,
        answer(_request, _response, name = '') {
          // Before the first delivery, every name gives a 404.
          if (!answers.has(name)) throw new Refusal(404, 'not_found');
          return answers.get(name);
        },
      },
    ],
    deliver(bundle, files = {}) {
      const { revision } = bundle;
      const contents = Object.entries(files).map(([path, text]) => ({ path, bytes: Buffer.from(text) }));
      // Hash and size cover the UTF-8 bytes, not the characters: "é" counts as 2.
      const assets = contents.map(({ path, bytes }) => ({
        path,
        sha256: createHash('sha256').update(bytes).digest('hex'),
        bytes: bytes.length,
      }));
      const payload = contents.map(({ path, bytes }) => ({ path, contentBase64: bytes.toString('base64') }));
      // Replacing the whole map also drops the documents of the previous revision.
      answers = new Map<string, unknown>([
        ['latest', { revision }],
        [revision, { ...bundle, assets }],
        [`${revision}-assets`, { assets: payload }],
      ]);
    },
  };
}
