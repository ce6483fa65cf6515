import type { ContentBundle } from '@zolt/agent-protocol/course/content-bundle';
import type {
  MissionAnswerBox,
  MissionArchive,
  MissionPrompt,
  PackUnit,
  ProjectPack,
} from '@zolt/agent-protocol/course/curriculum';
import type { LocalizedLabel, MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import { cutText } from '@zolt/agent-protocol/whole-characters';
import * as hubContent from '@zolt/curriculum/hub-content';
import * as projects from '@zolt/curriculum/projects';
import type { Locale } from '../page-i18n';
import { findMission } from './pack-progress';
import { readAnswerBox, readArchive, readPath, readPrompt, readTexts, readUnits } from './table-rows';

/** A complete curriculum. The tables are keyed by the id of a mission, check or pack. Not every id has an entry. */
export interface CatalogueContent {
  packs: ProjectPack[];
  answers: Table<MissionAnswerBox>;
  archives: Table<MissionArchive>;
  artifacts: Table<string>;
  lessons: Table<string>;
  prompts: Table<MissionPrompt>;
  starters: Table<LocalizedLabel>;
  validatorLabels: Table<LocalizedLabel>;
  validatorWhenFailed: Table<LocalizedLabel>;
  summaries: Table<LocalizedLabel>;
  units: Table<PackUnit[]>;
  /** Null for the built-in curriculum. */
  revision: string | null;
}

type Table<Row> = Readonly<Record<string, Row>>;

/** Maximum length of a summary that was taken from the mission's brief. */
export const SUMMARY_MAX = 80;

const UNTITLED: LocalizedLabel = { ko: '', en: '' };

export const BUNDLED = readContent(projects.PROJECT_PACKS, { ...projects, ...hubContent }, null);

let active = BUNDLED;

/** Switches to a downloaded curriculum or, with null, back to the built-in one. */
export function applyContentBundle(bundle: ContentBundle | null): void {
  active = bundle ? readContent(bundle.packs, bundle.tables, bundle.revision) : BUNDLED;
}

/**
 * The tables of the current curriculum. Don't keep a reference to a table: `applyContentBundle` replaces all tables.
 */
export const catalogue = {
  get PROJECT_PACKS() {
    return active.packs;
  },
  get MISSION_ANSWERS() {
    return active.answers;
  },
  get MISSION_ARCHIVES() {
    return active.archives;
  },
  get MISSION_ARTIFACTS() {
    return active.artifacts;
  },
  get MISSION_LESSONS() {
    return active.lessons;
  },
  get MISSION_PROMPTS() {
    return active.prompts;
  },
  get MISSION_STARTERS() {
    return active.starters;
  },
  get VALIDATOR_LABELS() {
    return active.validatorLabels;
  },
  get VALIDATOR_WHEN_FAILED() {
    return active.validatorWhenFailed;
  },
};

/**
 * Returns the mission's answer box. A newer curriculum may lack a mission that is still running: the built-in
 * curriculum then provides the box.
 */
export function answerBoxOf(missionId: string): MissionAnswerBox | undefined {
  const isTaught = active.packs.some((pack) => findMission(pack, missionId));
  return (isTaught ? active : BUNDLED).answers[missionId];
}

/**
 * Returns the name of a check. A newer curriculum may lack a mission that is still running: the built-in curriculum
 * then provides the name.
 */
export function checkName(id: string, locale: Locale): string {
  return (active.validatorLabels[id] ?? BUNDLED.validatorLabels[id])?.[locale] || id;
}

/** Returns the mission's summary in one line. If there is none, shortens the beginning of the brief. */
export function missionSummary({ id, brief }: MissionSpec, locale: Locale): string {
  const written = active.summaries[id]?.[locale];
  if (written) return written;
  const paragraphs = (brief?.[locale] ?? '').split(/\n\s*\n/).map((paragraph) => paragraph.trim());
  const first = paragraphs.find((paragraph) => paragraph !== '' && !paragraph.startsWith('#')) ?? '';
  const text = withoutMarkdown(first);
  return text.length > SUMMARY_MAX ? `${cutText(text, SUMMARY_MAX - 1).trimEnd()}…` : text;
}

/** Returns the pack's units. Missions that belong to no unit are collected in an untitled one at the end. */
export function packUnits({ id, missions }: ProjectPack): PackUnit[] {
  const units = active.units[id] ?? [];
  const named = new Set(units.flatMap(({ missionIds }) => missionIds));
  const ungrouped = missions.map((mission) => mission.id).filter((missionId) => !named.has(missionId));
  return ungrouped.length > 0 ? [...units, { title: UNTITLED, missionIds: ungrouped }] : units;
}

/** Returns the placeholder and the suggestions that the composer shows while the mission runs. */
export function missionPromptFor(
  missionId: string | null,
  locale: Locale,
): { placeholder: string; chips: string[] } | null {
  const prompt = missionId === null ? undefined : active.prompts[missionId];
  if (!prompt?.placeholder[locale]) return null;
  return {
    placeholder: prompt.placeholder[locale],
    chips: prompt.chips.map((chip) => chip[locale]).filter(Boolean),
  };
}

function readContent(
  packs: ProjectPack[],
  tables: Readonly<Record<string, unknown>> | undefined,
  revision: string | null,
): CatalogueContent {
  const rows = <Row>(name: string, read: (row: unknown) => Row | undefined): Table<Row> => {
    const entries = Object.entries(table(tables, name)).map(([id, row]) => [id, read(row)]);
    // No prototype, so that an id such as "constructor" does not find an inherited property.
    return Object.assign(Object.create(null), Object.fromEntries(entries.filter(([, row]) => row)));
  };
  return {
    packs,
    answers: rows('MISSION_ANSWERS', readAnswerBox),
    archives: rows('MISSION_ARCHIVES', readArchive),
    artifacts: rows('MISSION_ARTIFACTS', readPath),
    lessons: rows('MISSION_LESSONS', readPath),
    prompts: rows('MISSION_PROMPTS', readPrompt),
    starters: rows('MISSION_STARTERS', readTexts),
    validatorLabels: rows('VALIDATOR_LABELS', readTexts),
    validatorWhenFailed: rows('VALIDATOR_WHEN_FAILED', readTexts),
    summaries: rows('MISSION_SUMMARIES', readTexts),
    units: rows('PACK_UNITS', readUnits),
    revision,
  };
}

/** Returns the table with that name, or an empty object if there is none. */
export function table(tables: Readonly<Record<string, unknown>> | undefined, name: string): object {
  const found = tables?.[name];
  return typeof found === 'object' && found !== null ? found : {};
}

function withoutMarkdown(text: string): string {
  return text
    .replace(/^\s*(?:[-*]|\d+\.)\s+/gm, '')
    .replace(/^\s*>\s?/gm, '')
    .replace(/[*_`]/g, '')
    .replace(/\[([^\]]+)\]\([^)]*\)/g, '$1')
    .replace(/\s+/g, ' ')
    .trim();
}
