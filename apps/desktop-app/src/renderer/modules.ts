import { createAnnouncer } from './announcer';
import { createApprovals } from './cards/approval-card';
import { createPlans } from './cards/plans';
import { createQuestions } from './cards/questions';
import { createAttachments } from './composer/attachments/attachments';
import { createComposer } from './composer/composer';
import { createComposerState } from './composer/composer-state';
import { createMessageQueue } from './composer/message-queue';
import { createSlashMenu } from './composer/slash-menu';
import { createActivity } from './conversation/activity';
import { createColumn } from './conversation/column';
import { createHistory } from './conversation/history';
import { createNavigation } from './conversation/navigation';
import { createOpenConversation } from './conversation/open-conversation';
import { createTodoPanel } from './conversation/todo-panel';
import { createTurnStream } from './conversation/turn-stream';
import { createView } from './conversation/view';
import { createToolRows } from './conversation/work/tool-rows';
import { createEscapeKey } from './escape-key';
import { createHeader } from './header/header';
import { createMoreMenu } from './header/more-menu';
import { createTitleBar } from './header/title-bar';
import { createLearning } from './learning/hook-up';
import { createNewProject } from './projects/new-project';
import { createPlace } from './projects/place';
import { createProject } from './projects/project';
import { createProjectMoves } from './projects/project-moves';
import { createProjectPicker } from './projects/project-picker';
import { createPublish } from './projects/publish';
import { createVersionRestore } from './projects/version-restore';
import { createScreen } from './screen';
import { createSession } from './session';
import { createFeedback } from './settings/feedback';
import { createSettings } from './settings/settings';
import { createUsage } from './settings/usage';
import { createSidebar } from './sidebar/sidebar';
import { createSidebarLayout } from './sidebar/sidebar-layout';
import { createTabs } from './sidebar/tabs';
import { createUserMenu } from './sidebar/user-menu';
import { createSkillLibrary } from './skills/skill-library';
import { createTheme } from './theme/theme';
import { createServers } from './workbench/background-servers';
import { createPicker } from './workbench/element-picker';
import { createFileDrop } from './workbench/files/file-drop';
import { createFileViewer } from './workbench/files/file-viewer';
import { createFiles } from './workbench/files/files';
import { createNotes } from './workbench/notes/notes';
import { createPane } from './workbench/pane';
import { createPaneMenu } from './workbench/pane-menu';
import { createStage } from './workbench/stage/stage';
import { createStageView } from './workbench/stage/stage-view';

/**
 * The page's modules. They start and receive events in this order. `session` comes first, because it knows who is
 * signed in.
 */
export const MODULES = {
  session: createSession,
  screen: createScreen,
  announcer: createAnnouncer,
  place: createPlace,
  conversation: createOpenConversation,
  view: createView,
  navigation: createNavigation,
  column: createColumn,
  activity: createActivity,
  turn: createTurnStream,
  tools: createToolRows,
  todos: createTodoPanel,
  history: createHistory,
  approvals: createApprovals,
  plans: createPlans,
  questions: createQuestions,
  header: createHeader,
  moreMenu: createMoreMenu,
  titleBar: createTitleBar,
  sidebar: createSidebar,
  sidebarLayout: createSidebarLayout,
  tabs: createTabs,
  userMenu: createUserMenu,
  composer: createComposer,
  queue: createMessageQueue,
  composerState: createComposerState,
  attachments: createAttachments,
  slashMenu: createSlashMenu,
  project: createProject,
  projectMoves: createProjectMoves,
  projectPicker: createProjectPicker,
  newProject: createNewProject,
  publish: createPublish,
  versionRestore: createVersionRestore,
  theme: createTheme,
  settings: createSettings,
  skills: createSkillLibrary,
  usage: createUsage,
  feedback: createFeedback,
  notes: createNotes,
  files: createFiles,
  fileViewer: createFileViewer,
  fileDrop: createFileDrop,
  pane: createPane,
  paneMenu: createPaneMenu,
  servers: createServers,
  stage: createStage,
  stageView: createStageView,
  picker: createPicker,
  learning: createLearning,
  escapeKey: createEscapeKey,
};
