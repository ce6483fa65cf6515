/*
 * Sorts files into text and binary and picks a MIME type for each path. The check for text settles
 * what it can from size and extension before it goes through the bytes, and its verdict can then
 * be passed to the MIME lookup, which needs it only for extensions missing from the table.
 */
import { constants, isUtf8 } from 'node:buffer';
import { posix } from 'node:path';

/** Files with these extensions are binary, whatever they contain. */
export const BINARY_EXTENSIONS: ReadonlySet<string> = new Set(
  (
    '.7z .avif .bmp .cer .crt .der .dll .dmg .doc .docx .eot .exe .gif .gz .ico .jar .jpeg .jpg .m4a .mkv .mov ' +
    '.mp3 .mp4 .odp .ods .odt .ogg .otf .p12 .pdf .pfx .png .ppt .pptx .rar .sqlite .sqlite3 .tar .tif .tiff ' +
    '.ttf .wasm .webm .webp .woff .woff2 .xls .xlsx .zip'
  ).split(' '),
);

const OFFICE = 'application/vnd.openxmlformats-officedocument';

/**
 * Written by type, so that extensions can share an entry: 'js mjs cjs' becomes three pairs. Keys
 * have no leading dot, unlike those in `BINARY_EXTENSIONS`.
 */
export const MIME_BY_EXT: ReadonlyMap<string, string> = new Map(
  Object.entries({
    'text/typescript': 'ts',
    'text/tsx': 'tsx',
    'text/javascript': 'js mjs cjs',
    'text/jsx': 'jsx',
    'text/html': 'html htm',
    'text/css': 'css',
    'text/x-scss': 'scss',
    'application/json': 'json',
    'text/markdown': 'md mdx',
    'text/plain': 'txt',
    'text/yaml': 'yml yaml',
    'text/toml': 'toml',
    'text/csv': 'csv',
    'application/xml': 'xml',
    'text/x-python': 'py',
    'text/x-ruby': 'rb',
    'text/x-go': 'go',
    'text/x-rust': 'rs',
    'image/png': 'png',
    'image/jpeg': 'jpg jpeg',
    'image/gif': 'gif',
    'image/svg+xml': 'svg',
    'image/webp': 'webp',
    'image/x-icon': 'ico',
    'application/pdf': 'pdf',
    'application/zip': 'zip',
    'application/gzip': 'gz',
    'application/x-tar': 'tar',
    'application/x-7z-compressed': '7z',
    'application/msword': 'doc',
    [`${OFFICE}.wordprocessingml.document`]: 'docx',
    'application/vnd.ms-excel': 'xls',
    [`${OFFICE}.spreadsheetml.sheet`]: 'xlsx',
    'application/vnd.ms-powerpoint': 'ppt',
    [`${OFFICE}.presentationml.presentation`]: 'pptx',
    'audio/mpeg': 'mp3',
    'video/mp4': 'mp4',
    'video/quicktime': 'mov',
    'application/wasm': 'wasm',
  }).flatMap(([mimeType, extensions]) => extensions.split(' ').map((extension) => [extension, mimeType])),
);

const FIRST_PRINTABLE = 32;
/** Tab, line feed, form feed and carriage return. */
const TEXT_CONTROLS: ReadonlySet<number> = new Set([9, 10, 12, 13]);

/**
 * A text is sent as one JSON string. Up to this size, the string is short enough even if every character is escaped.
 */
export const LARGEST_TEXT_BYTES = constants.MAX_STRING_LENGTH / 4;

export function looksLikeText(bytes: Uint8Array, relPath: string): boolean {
  // Comes before the extension check, so an empty `a.png` counts as text.
  if (bytes.length === 0) return true;
  if (bytes.length > LARGEST_TEXT_BYTES) return false;
  if (hasBinaryExtension(relPath) || !isUtf8(bytes)) return false;
  // Valid UTF-8 may still hold control characters: a zero byte makes the file binary, a tab (9)
  // does not. Bytes from 128 up belong to longer characters and pass.
  for (const byte of bytes) {
    if (byte < FIRST_PRINTABLE && !TEXT_CONTROLS.has(byte)) return false;
  }
  return true;
}

/**
 * `Photo.PNG` matches as `.png`. A file named just `.png` has no extension for `extname`, so its
 * content decides.
 */
export function hasBinaryExtension(relPath: string): boolean {
  return BINARY_EXTENSIONS.has(posix.extname(relPath).toLowerCase());
}

export function guessMimeType(relPath: string, isText: boolean): string {
  // Without a dot, `lastIndexOf` gives -1 and the slice keeps the whole path: `Makefile` becomes
  // `makefile`, which is not in the table, so `isText` decides.
  const extension = relPath.slice(relPath.lastIndexOf('.') + 1).toLowerCase();
  return MIME_BY_EXT.get(extension) ?? (isText ? 'text/plain' : 'application/octet-stream');
}
