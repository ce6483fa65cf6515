import type { Needs, PageModule } from '../page';
import { folderBasename } from './folder-names';

/** The folder that the agent works in, and the project or pack that it belongs to. */
export interface Place extends Readonly<PlaceState> {
  /** The name that the student sees. */
  readonly name: string | undefined;
  readonly isFreeRoot: boolean;
  /** Asks the main process which folder the agent works in, and updates this module. */
  follow(): Promise<void>;
}

interface PlaceState {
  /** Undefined until the main process has answered, and while no student is signed in. */
  folder: string | undefined;
  /** The folder's project in the cloud, if it has one. */
  project: { id: string; name: string } | undefined;
  /** The folder of a mission belongs to the pack `packId`. */
  kind: 'free' | 'mission';
  packId: string | null;
  /** The folder for work that belongs to no project. */
  freeRoot: string | undefined;
}

const NOWHERE: PlaceState = {
  folder: undefined,
  project: undefined,
  kind: 'free',
  packId: null,
  freeRoot: undefined,
};

export function createPlace(page: Needs<'navigation' | 'session'>): PageModule<Place> {
  const { zolt, t } = page;
  let state = NOWHERE;
  let requests = 0;
  let newestAnswer = 0;

  async function follow(): Promise<void> {
    const request = ++requests;
    const [scope, active] = await Promise.all([
      zolt.conversationScopeInfo().catch(() => undefined), // the next move to another folder asks again
      zolt.getActiveSyncProject().catch(() => null),
    ]);
    if (request < newestAnswer || !page.session.signedIn || !scope?.scope) return;
    newestAnswer = request;
    const { scope: folder, kind, packId, freeRoot } = scope;
    // While the agent moves to another folder, the active project may not match the folder yet.
    const project = active?.folderPath === folder ? { id: active.projectId, name: active.name } : undefined;
    setState({ folder, project, kind, packId, freeRoot });
  }

  function setState(next: PlaceState): void {
    if (JSON.stringify(next) === JSON.stringify(state)) return;
    const { folder } = state;
    state = next;
    page.tell('placeChanged');
    if (folder !== undefined && next.folder !== undefined && folder !== next.folder) {
      page.navigation.followAgent();
    }
  }

  const isFreeRoot = () => state.folder !== undefined && state.folder === state.freeRoot;

  function nameOf({ folder, project }: PlaceState): string | undefined {
    if (isFreeRoot()) return t('project.freeMode');
    return project?.name.trim() || (folder && folderBasename(folder));
  }

  return {
    verbs: {
      get name() {
        return nameOf(state);
      },
      get folder() {
        return state.folder;
      },
      get project() {
        return state.project;
      },
      get kind() {
        return state.kind;
      },
      get packId() {
        return state.packId;
      },
      get freeRoot() {
        return state.freeRoot;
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
      newestAnswer = ++requests; // ignores pending answers, which were requested before the sign-in changed
      if (page.session.signedIn) void follow();
      else setState(NOWHERE);
    },
  };
}
