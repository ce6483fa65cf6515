import { isRecord } from '@zolt/agent-protocol/records';
import { cutText } from '@zolt/agent-protocol/whole-characters';
import type { ValidatorDetail } from '@zolt/agent-runtime/protocol/learning';

export const MAX_FAILURES = 20;
export const MAX_MESSAGE = 300;
export const MAX_RAW = 2_000;
/** Number of characters at the end of the output that are searched for the harness's result line. */
export const MAX_SCAN = 262_144;
export const MAX_LINE = 65_536;

/** Extracts the test results from a command's output. Undefined if the command printed nothing. */
export function parseValidatorOutput(output: string, errorOutput: string): ValidatorDetail | undefined {
  const { harness, count } = harnessLines(output);
  const raw = harness ? '' : tail([tail(output), tail(errorOutput)].filter(Boolean).join('\n'));
  if (count > 1) return { failures: [], ambiguous: true, ...(raw && { raw }) };
  if (!harness) return raw ? { failures: [], raw } : undefined;
  const { needsSetup, suites, passed } = harness;
  if (typeof needsSetup === 'string') return { failures: [], needsSetup: clip(needsSetup) };
  const listed = recordsOf(suites).flatMap(({ tests }) => recordsOf(tests));
  const failures = listed.filter(({ ok }) => ok !== true);
  const failed = harness.failed ?? (listed.length > 0 ? failures.length : undefined);
  return {
    failures: failures.slice(0, MAX_FAILURES).map(({ name, message }) => ({
      name: typeof name === 'string' ? clip(name) : '?',
      message: typeof message === 'string' ? clip(message) : '',
    })),
    ...(typeof passed === 'number' && { passed }),
    ...(typeof failed === 'number' && { failed }),
  };
}

/**
 * Finds the harness's result line. Returns only the count if there are several: the student's code may print one, too.
 */
export function harnessLines(output: string): { harness?: Record<string, unknown>; count: number } {
  const found = output
    .slice(-MAX_SCAN)
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line.length <= MAX_LINE && line.startsWith('{') && line.includes('"harness"'))
    .flatMap(parseHarnessLine);
  const [harness] = found;
  return { ...(found.length === 1 && harness && { harness }), count: found.length };
}

function parseHarnessLine(line: string): Record<string, unknown>[] {
  try {
    const value: unknown = JSON.parse(line);
    return isRecord(value) && value.harness === 1 ? [value] : [];
  } catch {
    return []; // not a result line
  }
}

function recordsOf(value: unknown): Record<string, unknown>[] {
  return Array.isArray(value) ? value.filter(isRecord) : [];
}

export function clip(text: string, max = MAX_MESSAGE): string {
  const trimmed = text.trim();
  return trimmed.length > max ? `${cutText(trimmed, max)}…` : trimmed;
}

function tail(text: string): string {
  const end = text.slice(-2 * MAX_RAW).trim();
  return end.length > MAX_RAW ? `…${end.slice(-MAX_RAW)}` : end;
}
