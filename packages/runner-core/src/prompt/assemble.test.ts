import { expect, test } from 'vitest';
import { assembleSystemPrompt } from './assemble';
import type { PromptContext } from './types';

const desktop: PromptContext = { recipe: 'desktop-main', locale: 'ko', workspaceRoot: '/home/mina/game' };

function sectionsOf(context: PromptContext): string[] {
  return assembleSystemPrompt(context).split('\n\n');
}

test('the desktop prompt has its sections in order and omits empty ones', () => {
  const always = [
    '당신은 Zolt 코딩 에이전트입니다.',
    '소통 방식:',
    '요청은 대부분',
    '첫 턴부터',
    '당신은 능력이',
    '서로 독립적인',
    '결과는 있는 그대로',
    '사용할 수 있는 도구:',
    '작업 관리:',
    '작업 폴더는 /home/mina/game 입니다.',
    '답변 언어와 형식:',
    '안전 규칙:',
  ];
  const openings = (context: PromptContext, expected: string[]) =>
    sectionsOf(context).map((section, index) => section.slice(0, expected[index]?.length));

  const neutral = { ...desktop, skills: [], projectMemory: ' \n ', projectSetup: { isFresh: false } };
  expect(openings(neutral, always)).toEqual(always);

  const everything = [...always];
  everything.splice(8, 0, '[이 기기: iPad 코딩 연습 환경]', '[스킬]');
  everything.splice(12, 0, '환경:');
  everything.push('우리 반 게임', '[학습 모드]', '[프로젝트 셋업]');
  const full = {
    ...desktop,
    projectSetup: { isFresh: true },
    mode: 'learning',
    projectMemory: '우리 반 게임',
    environment: { os: 'linux' },
    skills: [{ name: 'image', description: '그림' }],
    hostSurface: 'tablet',
  };
  expect(openings(full, everything)).toEqual(everything);
});

test('only the shared behavioural sections are translated, and both languages use the same terms', () => {
  const korean = sectionsOf(desktop);
  const english = sectionsOf({ ...desktop, locale: 'en' });
  const translated = english.filter((section) => !/[가-힣]/.test(section));
  expect(translated).toHaveLength(6);
  for (const [index, section] of english.entries()) {
    const counterpart = korean[index] ?? '';
    if (!translated.includes(section)) expect(section).toBe(counterpart);
    expect(section.split('\n')).toHaveLength(counterpart.split('\n').length);
    const terms = /todo_write|pending|in_progress|completed|`explore`|"\w+"|\d/g;
    expect(new Set(section.match(terms))).toEqual(new Set(counterpart.match(terms)));
  }
});

test.each([
  { recipe: 'subagent-explore', lines: 32 },
  { recipe: 'subagent-general', lines: 15 },
])('the prompt of $recipe is the same in every context', ({ recipe, lines }) => {
  const prompt = assembleSystemPrompt({ recipe, locale: 'en' });
  expect(prompt.split('\n')).toHaveLength(lines);
  expect(assembleSystemPrompt({ ...desktop, recipe, toolNames: [], projectMemory: 'x' })).toBe(prompt);
});

test('project rules are appended to the editor prompt unchanged, without blank ones', () => {
  const editor = assembleSystemPrompt({ recipe: 'vscode-main', locale: 'en', extraSections: [' \n'] });
  expect(editor.split('\n\n')).toHaveLength(11);
  const ruled = { recipe: 'vscode-main', locale: 'en', extraSections: ['  A', ' ', 'B\nC'] };
  expect(assembleSystemPrompt(ruled)).toBe(`${editor}\n\n  A\n\nB\nC`);
});

test.each(['vscode', 'constructor'])('throws for the unknown recipe "%s"', (recipe) => {
  expect(() => assembleSystemPrompt({ recipe, locale: 'ko' })).toThrow(
    `Unknown system-prompt recipe: ${recipe}`,
  );
});
