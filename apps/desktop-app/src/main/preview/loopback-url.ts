import { LESSONS_PREFIX } from '@zolt/agent-runtime/preview/static-preview';
import { parseWebUrl } from '@zolt/agent-runtime/web-url';

const IPV4 = /^(\d{1,3})(?:\.\d{1,3}){3}$/;
/** Matches an IPv4 loopback address in IPv6 form, such as "[::ffff:7f00:1]". */
const MAPPED_IPV4_LOOPBACK = /^\[::ffff:7f[0-9a-f]{2}:[0-9a-f]{1,4}\]$/;

/** Whether the host name always means this computer. */
export function isLoopbackHost(host: string): boolean {
  const name = host.toLowerCase();
  if (name === 'localhost' || name === '0.0.0.0' || name === '[::1]') return true;
  return IPV4.exec(name)?.[1] === '127' || MAPPED_IPV4_LOOPBACK.test(name);
}

export function isLoopbackUrl(raw: string): boolean {
  const url = parseWebUrl(raw);
  return url !== undefined && isLoopbackHost(url.hostname);
}

/** Whether the preview may show the URL as the student's own work. */
export function isProjectViewUrl(raw: string): boolean {
  return isLoopbackUrl(raw) || (URL.canParse(raw) && new URL(raw).protocol === 'file:');
}

/** Whether both URLs lead to the same page. Servers answer a folder's URL with its `index.html`. */
export function isSamePage(url: string, other: string): boolean {
  const withoutIndex = (full: string) => full.replace(/\/index\.html$/, '/');
  return withoutIndex(url) === withoutIndex(other);
}

/** Whether the URL is the start page of the student's work. */
export function isGameFrontPage(raw: string): boolean {
  return isLoopbackUrl(raw) && ['/', '/index.html'].includes(new URL(raw).pathname);
}

export function isLessonPage(raw: string): boolean {
  return parseWebUrl(raw)?.pathname.startsWith(LESSONS_PREFIX) ?? false;
}
