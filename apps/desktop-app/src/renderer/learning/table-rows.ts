import type {
  MissionAnswerBox,
  MissionArchive,
  MissionPrompt,
  PackUnit,
} from '@zolt/agent-protocol/course/curriculum';
import type { LocalizedLabel } from '@zolt/agent-protocol/course/mission-spec';
import { isRecord } from '@zolt/agent-protocol/records';

/**
 * Parsers for the tables of a downloaded curriculum, which may be malformed. Each returns undefined for an unusable
 * row. Missing translations become empty texts.
 */

export function readTexts(row: unknown): LocalizedLabel | undefined {
  return isRecord(row) ? { ko: textOf(row.ko), en: textOf(row.en) } : undefined;
}

export function readPath(row: unknown): string | undefined {
  return textOf(row) || undefined;
}

export function readAnswerBox(row: unknown): MissionAnswerBox | undefined {
  if (!isRecord(row)) return undefined;
  const [file, label, placeholder] = [readPath(row.file), readTexts(row.label), readTexts(row.placeholder)];
  return file && label ? { file, label, placeholder: placeholder ?? { ko: '', en: '' } } : undefined;
}

export function readArchive(row: unknown): MissionArchive | undefined {
  if (!isRecord(row) || typeof row.folder !== 'string') return undefined;
  return { folder: row.folder, files: textsIn(row.files) };
}

export function readPrompt(row: unknown): MissionPrompt | undefined {
  const placeholder = isRecord(row) ? readTexts(row.placeholder) : undefined;
  if (!isRecord(row) || !placeholder || !Array.isArray(row.chips)) return undefined;
  return { placeholder, chips: row.chips.flatMap((chip) => readTexts(chip) ?? []) };
}

export function readUnits(row: unknown): PackUnit[] | undefined {
  if (!Array.isArray(row)) return undefined;
  return row.filter(isRecord).map(({ title, missionIds }) => ({
    title: readTexts(title) ?? { ko: '', en: '' },
    missionIds: textsIn(missionIds),
  }));
}

function textsIn(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : [];
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
