import { failureText } from '../failure-text';
import type { Needs } from '../page';
import { getLocale } from '../page-i18n';
import type { CapabilityViewOptions, PackFolderMove } from './view/options';

/** The modules that do something for the course. */
export type CourseNeeds = Needs<
  | 'column'
  | 'conversation'
  | 'navigation'
  | 'newProject'
  | 'pane'
  | 'place'
  | 'projectMoves'
  | 'screen'
  | 'sidebar'
  | 'stage'
>;

/** What the chat page does for the course. */
export function createCourseLinks(page: CourseNeeds): CapabilityViewOptions {
  const { zolt, t, el } = page;
  const findRow = (id: string) => page.sidebar.cachedConversations.find(({ clientId }) => clientId === id);

  /** Why the last way to a pack's folder has failed. */
  let failure: string | undefined;

  async function follow(move: Promise<boolean>): Promise<boolean> {
    const hasArrived = await move;
    failure = hasArrived ? undefined : page.navigation.failure;
    return hasArrived;
  }

  /**
   * A pack's project in the cloud has its name, with a number if that was taken. A project of the student's own may be
   * called so, too: which one it is shows only once it is here.
   */
  async function fetchPackFolder(packId: string, lostFolder?: string): Promise<PackFolderMove> {
    const isNamedSo = ({ slug }: { slug: string }) =>
      lostFolder ? slug === lostFolder : [slug, slug.replace(/-\d+$/, '')].includes(packId);
    const projects = (await zolt.listRemoteSyncProjects()).filter(isNamedSo);
    for (const project of projects.sort((a, b) => a.slug.localeCompare(b.slug, 'en', { numeric: true }))) {
      if (!(await follow(page.projectMoves.switchRemoteProject(project)))) return 'failed';
      const { status } = await zolt.learningFindPackFolder(packId);
      if (status === 'here') return lostFolder ? 'restored' : 'moved';
    }
    return lostFolder ? 'lost' : 'none';
  }

  async function findAndEnter(packId: string): Promise<PackFolderMove> {
    const found = await zolt.learningFindPackFolder(packId);
    if (found.status === 'elsewhere') {
      return (await follow(page.projectMoves.switchActiveProject(found.project))) ? 'moved' : 'failed';
    }
    if (found.status === 'none') return fetchPackFolder(packId, found.lostFolder);
    return found.status === 'unknown' ? 'failed' : 'here';
  }

  return {
    bridge: zolt,
    locale: getLocale,
    async openConversation(id) {
      if (!findRow(id)) await page.sidebar.loadConversationList();
      const row = findRow(id);
      if (row) await page.sidebar.openConversationWhereItLives(row);
      else page.column.appendErrorMessage(t('conv.scope.openElsewhereFailed'));
    },
    startFreshProject: (...project) => follow(page.newProject.openFreshProject(...project)),
    async enterPackFolder(packId) {
      failure = undefined;
      try {
        const move = await findAndEnter(packId);
        // A mission goes on from what the student did last, on whichever computer.
        if (move === 'moved' || move === 'here') await zolt.takeNewerSyncWork().catch(() => undefined);
        return move;
      } catch (error) {
        failure = failureText(t, error);
        return 'failed';
      }
    },
    offerSignIn: () => page.column.appendErrorMessage(t('error.signInAgain')),
    whyNotMoved: () => failure,
    onScopeChanged: () => void page.sidebar.loadConversationList(),
    onAnswerSaving: page.stage.ignoreNextChange,
    openInPreview: (path) => void page.stage.openHtmlInPreview(path),
    showLesson: (path, userInitiated) => void page.stage.showLessonPage(path, userInitiated),
    showWork: () => page.stage.showWorkStage(false),
    currentPaneTab: () => page.pane.activeTab,
    showGame: page.stage.enterWork,
    folderPackId: () => page.place.packId ?? undefined,
    currentConversationId: () => page.conversation.activeClientId,
    onScreenChanged(screen) {
      page.screen.show(screen === 'lobby' ? el.lobbyScreen : el.chatScreen);
      // Where only one has room, the conversation and the mission above it come first.
      if (screen === 'chat') page.pane.uncoverChat();
    },
    async onEnterFreeMode() {
      if (page.place.kind === 'mission') await page.projectMoves.switchToFreeMode();
      else void page.sidebar.loadConversationList();
    },
  };
}
