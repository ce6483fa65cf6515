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

/** One whole curriculum. Its tables have a row for some of the ids only. */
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
  /** Null for the curriculum that is built in. */
  revision: string | null;
}

type Table<Row> = Readonly<Record<string, Row>>;

/** The longest summary that is made from a brief. */
export const SUMMARY_MAX = 80;

const UNTITLED: LocalizedLabel = { ko: '', en: '' };

export const BUNDLED = readContent(projects.PROJECT_PACKS, { ...projects, ...hubContent }, null);

let active = BUNDLED;

/** Makes a delivered curriculum the only one; without one, the built-in curriculum is taught. */
export function applyContentBundle(bundle: ContentBundle | null): void {
  active = bundle ? readContent(bundle.packs, bundle.tables, bundle.revision) : BUNDLED;
}

/** The active curriculum at the moment of reading, so nobody should keep a table. */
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

/** A mission that goes on after it has left the curriculum keeps the box that its brief speaks of. */
export function answerBoxOf(missionId: string): MissionAnswerBox | undefined {
  const isTaught = active.packs.some((pack) => findMission(pack, missionId));
  return (isTaught ? active : BUNDLED).answers[missionId];
}

/** What a check looks at. The curriculum names all of its own; a mission that has left it may still run. */
export function checkName(id: string, locale: Locale): string {
  return (active.validatorLabels[id] ?? BUNDLED.validatorLabels[id])?.[locale] || id;
}

/** What the student does in the mission, in one line: as it was written, or the beginning of the brief. */
export function missionSummary({ id, brief }: MissionSpec, locale: Locale): string {
  const written = active.summaries[id]?.[locale];
  if (written) return written;
  const paragraphs = (brief?.[locale] ?? '').split(/\n\s*\n/).map((paragraph) => paragraph.trim());
  const first = paragraphs.find((paragraph) => paragraph !== '' && !paragraph.startsWith('#')) ?? '';
  const text = withoutMarkdown(first);
  return text.length > SUMMARY_MAX ? `${cutText(text, SUMMARY_MAX - 1).trimEnd()}…` : text;
}

/** How the pack's missions are grouped; those that no unit names follow in a unit without a title. */
export function packUnits({ id, missions }: ProjectPack): PackUnit[] {
  const units = active.units[id] ?? [];
  const named = new Set(units.flatMap(({ missionIds }) => missionIds));
  const strays = missions.map((mission) => mission.id).filter((missionId) => !named.has(missionId));
  return strays.length > 0 ? [...units, { title: UNTITLED, missionIds: strays }] : units;
}

/** What the composer offers while the mission runs. */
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
    // Without a prototype, an id such as "constructor" finds nothing by accident.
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

/** The table of that name; an empty one when there is none. */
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
