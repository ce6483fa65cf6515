import type { Make, Page, Verbs } from './page';

type Modules = { [K in keyof Verbs]: Make<K> };

/**
 * Builds every module, then starts them in the order given. Until a module exists, reading it from the page
 * throws, so that a call too early fails at every start and not only sometimes.
 */
export function assemblePage(base: Omit<Page, keyof Verbs>, modules: Modules): Page {
  const page = { ...base } as Page;
  const names = Object.keys(modules) as (keyof Verbs)[];
  for (const name of names) {
    Object.defineProperty(page, name, {
      configurable: true,
      get() {
        throw new Error(`page.${name} is not built yet`);
      },
    });
  }
  const built = names.map((name) => {
    const { verbs, start } = modules[name](page);
    return { name, verbs, start };
  });
  for (const { name, verbs } of built) Object.defineProperty(page, name, { value: verbs });
  for (const { start } of built) start?.();
  return page;
}
