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
  /** The project folder whose skills the page shows. Another project may have been opened since. */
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
  /** The project folder, or "" if no project is open. */
  workspaceKey: string;
  alwaysOn: SkillLibraryEntry[];
  installed: SkillLibraryEntry[];
  /** Skills that can be added. */
  library: SkillLibraryEntry[];
}

export interface SkillActionResult {
  /** The library after the action, even if the action failed. */
  view: SkillLibraryView;
  /** Where a replaced or removed skill folder was kept, because it may hold the student's own files. */
  keptIn?: string;
  error?: string;
  failure?: Failure | undefined;
}
