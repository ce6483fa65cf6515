/*
 * Keeps the permissions of all projects in one JSON file, with a map in memory as the working
 * copy. The first access fills the map from the file; later reads use the map, and a change goes
 * to the map first and then to disk as a whole. Both sources of foreign data are checked:
 * `acceptStore` filters the file, and `applyPermissionsRequest` examines requests before they
 * reach the typed methods.
 */
import { join } from 'node:path';
import { isRecord } from '@zolt/agent-protocol/records';
import type { AllowRule, PermissionMode, PermissionsState } from '../protocol/cards';
import { openJsonFile } from '../storage/json-store';
import { allowRuleFor, isPermissionMode, sameRule } from './permissions';

export interface PermissionEntry {
  mode: PermissionMode;
  allowRules: AllowRule[];
}

/** Keyed by the absolute path of the project folder. */
type ProjectPermissions = Map<string, PermissionEntry>;

/**
 * Also replaces a stored mode that is not valid, so a damaged entry leads to questions and not to
 * automatic approval.
 */
export const DEFAULT_MODE: PermissionMode = 'ask';

/**
 * Stores the permissions of each project. "" stands for no open project: it has the default permissions, and changes to
 * it are ignored.
 */
export interface PermissionStore {
  getPermissions(project: string): PermissionEntry;
  setPermissionMode(project: string, mode: PermissionMode): void;
  /**
   * Does nothing if the project already has an equal rule.
   */
  addAllowRule(project: string, rule: AllowRule): void;
  clearPermissions(project: string): void;
  /**
   * Moves the permissions of moved folders, given a map from old to new paths. Existing permissions of a new path stay.
   */
  followFolders(pathRewrites: ReadonlyMap<string, string>): void;
  /** Applies a change that the page requests, and returns the new permissions. */
  applyPermissionsRequest(project: string, request: unknown): PermissionsState;
}

export function initPermissionStore(userDataDir: string): PermissionStore {
  const file = openJsonFile(join(userDataDir, 'zolt-permissions.json'), acceptStore);
  // Undefined until the first access. After that the file is not read again, so changes made to it
  // from outside stay unnoticed.
  let cached: ProjectPermissions | undefined;

  function load(): ProjectPermissions {
    cached ??= file.read() ?? new Map();
    return cached;
  }

  // Callers change the map first. A failed write is only logged, so the change applies until the
  // process ends.
  function save(): void {
    try {
      // A `Map` would become `{}` in JSON, hence the conversion to an object. `acceptStore`
      // accepts only this version number.
      file.write(JSON.stringify({ version: 1, byProject: Object.fromEntries(load()) }));
    } catch (error) {
      console.warn('[ZOLT] permission persist failed:', error);
    }
  }

  const store: PermissionStore = {
    getPermissions(project) {
      const entry = project === '' ? undefined : load().get(project);
      // The copied array keeps callers from changing the stored rules. A project without an entry
      // gets the defaults, and no entry is created for it.
      return { mode: entry?.mode ?? DEFAULT_MODE, allowRules: [...(entry?.allowRules ?? [])] };
    },
    setPermissionMode(project, mode) {
      if (project === '') return;
      // Starts from the current permissions, so that a new mode keeps the existing rules.
      load().set(project, { ...store.getPermissions(project), mode });
      save();
    },
    addAllowRule(project, rule) {
      const { mode, allowRules } = store.getPermissions(project);
      // Returning before `save` also spares a write when the rule is already there.
      if (project === '' || allowRules.some((stored) => sameRule(stored, rule))) return;
      load().set(project, { mode, allowRules: [...allowRules, rule] });
      save();
    },
    clearPermissions(project) {
      // `delete` returns false for an unknown project, so clearing nothing writes nothing.
      if (project !== '' && load().delete(project)) save();
    },
    followFolders(pathRewrites) {
      for (const [from, to] of pathRewrites) {
        const entry = load().get(from);
        if (!entry) continue;
        if (!load().has(to)) load().set(to, entry);
        // Its `save` also stores the entry that was just set under the new path, so one write
        // covers the whole move.
        store.clearPermissions(from);
      }
    },
    applyPermissionsRequest(project, request) {
      if (!isRecord(request)) throw new TypeError('Invalid permissions request.');
      const { action, mode, toolName, input, isShellTool } = request;
      if (action === 'setMode') {
        if (!isPermissionMode(mode)) throw new TypeError('Unknown permission mode.');
        store.setPermissionMode(project, mode);
      } else if (action === 'allow') {
        if (typeof toolName !== 'string' || toolName === '') throw new TypeError('Invalid tool name.');
        // Any value but `true` counts as no shell tool, and then only an edit tool can get a rule.
        const rule = allowRuleFor(toolName, input, isShellTool === true);
        // A call that cannot be remembered is no error. The page sees from the returned state that
        // no rule was added.
        if (rule) store.addAllowRule(project, rule);
      } else if (action === 'clear') {
        store.clearPermissions(project);
      } else {
        throw new TypeError('Unknown permissions action.');
      }
      return { project, ...store.getPermissions(project) };
    },
  };
  return store;
}

function acceptStore(content: unknown): ProjectPermissions | undefined {
  // A wrong version or outer shape rejects the whole content, and the store starts empty. Below
  // this level, damage costs only the entry or rule concerned.
  if (!isRecord(content) || content.version !== 1 || !isRecord(content.byProject)) return undefined;
  const projects: ProjectPermissions = new Map();
  for (const [project, entry] of Object.entries(content.byProject)) {
    if (!isRecord(entry)) continue;
    projects.set(project, {
      mode: isPermissionMode(entry.mode) ? entry.mode : DEFAULT_MODE,
      allowRules: Array.isArray(entry.allowRules) ? entry.allowRules.flatMap(acceptRule) : [],
    });
  }
  return projects;
}

/**
 * Returns a list so that `flatMap` can drop an invalid rule by adding nothing.
 */
function acceptRule(rule: unknown): AllowRule[] {
  if (!isRecord(rule) || typeof rule.toolName !== 'string' || rule.toolName === '') return [];
  const { toolName, command } = rule;
  // A missing command means a rule for the whole tool. A command of the wrong type must not be
  // treated as missing, or the damaged rule would allow more than before.
  if (command === undefined) return [{ toolName }];
  return typeof command === 'string' ? [{ toolName, command }] : [];
}
