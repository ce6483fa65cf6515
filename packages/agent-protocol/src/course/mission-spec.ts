import { isOneOf, isRecord } from '../records';
import {
  isCapabilityId,
  isLearningAutonomyLevel,
  isLearningScaffoldLevel,
  isMissionTarget,
  type LearningAutonomyLevel,
  type LearningScaffoldLevel,
  type MissionTarget,
} from './capabilities';

/** For the ids of missions and validators. */
export const ID_PATTERN = /^[a-z0-9][a-z0-9_-]{0,63}$/;
export const MISSION_SUITE_PATTERN = /^[a-z][a-z0-9_]{0,31}$/;
export const MAX_FILE_STATE_PATTERN = 512;

/** Names of the commands that can check the student's work. The validator runner defines the commands. */
export const MISSION_VALIDATOR_TEMPLATES = [
  'pytest_project',
  'vitest_project',
  'lint_project',
  'node_eval_spec',
  'node_eval_core',
  'node_eval_bughunt',
  'node_eval_feature',
  'node_eval_release',
  'node_eval_suite',
] as const;

export type MissionValidatorTemplate = (typeof MISSION_VALIDATOR_TEMPLATES)[number];

export interface LocalizedLabel {
  ko: string;
  en: string;
}

const CONTEXT_SOURCES = ['system_observed', 'agent_inferred', 'user_confirmed', 'user_declared'] as const;

/** One aspect of a mission's context, and who determined it. */
export interface ContextAxis {
  value: string;
  source: (typeof CONTEXT_SOURCES)[number];
}

export interface MissionContext {
  domain: ContextAxis;
  task: ContextAxis;
  dataset: ContextAxis;
  environment: ContextAxis;
  stakeholder: ContextAxis;
}

/** One check of the student's work. */
export type MissionValidator = { id: string; capabilityId: string } & (
  | { type: 'artifact_exists'; target: string }
  /** The pattern is applied with the multi-line flag. */
  | { type: 'file_state'; target: string; pattern: string }
  /** `suite` names the tests that "node_eval_suite" runs. Required there; no other template takes one. */
  | { type: 'code_execution'; template: MissionValidatorTemplate; expect: 'pass'; suite?: string }
  | { type: 'metric_threshold'; metric: string; min: number }
  /** Judged by the learning service when the mission is completed. */
  | { type: 'semantic'; rubric: string; sampling?: 'strong-only' | 'always' }
);

/** One task of the course. */
export interface MissionSpec {
  id: string;
  specVersion: number;
  title: LocalizedLabel;
  context: MissionContext;
  targets: MissionTarget[];
  validators: MissionValidator[];
  /** What the agent is told while the mission runs. */
  guidance?: LocalizedLabel;
  /** The task as the student reads it. */
  brief?: LocalizedLabel;
  variations?: { axes: string[] };
  scaffold: { maxLevel: LearningScaffoldLevel; autonomy: LearningAutonomyLevel };
  /** How much a hint may reveal. Defaults to "guarded". */
  hintPolicy?: 'open' | 'guarded' | 'closed';
}

const MAX_TARGETS = 8;
const MAX_SEMANTIC_VALIDATORS = 3;
const MAX_RUBRIC_CHARS = 500;
const MAX_VARIATION_AXES = 8;
const MAX_VARIATION_AXIS_CHARS = 64;
/** The types of validators that run on the student's own computer. */
const LOCAL_VALIDATOR_TYPES: readonly MissionValidator['type'][] = [
  'artifact_exists',
  'file_state',
  'code_execution',
];

export function isMissionSpec(value: unknown): value is MissionSpec {
  return (
    isRecord(value) &&
    isId(value.id) &&
    Number.isInteger(value.specVersion) &&
    (value.specVersion as number) >= 1 &&
    isLocalizedLabel(value.title) &&
    isMissionContext(value.context) &&
    Array.isArray(value.targets) &&
    value.targets.length >= 1 &&
    value.targets.length <= MAX_TARGETS &&
    value.targets.every(isMissionTarget) &&
    Array.isArray(value.validators) &&
    value.validators.every(isMissionValidator) &&
    isSoundValidatorSet(value.validators) &&
    (value.guidance === undefined || isLocalizedLabel(value.guidance)) &&
    (value.brief === undefined || isLocalizedLabel(value.brief)) &&
    (value.variations === undefined || isVariations(value.variations)) &&
    isRecord(value.scaffold) &&
    isLearningScaffoldLevel(value.scaffold.maxLevel) &&
    isLearningAutonomyLevel(value.scaffold.autonomy)
  );
}

export function isMissionValidator(value: unknown): value is MissionValidator {
  if (!isRecord(value) || !isId(value.id) || !isCapabilityId(value.capabilityId)) return false;
  switch (value.type) {
    case 'artifact_exists':
      return isText(value.target);
    case 'file_state':
      return (
        isText(value.target) && isText(value.pattern, MAX_FILE_STATE_PATTERN) && isRegExpSource(value.pattern)
      );
    case 'code_execution':
      return isMissionValidatorTemplate(value.template) && value.expect === 'pass' && hasValidSuite(value);
    case 'metric_threshold':
      return isText(value.metric) && Number.isFinite(value.min);
    case 'semantic':
      return (
        isText(value.rubric, MAX_RUBRIC_CHARS) &&
        (value.sampling === undefined || value.sampling === 'strong-only' || value.sampling === 'always')
      );
    default:
      return false;
  }
}

export function isMissionValidatorTemplate(value: unknown): value is MissionValidatorTemplate {
  return isOneOf(MISSION_VALIDATOR_TEMPLATES, value);
}

export function isLocalizedLabel(value: unknown): value is LocalizedLabel {
  return isRecord(value) && isText(value.ko) && isText(value.en);
}

export function isContextAxis(value: unknown): value is ContextAxis {
  return isRecord(value) && isText(value.value) && isOneOf(CONTEXT_SOURCES, value.source);
}

export function isMissionContext(value: unknown): value is MissionContext {
  return (
    isRecord(value) &&
    isContextAxis(value.domain) &&
    isContextAxis(value.task) &&
    isContextAxis(value.dataset) &&
    isContextAxis(value.environment) &&
    isContextAxis(value.stakeholder)
  );
}

/** Requires a validator that checks the student's files or code, because a judgement alone is not enough. */
function isSoundValidatorSet(validators: MissionValidator[]): boolean {
  return (
    new Set(validators.map(({ id }) => id)).size === validators.length &&
    validators.filter(({ type }) => type === 'semantic').length <= MAX_SEMANTIC_VALIDATORS &&
    validators.some(({ type }) => LOCAL_VALIDATOR_TYPES.includes(type))
  );
}

function isVariations(value: unknown): boolean {
  return (
    isRecord(value) &&
    Array.isArray(value.axes) &&
    value.axes.length <= MAX_VARIATION_AXES &&
    value.axes.every((axis) => isText(axis, MAX_VARIATION_AXIS_CHARS))
  );
}

function hasValidSuite({ template, suite }: Record<string, unknown>): boolean {
  if (template !== 'node_eval_suite') return suite === undefined;
  return typeof suite === 'string' && MISSION_SUITE_PATTERN.test(suite);
}

function isRegExpSource(source: string): boolean {
  try {
    new RegExp(source);
    return true;
  } catch {
    return false; // `RegExp` throws only for an invalid pattern
  }
}

function isId(value: unknown): value is string {
  return typeof value === 'string' && ID_PATTERN.test(value);
}

function isText(value: unknown, maxChars = Number.POSITIVE_INFINITY): value is string {
  return typeof value === 'string' && value.length >= 1 && value.length <= maxChars;
}
