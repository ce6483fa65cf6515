import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { expect, it } from 'vitest';
import { builtin, DESKTOP_BUILTIN_TOOLS, desktopToolUniverse, orderedBuiltinFirst } from './desktop-tools';

it('lists the built-in tools first, in a fixed order', () => {
  const names = desktopToolUniverse().map(({ name }) => name);
  expect(names.slice(0, DESKTOP_BUILTIN_TOOLS.length).join(' ')).toBe(
    'workspace_list_files workspace_search web_fetch agent workspace_glob workspace_read_file git_diff ' +
      'todo_write workspace_edit workspace_write workspace_apply_patch terminal_run',
  );
  expect(new Set(names).size).toBe(names.length);
});

it('throws for a tool that is missing from the lists', () => {
  expect(() => builtin('preview_open')).toThrow('builtin tool definition missing: preview_open');
  expect(() => orderedBuiltinFirst(['terminal_run', 'workspace_burn'])).toThrow(
    'desktop tool not listed: workspace_burn',
  );
});

it('the agent host loads the definitions of the tools, but not the code that runs them', async () => {
  const agentHost = fileURLToPath(new URL('../../host/agent-host.ts', import.meta.url));
  const { metafile } = await build({
    entryPoints: [agentHost],
    bundle: true,
    platform: 'node',
    format: 'esm',
    packages: 'external',
    metafile: true,
    write: false,
  });
  const loaded = Object.values(metafile.inputs).flatMap(({ imports }) => imports.map(({ path }) => path));
  expect(loaded.some((path) => path.endsWith('definitions/desktop-tools.ts'))).toBe(true);
  expect(loaded.filter((path) => /sandbox|child_process|terminal-tools/.test(path))).toEqual([]);
});
