import { failureText } from '../failure-text';
import type { Needs } from '../page';
import { getLocale } from '../page-i18n';
import type { CapabilityViewOptions, PackFolderMove } from './view/options';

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

/** Connects the course to the other modules of the page. */
export function createCourseLinks(page: CourseNeeds): CapabilityViewOptions {
  const { zolt, t, el } = page;
  const findRow = (id: string) => page.sidebar.cachedConversations.find(({ clientId }) => clientId === id);

  /** Why the last move to a pack's project failed. Undefined if the move succeeded or the reason is unknown. */
  let failure: string | undefined;

  async function trackFailure(move: Promise<boolean>): Promise<boolean> {
    const hasMoved = await move;
    failure = hasMoved ? undefined : page.navigation.failure;
    return hasMoved;
  }

  /**
   * Opens the pack's project from the cloud. Its slug is the pack's id, with a number if that was taken. The student's
   * own projects may have such slugs too, so this opens one match after another until `learningFindPackFolder`
   * recognises the pack's folder.
   */
  async function fetchPackFolder(packId: string, lostFolder?: string): Promise<PackFolderMove> {
    const hasExpectedSlug = ({ slug }: { slug: string }) =>
      lostFolder ? slug === lostFolder : [slug, slug.replace(/-\d+$/, '')].includes(packId);
    const projects = (await zolt.listRemoteSyncProjects()).filter(hasExpectedSlug);
    for (const project of projects.sort((a, b) => a.slug.localeCompare(b.slug, 'en', { numeric: true }))) {
      if (!(await trackFailure(page.projectMoves.switchRemoteProject(project)))) return 'failed';
      const { status } = await zolt.learningFindPackFolder(packId);
      if (status === 'here') return lostFolder ? 'restored' : 'moved';
    }
    return lostFolder ? 'lost' : 'none';
  }

  async function findAndEnter(packId: string): Promise<PackFolderMove> {
    const found = await zolt.learningFindPackFolder(packId);
    if (found.status === 'elsewhere') {
      return (await trackFailure(page.projectMoves.switchActiveProject(found.project))) ? 'moved' : 'failed';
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
    startFreshProject: (...project) => trackFailure(page.newProject.openFreshProject(...project)),
    async enterPackFolder(packId) {
      failure = undefined;
      try {
        const move = await findAndEnter(packId);
        // The student may have worked on another computer meanwhile. Fetch that work before the mission continues.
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
      // In a narrow window, an open pane would hide the chat and the mission above it.
      if (screen === 'chat') page.pane.uncoverChat();
    },
    async onEnterFreeMode() {
      if (page.place.kind === 'mission') await page.projectMoves.switchToFreeMode();
      else void page.sidebar.loadConversationList();
    },
  };
}
