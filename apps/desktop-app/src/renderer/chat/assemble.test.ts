/*
 * Checks with stub modules that `assemblePage` makes modules available to each other at start, and
 * that reading one during the build throws.
 */
import { expect, test } from 'vitest';
import { assemblePage } from './assemble';
import type { Make, Page } from './page';

type Base = Parameters<typeof assemblePage>[0];
type Modules = Parameters<typeof assemblePage>[1];

test('a module may call the others once it starts, but not while it is built', () => {
  const calls: string[] = [];
  // Each stub's verbs hold just its name, so the recorded calls show which module was found on the
  // page.
  const module = (name: string, build?: (page: Page) => unknown): Make<never> =>
    ((page: Page) => {
      build?.(page);
      return { verbs: { name }, start: () => calls.push(`${name} sees ${JSON.stringify(page.composer)}`) };
    }) as never;

  // `turn` starts first and still sees `composer`, which is listed after it.
  assemblePage({} as Base, { turn: module('turn'), composer: module('composer') } as unknown as Modules);
  expect(calls).toEqual(['turn sees {"name":"composer"}', 'composer sees {"name":"composer"}']);

  // Even a module that was built before: the order must not decide whether a call works.
  const tooEarly = { composer: module('composer'), turn: module('turn', (page) => page.composer.send) };
  expect(() => assemblePage({} as Base, tooEarly as unknown as Modules)).toThrow(
    'page.composer is not built yet',
  );
});
