import { setHidden } from '../widgets/dom';
import { PANE_TABS, type PaneTab } from './pane-stage';

export interface PaneTabRow {
  render(state: PaneTabState): void;
}

export interface PaneTabState {
  active: PaneTab;
  hasLesson: boolean;
  hasServer: boolean;
}

/** Handles clicks and arrow keys on the tabs inside `root`. Arrow keys select a tab at once. */
export function createPaneTabRow(root: HTMLElement, onSelect: (tab: PaneTab) => void): PaneTabRow {
  const tabs = [...root.querySelectorAll<HTMLElement>('[data-tab]')];
  for (const name of PANE_TABS) {
    if (!tabs.some((tab) => tab.dataset.tab === name))
      throw new Error(`The pane has no button for "${name}".`);
  }
  const nameOf = (tab: HTMLElement) => tab.dataset.tab as PaneTab;

  for (const tab of tabs) tab.addEventListener('click', () => onSelect(nameOf(tab)));

  root.addEventListener('keydown', (event) => {
    const shown = tabs.filter((tab) => !tab.hidden);
    const focused = Math.max(0, shown.indexOf(document.activeElement as HTMLElement));
    const targets: Readonly<Record<string, HTMLElement | undefined>> = {
      ArrowLeft: shown.at(focused - 1),
      ArrowRight: shown[(focused + 1) % shown.length],
      Home: shown[0],
      End: shown.at(-1),
    };
    const target = targets[event.key];
    if (!target) return;
    event.preventDefault();
    onSelect(nameOf(target));
    target.focus();
  });

  return {
    render({ active, hasLesson, hasServer }) {
      for (const tab of tabs) {
        const name = nameOf(tab);
        const isSelected = name === active;
        if (name === 'lesson') setHidden(tab, !hasLesson);
        if (name === 'work') tab.classList.toggle('has-server', hasServer);
        tab.ariaSelected = String(isSelected);
        tab.tabIndex = isSelected ? 0 : -1; // the arrow keys reach the other tabs
      }
    },
  };
}
