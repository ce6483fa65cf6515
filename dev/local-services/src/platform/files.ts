/*
 * Lists, stores, deletes and serves the current files of a project. Each route opens the project
 * through the store first, so a request for another account's project is refused before anything
 * changes. A binary file takes two requests: the POST keeps its bytes and notes their key under
 * the path, and the PUT then turns that key into a stored file. A stored file holds only a key,
 * and its bytes are read from `Memory` when it is listed or downloaded.
 */
import { isRecord } from '@zolt/agent-protocol/records';
import type { RemoteFile } from '@zolt/sync-engine/platform/platform-records';
import { Refusal, type Route } from '../http';
import type { Memory } from '../memory';
import {
  nextTimestamp,
  PROJECT_PATH,
  type ProjectStore,
  type StoredFile,
  type StoredProject,
} from './projects';

const FILES = new RegExp(`^${PROJECT_PATH}/files$`);
const BLOB = new RegExp(`^${PROJECT_PATH}/files/blob$`);

/** Routes for the current files of a project. */
export function fileRoutes(store: ProjectStore, memory: Memory): Route[] {
  return [
    {
      method: 'GET',
      path: FILES,
      answer(request, _response, id = '') {
        const { files } = store.open(request, id).value;
        return { files: Object.values(files).map((file) => remoteFileOf(file, memory)) };
      },
    },
    {
      method: 'PUT',
      path: FILES,
      answer(request, _response, id = '') {
        const project = store.open(request, id);
        const file = toStoredFile(project.value, request.body, memory);
        project.value.files[file.path] = file;
        // The project takes over the file's own timestamp, so both show the same moment for one
        // change.
        project.value.project.updatedAt = file.updatedAt;
        project.changed();
        return { file: remoteFileOf(file, memory) };
      },
    },
    {
      method: 'DELETE',
      path: FILES,
      answer(request, _response, id = '') {
        const project = store.open(request, id);
        // Deleting a path that has no file is no error; the project still gets a new timestamp.
        delete project.value.files[pathOf(request.body)];
        project.value.project.updatedAt = nextTimestamp();
        project.changed();
      },
    },
    {
      method: 'POST',
      path: BLOB,
      answer(request, _response, id = '') {
        const project = store.open(request, id);
        const path = request.query.get('path') ?? '';
        // A second upload for the same path replaces this key, but a file that is already stored
        // keeps its own contentKey and so its old bytes.
        project.value.uploads[path] = memory.keepBytes(request.bytes);
        project.changed();
        return { storageObjectPath: `${id}/${path}` };
      },
    },
    {
      method: 'GET',
      path: BLOB,
      answer(request, response, id = '') {
        const { files } = store.open(request, id).value;
        const key = request.query.get('storageObjectPath');
        // Text files have null as their storage path, and so does a request without the parameter,
        // so the key must be checked below as well as the file.
        const file = Object.values(files).find(({ storageObjectPath }) => storageObjectPath === key);
        if (!key || !file) throw new Refusal(404, 'blob_not_found');
        response.setHeader('Content-Type', file.mimeType);
        response.end(memory.bytes(file.contentKey));
      },
    },
  ];
}

/** Converts a file from the app to its stored form. The bytes of a binary file were uploaded before. */
export function toStoredFile(project: StoredProject, sent: unknown, memory: Memory): StoredFile {
  const path = pathOf(sent);
  const { content, storageObjectPath = null, sizeBytes, mimeType } = sent as Partial<RemoteFile>;
  const isText = typeof content === 'string';
  const contentKey = isText ? memory.keepBytes(Buffer.from(content)) : project.uploads[path];
  // A binary file must name the path that its upload returned, for example `project_1/b.png` for
  // the file `b.png` of `project_1`.
  if (!contentKey || (!isText && storageObjectPath !== `${project.project.id}/${path}`)) {
    throw new Refusal(400, 'missing_content', 'A file needs a text, or bytes that were uploaded before.');
  }
  return {
    path,
    isText,
    contentKey,
    storageObjectPath: isText ? null : storageObjectPath,
    sizeBytes: sizeBytes ?? 0,
    mimeType: mimeType ?? 'application/octet-stream',
    updatedAt: nextTimestamp(),
  };
}

/**
 * Binary content is sent as null; the client fetches those bytes with the storage path.
 */
function remoteFileOf({ isText, contentKey, ...file }: StoredFile, memory: Memory): RemoteFile {
  return { ...file, content: isText ? memory.bytes(contentKey).toString() : null };
}

function pathOf(sent: unknown): string {
  const path = isRecord(sent) ? sent.path : undefined;
  if (typeof path !== 'string' || path === '') throw new Refusal(400, 'invalid_path', 'A file needs a path.');
  return path;
}
