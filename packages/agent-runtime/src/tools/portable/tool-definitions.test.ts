import { expect, it } from 'vitest';
import { builtin, DESKTOP_BUILTIN_TOOLS, desktopToolUniverse } from './tool-definitions';

it('offers the built-in tools that the desktop can run first, in the order of their table', () => {
  const names = desktopToolUniverse().map(({ name }) => name);
  expect(names.slice(0, DESKTOP_BUILTIN_TOOLS.length).join(' ')).toBe(
    'workspace_list_files workspace_search web_fetch agent workspace_glob workspace_read_file git_diff ' +
      'todo_write workspace_edit workspace_write workspace_apply_patch terminal_run',
  );
  expect(new Set(names).size).toBe(names.length);
});

it('refuses to build a host around a tool that is not in the table', () => {
  expect(() => builtin('workspace_burn')).toThrow('builtin tool definition missing: workspace_burn');
});
