import { expect, test } from 'vitest';
import type { EnvironmentFacts, PromptContext } from '../types';
import { desktopPieces } from './desktop';
import { projectMemory } from './project-memory';

const context: PromptContext = { recipe: 'desktop-main', locale: 'ko', workspaceRoot: '/home/mina/game' };
const withoutShell = { ...context, toolNames: ['workspace_glob', 'git_diff', 'workspace_write'] };

test('names only the tools that are offered', () => {
  const { actFirst, toolCatalog } = desktopPieces;
  expect(actFirst.render(context)).toHaveLength(6);
  expect(actFirst.render(context)[4]).toContain(
    '- 분석·검토·디버그: 먼저 workspace_read_file · workspace_search · git_diff',
  );
  expect(toolCatalog.render(context)).toHaveLength(14);

  expect(actFirst.render(withoutShell)).toHaveLength(4);
  expect(actFirst.render(withoutShell)[2]).toContain('먼저 git_diff로');
  expect(toolCatalog.render(withoutShell).map((line) => line.split(':')[0])).toEqual([
    '사용할 수 있는 도구',
    '- workspace_glob',
    '- workspace_write',
    '- git_diff',
  ]);

  expect(actFirst.render({ ...context, toolNames: [] })).toHaveLength(2);
  expect(toolCatalog.render({ ...context, toolNames: [] })).toEqual([]);
});

test('mentions commands only if there is a shell', () => {
  const fresh = { projectSetup: { isFresh: true } };
  const { identity, actFirst, toolCatalog, workspaceRules, safety, setupGuide } = desktopPieces;
  const commands = /terminal_run|\bfind\b|\bcd\b|sudo|rm -rf|명령을 실행/;
  for (const piece of [actFirst, toolCatalog, workspaceRules, safety, setupGuide]) {
    expect(piece.render({ ...context, ...fresh }).join('\n')).toMatch(commands);
    expect(piece.render({ ...withoutShell, ...fresh }).join('\n')).not.toMatch(commands);
  }
  expect(identity.render({ ...context, hostSurface: 'tablet' }).join('\n')).not.toMatch(commands);
});

test('tells the agent on a tablet if it cannot make videos', () => {
  const tablet = { ...context, hostSurface: 'tablet' };
  expect(desktopPieces.tabletSurface.render(tablet)).toHaveLength(5);
  expect(desktopPieces.tabletSurface.render({ ...tablet, toolNames: [] })).toHaveLength(6);
});

test.each<{ environment: EnvironmentFacts; lines: (string | RegExp)[] }>([
  {
    environment: { os: 'win32', arch: 'x64', isGitRepo: false },
    lines: ['- 운영체제: Windows (x64)', /git init/, /PowerShell/],
  },
  {
    environment: { os: 'darwin', isGitRepo: true, gitBranch: 'feature/login' },
    lines: ['- 운영체제: macOS', '- 이 폴더는 git 저장소입니다 (현재 브랜치: feature/login).'],
  },
  {
    environment: { os: 'linux', isGitRepo: true },
    lines: ['- 운영체제: Linux', '- 이 폴더는 git 저장소입니다.'],
  },
  {
    environment: { os: 'freebsd', serverPorts: { dev: 25_001, data: 15_000 } },
    lines: ['- 운영체제: freebsd', /포트 25001에서.*포트 15000에서/],
  },
])('describes the environment $environment', ({ environment, lines }) => {
  expect(desktopPieces.environment.render({ ...context, environment })).toEqual([
    '환경:',
    ...lines.map((line) => (typeof line === 'string' ? line : expect.stringMatching(line))),
  ]);
});

test('lists skills in the given order, and when to use them if that is known', () => {
  const skills = [
    { name: 'zolt-platform', description: '플랫폼 기능', whenToUse: '배포할 때' },
    { name: 'image', description: '그림 만들기' },
  ];
  expect(desktopPieces.skillCatalog.render({ ...context, skills })).toEqual([
    '[스킬]',
    '아래 스킬을 사용할 수 있습니다. 작업이 스킬 설명과 맞으면, 본격적으로 시작하기 전에 skill_load로 해당 스킬의 지침을 읽고 그대로 따르세요. 불러온 지침이 이 목록의 요약보다 우선합니다.',
    '- zolt-platform: 플랫폼 기능 (사용 시점: 배포할 때)',
    '- image: 그림 만들기',
  ]);
});

test('removes only the outer blank lines of project memory', () => {
  const memory = { ...context, projectMemory: '\n\n# 게임\n\n  점수판\n ' };
  expect(projectMemory.render(memory)).toEqual(['# 게임', '', '  점수판']);
});
