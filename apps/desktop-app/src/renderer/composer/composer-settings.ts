import type { CatalogueKey } from '@zolt/agent-runtime/i18n/catalog';
import type { PermissionMode } from '@zolt/agent-runtime/protocol/cards';
import type { Translate } from '../page';
import { setHidden } from '../widgets/dom';
import { createMenu } from '../widgets/menu';
import type { ReasoningEffort } from './reasoning-effort';
import { fitAbove } from './room-above';

/** The menu with effort, permissions and plan mode, and the pill that shows while plan mode is on. */
export interface ComposerSettings {
  render(view: ComposerSettingsView): void;
}

export interface ComposerSettingsView {
  effort: ReasoningEffort;
  permission: PermissionMode;
  /** False without a project, because permissions belong to a project. */
  permissionEnabled: boolean;
  /** The running mission's autonomy level, such as `A4`. It can allow more than the project does. */
  missionAutonomy: string | undefined;
  allowRuleCount: number;
  plan: boolean;
  /** Whether an open plan keeps plan mode on, so that the student cannot turn it off. */
  planLocked: boolean;
  /** Whether the student has turned on plan mode, too. If so, plan mode stays on after the open plan. */
  planChosen: boolean;
}

export interface ComposerSettingsOptions {
  /** The element around the button and the menu. */
  container: HTMLElement;
  trigger: HTMLElement;
  menu: HTMLElement;
  planFlag: HTMLElement;
  t: Translate;
  onOpen(): void;
  onEffort(effort: ReasoningEffort): void;
  onPermission(mode: PermissionMode): void;
  onClearRules(): void;
  onPlan(on: boolean): void;
}

const ITEM_SELECTOR = '[role^="menuitem"]';
const MISSION_NOTES: ReadonlyMap<string | undefined, CatalogueKey> = new Map([
  ['A3', 'permissions.missionEdits'],
  ['A4', 'permissions.missionAll'],
]);
const START_VIEW: ComposerSettingsView = {
  effort: 'medium',
  permission: 'ask',
  permissionEnabled: false,
  missionAutonomy: undefined,
  allowRuleCount: 0,
  plan: false,
  planLocked: false,
  planChosen: false,
};

export function createComposerSettings(options: ComposerSettingsOptions): ComposerSettings {
  const { container, trigger, menu, planFlag, t } = options;
  const { setOpen } = createMenu({ container, button: trigger, menu, onOpen: prepareMenu });
  const items = [...menu.querySelectorAll<HTMLElement>(ITEM_SELECTOR)];
  const note = menu.querySelector<HTMLElement>('[data-perm-note]');
  let view = START_VIEW;

  function prepareMenu(): void {
    fitAbove(menu, trigger);
    options.onOpen();
  }

  function choose(item: HTMLElement): void {
    if (item.ariaDisabled === 'true') return;
    setOpen(false);
    const { effort, perm } = item.dataset;
    if (effort) options.onEffort(effort as ReasoningEffort);
    else if (perm) options.onPermission(perm as PermissionMode);
    else if ('clearRules' in item.dataset) options.onClearRules();
    else options.onPlan(!view.plan);
  }

  function render(next: ComposerSettingsView): void {
    view = next;
    for (const item of items) renderItem(item);
    renderPermissionNote();
    renderTrigger();
    renderPlanFlag();
  }

  function noteKey(): CatalogueKey | undefined {
    return view.permissionEnabled ? MISSION_NOTES.get(view.missionAutonomy) : 'permissions.noProject';
  }

  function renderPermissionNote(): void {
    const key = noteKey();
    if (!note) return;
    setHidden(note, key === undefined);
    note.textContent = key ? t(key) : '';
  }

  function renderItem(item: HTMLElement): void {
    const { effort, perm } = item.dataset;
    if (effort) {
      item.ariaChecked = String(effort === view.effort);
    } else if (perm) {
      item.ariaChecked = String(perm === view.permission);
      item.ariaDisabled = String(!view.permissionEnabled);
      if (note && noteKey()) item.setAttribute('aria-describedby', note.id);
      else item.removeAttribute('aria-describedby');
    } else if ('clearRules' in item.dataset) {
      setHidden(item, view.allowRuleCount === 0 || !view.permissionEnabled);
      const count = item.querySelector('[data-rule-count]');
      if (count) count.textContent = t('permissions.rules', { count: view.allowRuleCount });
    } else {
      item.ariaChecked = String(view.plan);
      item.ariaDisabled = String(view.planLocked);
    }
  }

  function renderTrigger(): void {
    const isRelaxed = view.permission !== 'ask';
    const relaxed = () => t('composer.settingsRelaxed', { mode: t(`permissions.mode.${view.permission}`) });
    trigger.classList.toggle('relaxed', isRelaxed);
    trigger.ariaLabel = isRelaxed ? relaxed() : t('composer.settingsLabel');
    if (!view.permissionEnabled) trigger.title = t('permissions.noProject');
    else trigger.title = isRelaxed ? relaxed() : t('composer.settingsTitle');
  }

  function renderPlanFlag(): void {
    const lock = view.planChosen ? 'composer.planLockedChosen' : 'composer.planLocked';
    const label = t(view.planLocked ? lock : 'composer.planOff');
    setHidden(planFlag, !view.plan);
    planFlag.ariaDisabled = String(view.planLocked);
    planFlag.ariaLabel = label;
    planFlag.title = label;
  }

  trigger.addEventListener('keydown', (event) => {
    if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return;
    event.preventDefault();
    setOpen(true, event.key === 'ArrowDown' ? 'first' : 'current');
  });
  menu.addEventListener('click', ({ target }) => {
    const item = target instanceof Element ? target.closest<HTMLElement>(ITEM_SELECTOR) : null;
    if (item) choose(item);
  });
  planFlag.addEventListener('click', () => {
    if (!view.planLocked) options.onPlan(false);
  });
  render(view);
  return { render };
}
