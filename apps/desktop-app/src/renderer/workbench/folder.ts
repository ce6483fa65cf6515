import type { Page, PageModule } from '../page';

/** The folder that the agent works in; the pane starts anew with each. */
export interface Folder {
  /** Unknown until the main process has told. */
  readonly workspaceRoot: string | undefined;
}

export function createFolder(page: Page): PageModule<Folder> {
  let workspaceRoot: string | undefined;
  let requests = 0;

  async function followFolder(): Promise<void> {
    const request = ++requests;
    const info = await page.zolt.requestAppInfo().catch(() => undefined); // the next move asks again
    if (request !== requests || !info || !page.session.signedIn) return;
    const isFirst = workspaceRoot === undefined;
    const isSame = workspaceRoot === info.workspaceRoot;
    workspaceRoot = info.workspaceRoot;
    page.files.renderFilesRootLabel();
    if (isFirst)
      page.pane.renderPane(); // the stage can tell now which servers are of this folder
    else if (!isSame) startAnew();
  }

  function startAnew(): void {
    page.files.resetForFolder();
    page.stage.resetForFolder();
  }

  return {
    verbs: {
      get workspaceRoot() {
        return workspaceRoot;
      },
    },
    signInChanged() {
      if (page.session.signedIn) {
        void followFolder();
      } else {
        workspaceRoot = undefined;
        startAnew(); // whoever signs in next sees nothing of it
      }
    },
    projectChanged: followFolder,
    // A folder that belongs to no project is opened without a change of project, but with a conversation of its own.
    columnCleared: followFolder,
  };
}
