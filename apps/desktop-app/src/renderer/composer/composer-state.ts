import type { PermissionsSetRequest, PermissionsState } from '@zolt/agent-runtime/protocol/cards';
import type { ActiveMissionView } from '@zolt/agent-runtime/protocol/learning';
import type { Needs, PageModule } from '../page';
import { createComposerSettings } from './composer-settings';
import { type ReasoningEffort, readReasoningEffort, writeReasoningEffort } from './reasoning-effort';

/** The settings for the next messages: reasoning effort, permissions and plan mode. */
export interface ComposerState {
  readonly currentEffort: ReasoningEffort;
  /** Whether the student has turned on plan mode. The open conversation may be in plan mode anyway. */
  readonly planModePreference: boolean;
  setEffort(effort: ReasoningEffort): void;
  setPlanMode(on: boolean): void;
  refreshPermissions(): void;
}

export function createComposerState(page: Needs<'column' | 'plans' | 'view'>): PageModule<ComposerState> {
  const { zolt, t, el } = page;
  let effortValue = readReasoningEffort();
  let permissions: PermissionsState = { project: '', mode: 'ask', allowRules: [] };
  /** Number of the newest request. Older answers are ignored, because they may be about another folder. */
  let permissionsRequest = 0;
  /** What the agent may do without asking while the mission of this folder runs. */
  let missionAutonomy: ActiveMissionView['autonomyLevel'] | undefined;
  let planModePreference = false;

  const settings = createComposerSettings({
    container: el.composerSettings,
    trigger: el.composerSettingsBtn,
    menu: el.composerSettingsMenu,
    planFlag: el.planFlag,
    t,
    onOpen: refreshPermissions, // an approval may have added a rule
    onEffort: setEffort,
    onPermission: (mode) => void mutatePermissions({ action: 'setMode', mode }),
    onClearRules: () => void mutatePermissions({ action: 'clear' }),
    onPlan: setPlanMode,
  });

  function renderComposerSettings(): void {
    settings.render({
      effort: effortValue,
      permission: permissions.mode,
      permissionEnabled: permissions.project !== '',
      missionAutonomy,
      allowRuleCount: permissions.allowRules.length,
      plan: planModePreference || page.plans.workflowPlanMode,
      planLocked: page.plans.workflowPlanMode,
      planChosen: planModePreference,
    });
  }

  function setEffort(effort: ReasoningEffort): void {
    effortValue = effort;
    writeReasoningEffort(effort);
    renderComposerSettings();
  }

  function setPlanMode(on: boolean): void {
    planModePreference = on;
    renderComposerSettings();
  }

  async function followPermissions(answer: Promise<PermissionsState>): Promise<void> {
    const request = ++permissionsRequest;
    const state = await answer;
    if (request !== permissionsRequest || !state) return;
    permissions = state;
    renderComposerSettings();
  }

  function refreshPermissions(): void {
    followPermissions(zolt.getPermissions()).catch(() => undefined); // the menu keeps its last state
    followMission().catch(() => undefined);
  }

  async function followMission(): Promise<void> {
    missionAutonomy = (await zolt.learningGetActive())?.autonomyLevel;
    renderComposerSettings();
  }

  async function mutatePermissions(request: PermissionsSetRequest): Promise<void> {
    // During a switch, this could change the next folder's permissions before the student has seen them.
    if (!page.view.initialHydrationReady) return;
    const { signal } = page.view;
    try {
      await followPermissions(zolt.setPermissions(request));
    } catch (error) {
      if (!signal.aborted) page.column.appendFailure(error);
    }
  }

  return {
    verbs: {
      get currentEffort() {
        return effortValue;
      },
      get planModePreference() {
        return planModePreference;
      },
      setEffort,
      setPlanMode,
      refreshPermissions,
    },
    start: () => setEffort(effortValue),
    signInChanged: refreshPermissions,
    planModeChanged: renderComposerSettings,
  };
}
