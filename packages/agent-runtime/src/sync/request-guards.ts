import { isRecord } from '@zolt/agent-protocol/records';
import type { NewProjectRequest, RestoreVersionRequest } from './records';

export function isNewProjectRequest(value: unknown): value is NewProjectRequest {
  return (
    isRecord(value) &&
    isText(value.name) &&
    isText(value.slug) &&
    areOptional(value.template, value.visibility)
  );
}

export function isRestoreVersionRequest(value: unknown): value is RestoreVersionRequest {
  return isRecord(value) && isText(value.versionId) && areOptional(value.label);
}

const isText = (value: unknown) => typeof value === 'string';
const areOptional = (...values: unknown[]) => values.every((value) => value === undefined || isText(value));
