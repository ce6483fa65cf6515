import type { Failure } from '@zolt/agent-protocol/failures';
import { request } from './channel';

/** The skills of the open project. */
export const skillChannels = {
  SKILL_LIB_GET: request<[], SkillLibraryView>(),
  SKILL_LIB_INSTALL: request<[SkillRequest], SkillActionResult>(),
  SKILL_LIB_UPDATE: request<[SkillRequest], SkillActionResult>(),
  SKILL_LIB_REMOVE: request<[SkillRequest], SkillActionResult>(),
  SKILL_LIB_IMPORT_FOLDER: request<[Pick<SkillRequest, 'workspaceKey'>], SkillActionResult>(),
};

export interface SkillRequest {
  name: string;
  /** The folder of the view that the page shows: the project may have changed since. */
  workspaceKey: string;
}

export interface SkillLibraryEntry {
  name: string;
  description: string;
  whenToUse?: string;
  title?: string;
  tagline?: string;
  icon?: string;
  category?: string;
  version?: number;
  installedVersion?: number;
  updateAvailable?: true;
}

export interface SkillLibraryView {
  /** The project folder, or nothing when none is open. */
  workspaceKey: string;
  alwaysOn: SkillLibraryEntry[];
  installed: SkillLibraryEntry[];
  /** What can be added. */
  library: SkillLibraryEntry[];
}

export interface SkillActionResult {
  /** As it is after the action, failed or not. */
  view: SkillLibraryView;
  /** Where the folder lies now that had to make room and may hold something of the student's. */
  keptIn?: string;
  error?: string;
  failure?: Failure | undefined;
}
