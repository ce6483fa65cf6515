import { attempt } from './attempt';
import type { Page, PageBase, PageModule } from './page';

type MakeModule = (page: Page) => PageModule<unknown>;

/**
 * Builds all modules, then starts them. Reading a module from the page throws until all are built, because an early
 * call would otherwise work or fail depending on the order of the modules.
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
    tell(hook) {
      for (const module of modules) attempt(() => module[hook]?.());
    },
    async saveDrafts() {
      await Promise.all(modules.map((module) => module.saveDrafts?.()));
    },
  };
}
