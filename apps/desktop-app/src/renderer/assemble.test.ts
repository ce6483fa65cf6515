import { afterEach, expect, test, vi } from 'vitest';
import { assemblePage } from './assemble';
import type { Page, PageModule } from './page';

afterEach(() => {
  vi.unstubAllGlobals();
});

const BASE = {} as Parameters<typeof assemblePage>[0];

test('a module may call the others once it starts, but not while it is built', () => {
  const calls: string[] = [];
  const module = (name: string) => (page: Page) => ({
    verbs: { name },
    start: () => calls.push(`${name} sees ${JSON.stringify(page.composer)}`),
  });

  assemblePage(BASE, { turn: module('turn'), composer: module('composer') });
  expect(calls).toEqual(['turn sees {"name":"composer"}', 'composer sees {"name":"composer"}']);

  // Throws although `composer` is built already: whether a call works must not depend on the order of the modules.
  const tooEarly = (page: Page) => ({ verbs: page.composer.send });
  expect(() => assemblePage(BASE, { composer: module('composer'), turn: tooEarly })).toThrow(
    'page.composer is not built yet',
  );
});

test('an error in a hook is reported and does not keep other modules from being called', () => {
  const reported = vi.fn();
  vi.stubGlobal('reportError', reported);
  const failure = new Error('stumbled');
  const stumble = () => {
    throw failure;
  };
  const heard: string[] = [];
  const stumbling: PageModule<object> = { verbs: {}, start: stumble, columnCleared: stumble };
  const steady: PageModule<object> = { verbs: {}, columnCleared: () => heard.push('cleared') };
  assemblePage(BASE, { turn: () => stumbling, column: () => steady }).tell('columnCleared');
  expect(heard).toEqual(['cleared']);
  expect(reported.mock.calls).toEqual([[failure], [failure]]);
});
