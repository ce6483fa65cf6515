import { format } from 'node:util';

/** All but those that part words and lines. */
const CONTROL_CHARACTERS = /[^\P{Cc}\t\n]/gu;

/**
 * Keeps control characters out of what the app prints. Commands choose the names of files in it, and servers what they
 * answer; the student's terminal would obey them, and fill the clipboard, for one.
 */
export function keepLogPlain(): void {
  for (const level of ['log', 'warn', 'error'] as const) {
    const print = console[level];
    console[level] = (...told) => print(format(...told).replace(CONTROL_CHARACTERS, ''));
  }
}
