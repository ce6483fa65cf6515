import type { Needs, PageModule } from '../page';
import { folderBasename } from './folder-names';

/** Where the student stands: the folder that the agent works in, and what it belongs to. */
export interface Place extends Readonly<Standing> {
  /** What the student calls it. */
  readonly name: string | undefined;
  readonly isFreeRoot: boolean;
  /** Asks the main process where the agent works now; settles when the page knows. */
  follow(): Promise<void>;
}

interface Standing {
  /** None until the main process has told, and while nobody is signed in. */
  folder: string | undefined;
  /** The folder's project in the cloud, if it has one. */
  project: { id: string; name: string } | undefined;
  /** A mission's folder belongs to the pack. */
  kind: 'free' | 'mission';
  packId: string | null;
  /** The folder for all that belongs to no project. */
  freeRoot: string | undefined;
}

const NOWHERE: Standing = {
  folder: undefined,
  project: undefined,
  kind: 'free',
  packId: null,
  freeRoot: undefined,
};

export function createPlace(page: Needs<'navigation' | 'session'>): PageModule<Place> {
  const { zolt, t } = page;
  let standing = NOWHERE;
  let requests = 0;
  let newestAnswer = 0;

  async function follow(): Promise<void> {
    const request = ++requests;
    const [scope, active] = await Promise.all([
      zolt.conversationScopeInfo().catch(() => undefined), // the next move asks again
      zolt.getActiveSyncProject().catch(() => null),
    ]);
    if (request < newestAnswer || !page.session.signedIn || !scope?.scope) return;
    newestAnswer = request;
    const { scope: folder, kind, packId, freeRoot } = scope;
    // While the agent is being moved, the project is already the next one.
    const project = active?.folderPath === folder ? { id: active.projectId, name: active.name } : undefined;
    stand({ folder, project, kind, packId, freeRoot });
  }

  function stand(next: Standing): void {
    if (JSON.stringify(next) === JSON.stringify(standing)) return;
    const { folder } = standing;
    standing = next;
    page.tell('placeChanged');
    if (folder !== undefined && next.folder !== undefined && folder !== next.folder) {
      page.navigation.followAgent();
    }
  }

  const isFreeRoot = () => standing.folder !== undefined && standing.folder === standing.freeRoot;

  function nameOf({ folder, project }: Standing): string | undefined {
    if (isFreeRoot()) return t('project.freeMode');
    return project?.name.trim() || (folder && folderBasename(folder));
  }

  return {
    verbs: {
      get name() {
        return nameOf(standing);
      },
      get folder() {
        return standing.folder;
      },
      get project() {
        return standing.project;
      },
      get kind() {
        return standing.kind;
      },
      get packId() {
        return standing.packId;
      },
      get freeRoot() {
        return standing.freeRoot;
      },
      get isFreeRoot() {
        return isFreeRoot();
      },
      follow,
    },
    start() {
      zolt.onSyncStatusChanged(() => void follow());
    },
    signInChanged() {
      newestAnswer = ++requests; // whatever is on its way was asked for somebody else
      if (page.session.signedIn) void follow();
      else stand(NOWHERE);
    },
  };
}
