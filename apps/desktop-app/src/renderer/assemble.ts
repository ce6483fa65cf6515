import { attempt } from './attempt';
import type { Page, PageBase, PageModule } from './page';

type MakeModule = (page: Page) => PageModule<unknown>;

/**
 * Builds every module, then starts them. Until a module exists, reading it from the page throws, so that a
 * call too early fails at every start and not only sometimes.
 */
export function assemblePage(
  base: Omit<PageBase, 'tell' | 'saveDrafts'>,
  modules: Readonly<Record<string, MakeModule>>,
): Page {
  const built: PageModule<unknown>[] = [];
  const page = { ...base, ...speakTo(built) } as Page;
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

export function speakTo(modules: readonly PageModule<unknown>[]): Pick<Page, 'tell' | 'saveDrafts'> {
  return {
    tell(happening) {
      for (const module of modules) attempt(() => module[happening]?.());
    },
    async saveDrafts() {
      await Promise.all(modules.map((module) => module.saveDrafts?.()));
    },
  };
}
