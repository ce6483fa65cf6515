import type {
  MissionAnswerBox,
  MissionArchive,
  MissionPrompt,
  PackUnit,
} from '@zolt/agent-protocol/course/curriculum';
import type { LocalizedLabel } from '@zolt/agent-protocol/course/mission-spec';
import { isRecord } from '@zolt/agent-protocol/records';

/**
 * Nobody has looked at the rows of a delivered curriculum. Each of these gives a row of the form that its
 * readers expect, or nothing; a text that is missing in one language is empty there.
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
