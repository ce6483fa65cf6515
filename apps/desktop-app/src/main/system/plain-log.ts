import { format } from 'node:util';

/** All control characters except tabs and line breaks. */
const CONTROL_CHARACTERS = /[^\P{Cc}\t\n]/gu;

/**
 * Removes control characters from the app's output. File names and server responses can contain them, and the student's
 * terminal would execute them, for example to change the clipboard.
 */
export function keepLogPlain(): void {
  for (const level of ['log', 'warn', 'error'] as const) {
    const print = console[level];
    console[level] = (...told) => print(format(...told).replace(CONTROL_CHARACTERS, ''));
  }
}
