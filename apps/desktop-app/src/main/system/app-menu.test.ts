import { setMainLocale } from '@zolt/agent-runtime/i18n/main-texts';
import { createMemoryShell } from '@zolt/desktop-shell/memory/memory-shell';
import { afterEach, expect, it, vi } from 'vitest';
import { installAppMenu, popupTitlebarSubmenu } from './app-menu';

afterEach(() => setMainLocale('ko'));

function install(platform: NodeJS.Platform) {
  const shell = createMemoryShell({ name: 'Zolt' });
  const tellPage = vi.fn();
  const config = { webUrl: 'https://web.example', feedbackAddress: 'us@mail.example' };
  installAppMenu({ shell, config, platform, tellPage });
  const click = (label: string) => {
    for (const item of shell.menu.current().flatMap(({ items }) => items)) {
      if (typeof item === 'object' && 'label' in item && item.label === label) item.click();
    }
  };
  return { shell, tellPage, click };
}

it('shows the menu in the main process’s language, and runs the chosen item', () => {
  setMainLocale('en');
  const { shell, tellPage, click } = install('linux');
  click('New Conversation');
  click('Open Folder…');
  click('Open Zolt Site');
  click('Send Feedback');
  expect(tellPage.mock.calls).toEqual([
    ['MENU_ACTION', 'new-conversation'],
    ['MENU_ACTION', 'open-folder'],
  ]);
  expect(shell.opened).toEqual([
    'https://web.example',
    'mailto:us@mail.example?subject=Zolt%20%ED%94%BC%EB%93%9C%EB%B0%B1',
  ]);
});

it.each([
  ['darwin', ['Zolt', 'File', 'Edit', 'View', 'Window', 'Help'], 'app'],
  ['win32', ['File', 'Edit', 'View', 'Window', 'Help'], 'help'],
] as const)('on %s has the menus %j and About in the menu "%s"', (platform, labels, menuWithAbout) => {
  const menus = install(platform).shell.menu.current();
  expect(menus.map(({ label }) => label)).toEqual(labels);
  const withAbout = menus.filter(({ items }) => JSON.stringify(items).includes('"about"'));
  expect(withAbout.map(({ id }) => id)).toEqual([menuWithAbout]);
});

it('opens only the menus of the title bar, at whole pixels', () => {
  const { shell } = install('darwin');
  popupTitlebarSubmenu(shell, 'edit', 12.4, 35.5);
  popupTitlebarSubmenu(shell, 'app', 0, 0);
  popupTitlebarSubmenu(shell, 'file', '0', 0);
  expect(shell.menu.opened).toEqual([{ id: 'edit', x: 12, y: 36 }]);
});
