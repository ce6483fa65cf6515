import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { failureError } from '@zolt/agent-protocol/failures';
import { isRecord } from '@zolt/agent-protocol/records';
import { failureOrLog } from '@zolt/agent-runtime/failure-log';
import { mt } from '@zolt/agent-runtime/i18n/main-texts';
import type { ChannelHandlers } from '@zolt/agent-runtime/protocol';
import type { SkillActionResult, SkillLibraryView } from '@zolt/agent-runtime/protocol/skills';
import { removeProjectSkill } from '@zolt/agent-runtime/skills/local-change';
import type { MarketplaceOptions } from '@zolt/agent-runtime/skills/marketplace/catalogue';
import type { InstallMode } from '@zolt/agent-runtime/skills/marketplace/install';
import type { AssertWorkspaceActive } from '@zolt/agent-runtime/skills/project-mutation';
import type { SkillChange } from '@zolt/agent-runtime/skills/replaced-skills';
import {
  getSkillLibrary,
  importSkillFromDir,
  installLibrarySkill,
} from '@zolt/agent-runtime/skills/skill-library';
import type { DesktopShell } from '@zolt/desktop-shell/shell';
import type { SessionState } from '../accounts/session-state';
import type { AppConfig } from '../config';
import type { HostManager } from '../hosts/host-manager';
import type { HostReplacement } from '../hosts/host-replacement';

/** Lists and changes the skills of the open project, and reloads them in its agent. */
export interface ProjectSkills {
  handlers: Pick<ChannelHandlers, keyof ChannelHandlers & `SKILL_${string}`>;
  /** For the web office, which always uses the project that is open now. */
  officeSkills: {
    view(): Promise<SkillLibraryView>;
    install(name: string): Promise<SkillActionResult>;
    remove(name: string): Promise<SkillActionResult>;
  };
}

export interface ProjectSkillsOptions {
  shell: DesktopShell;
  state: SessionState;
  hosts: HostManager;
  replacement: HostReplacement;
  config: AppConfig;
}

type ChangeSkills = (root: string, assertActive: AssertWorkspaceActive) => Promise<SkillChange>;

export function createProjectSkills(options: ProjectSkillsOptions): ProjectSkills {
  const { shell, state, hosts, replacement, config } = options;

  const marketplaceOptions = (): MarketplaceOptions => ({
    baseUrl: config.webUrl,
    token: state.currentAccount?.token ?? '',
    accountScope: state.currentAccount?.accountKey ?? '',
    userDataDir: shell.app.userDataDir,
  });

  /** Lists the skills again if another project was opened meanwhile. */
  async function view(): Promise<SkillLibraryView> {
    const root = hosts.currentWorkspaceRoot;
    const found = await getSkillLibrary(root, marketplaceOptions());
    return root === hosts.currentWorkspaceRoot ? found : view();
  }

  function assertActive(root: unknown): void {
    if (root !== hosts.currentWorkspaceRoot) {
      throw failureError('프로젝트가 변경되었습니다. 스킬 라이브러리를 다시 열어 주세요.', 'projectLeft');
    }
  }

  async function change(root: string, action: ChangeSkills): Promise<SkillActionResult> {
    let kept: Pick<SkillActionResult, 'keptIn'> = {};
    try {
      assertActive(root);
      const { keptIn } = await action(root, () => assertActive(root));
      if (keptIn !== undefined) kept = { keptIn };
      if (root === hosts.currentWorkspaceRoot) await replacement.reloadAgentSkills();
    } catch (error) {
      return {
        view: await view(),
        ...kept,
        error: errorMessageOf(error),
        failure: failureOrLog('changing the skills', error),
      };
    }
    return { view: await view(), ...kept };
  }

  /** Throws if the page still shows the skills of a project that the student has left. */
  function requestedRoot(request: unknown): string {
    const root = isRecord(request) ? request.workspaceKey : undefined;
    assertActive(root);
    return root as string;
  }

  const install =
    (name: string, mode: InstallMode): ChangeSkills =>
    (root, assertStillActive) =>
      installLibrarySkill(root, name, marketplaceOptions(), mode, assertStillActive);
  const remove =
    (name: string): ChangeSkills =>
    (root, assertStillActive) =>
      removeProjectSkill(root, name, assertStillActive);
  const nameIn = (request: unknown) => (isRecord(request) ? String(request.name) : '');

  return {
    handlers: {
      SKILL_LIB_GET: view,
      SKILL_LIB_INSTALL: async (request) => change(requestedRoot(request), install(nameIn(request), 'add')),
      SKILL_LIB_UPDATE: async (request) => change(requestedRoot(request), install(nameIn(request), 'update')),
      SKILL_LIB_REMOVE: async (request) => change(requestedRoot(request), remove(nameIn(request))),
      async SKILL_LIB_IMPORT_FOLDER(request) {
        const root = requestedRoot(request);
        const folder = await shell.dialogs.pickFolder({ title: mt('dialog.skillFolderPicker.title') });
        if (folder === null) return { view: await view() };
        return change(root, (_, assertStillActive) => importSkillFromDir(root, folder, assertStillActive));
      },
    },
    officeSkills: {
      view,
      install: (name) => change(hosts.currentWorkspaceRoot, install(name, 'add')),
      remove: (name) => change(hosts.currentWorkspaceRoot, remove(name)),
    },
  };
}
