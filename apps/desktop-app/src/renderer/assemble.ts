import { attempt } from './attempt';
import type { Hooks, Page, PageBase, PageModule } from './page';

type MakeModule = (page: Page) => PageModule<unknown>;

/**
 * Builds every module, then starts them. Until a module exists, reading it from the page throws, so that a
 * call too early fails at every start and not only sometimes.
 */
export function assemblePage(
  base: Omit<PageBase, 'tell'>,
  modules: Readonly<Record<string, MakeModule>>,
): Page {
  const built: PageModule<unknown>[] = [];
  const page = { ...base, tell: (happening) => tellAll(built, happening) } as Page;
  for (const name of Object.keys(modules)) {
    Object.defineProperty(page, name, {
      configurable: true,
      get() {
        throw new Error(`page.${name} is not built yet`);
      },
    });
  }
  for (const make of Object.values(modules)) built.push(make(page));
  for (const [index, name] of Object.keys(modules).entries()) {
    Object.defineProperty(page, name, { value: built[index]?.verbs });
  }
  page.tell('start');
  return page;
}

export function tellAll(modules: readonly PageModule<unknown>[], happening: keyof Hooks): void {
  for (const module of modules) attempt(() => module[happening]?.());
}
