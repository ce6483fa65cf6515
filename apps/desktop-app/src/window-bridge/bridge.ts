import {
  type AnswerOf,
  type ArgsOf,
  type EventKey,
  IPC_CHANNELS,
  type MessageKey,
  type PayloadOf,
  type RequestKey,
} from '@zolt/agent-runtime/protocol';
import type { BridgeRuntime } from '@zolt/desktop-shell/shell';

/** The page's only way out: one member for each message that it may send or hear. */
export type Bridge = ReturnType<typeof createBridge>;

export function createBridge(runtime: Pick<BridgeRuntime, 'invoke' | 'send' | 'on'>) {
  const request =
    <Key extends RequestKey>(key: Key) =>
    (...args: ArgsOf<Key>) =>
      runtime.invoke(IPC_CHANNELS[key], ...args) as Promise<AnswerOf<Key>>;
  const message =
    <Key extends MessageKey>(key: Key) =>
    (...args: ArgsOf<Key>) =>
      runtime.send(IPC_CHANNELS[key], ...args);
  const event =
    <Key extends EventKey>(key: Key) =>
    (handler: (payload: PayloadOf<Key>) => void) =>
      runtime.on(IPC_CHANNELS[key], (payload) => handler(payload as PayloadOf<Key>));

  return {
    requestAppInfo: request('APP_INFO'),
    sendMessage: request('SEND_MESSAGE'),
    cancelTurn: request('CANCEL_TURN'),
    sendApprovalDecision: request('APPROVAL_DECISION'),
    sendAskChoiceDecision: request('ASK_CHOICE_DECISION'),
    onAskChoiceRequest: event('ASK_CHOICE_REQUEST'),
    onAskChoiceClosed: event('ASK_CHOICE_CLOSED'),
    sendFillBlanksDecision: request('FILL_BLANKS_DECISION'),
    onFillBlanksRequest: event('FILL_BLANKS_REQUEST'),
    onFillBlanksClosed: event('FILL_BLANKS_CLOSED'),
    sendPlanDecision: request('PLAN_DECISION'),
    updatePlanDraft: request('UPDATE_PLAN_DRAFT'),
    onWebPrompt: event('WEB_PROMPT'),
    onPlanReady: event('PLAN_READY'),
    onPlanStatusChanged: event('PLAN_STATUS_CHANGED'),
    getAuthState: request('GET_AUTH_STATE'),
    getProfile: request('GET_PROFILE'),
    startSignIn: request('START_SIGN_IN'),
    signOut: request('SIGN_OUT'),
    importLocalFolder: request('IMPORT_FOLDER'),
    onAuthStateChanged: event('AUTH_STATE_CHANGED'),
    onStreamEvent: event('STREAM_EVENT'),
    onApprovalRequest: event('APPROVAL_REQUEST'),
    onApprovalClosed: event('APPROVAL_CLOSED'),
    onAutoApproved: event('AUTO_APPROVED'),
    onQueueEvent: event('QUEUE_EVENT'),
    withdrawQueuedTurn: request('QUEUE_WITHDRAW'),
    getPermissions: request('PERMISSIONS_GET'),
    setPermissions: request('PERMISSIONS_SET'),
    getHydratedHistory: request('GET_HYDRATED_HISTORY'),
    listConversations: request('LIST_CONVERSATIONS'),
    conversationScopeInfo: request('CONVERSATION_SCOPE_INFO'),
    switchConversation: (clientId: string) => request('SWITCH_CONVERSATION')({ clientId }),
    newConversation: request('NEW_CONVERSATION'),
    deleteConversation: (clientId: string) => request('DELETE_CONVERSATION')({ clientId }),
    listLocalSyncProjects: request('SYNC_LIST_LOCAL'),
    listRemoteSyncProjects: request('SYNC_LIST_REMOTE'),
    createSyncProject: request('SYNC_NEW_PROJECT'),
    openSyncProject: request('SYNC_OPEN_PROJECT'),
    pushSync: request('SYNC_PUSH'),
    pullSync: request('SYNC_PULL'),
    getActiveSyncProject: request('SYNC_GET_ACTIVE'),
    setActiveSyncProject: request('SYNC_SET_ACTIVE'),
    publishSync: request('SYNC_PUBLISH'),
    onSyncStatusChanged: event('SYNC_STATUS_CHANGED'),
    onSyncVersionCreated: event('SYNC_VERSION_CREATED'),
    restoreSyncVersion: request('SYNC_RESTORE_VERSION'),
    setTheme: message('SET_THEME'),
    setLocale: message('SET_LOCALE'),
    getOfficeStatus: request('GET_OFFICE_STATUS'),
    getMcpStatus: request('GET_MCP_STATUS'),
    learningStartMission: request('LEARNING_START_MISSION'),
    learningHint: request('LEARNING_HINT'),
    learningRunValidators: request('LEARNING_RUN_VALIDATORS'),
    learningCompleteMission: request('LEARNING_COMPLETE_MISSION'),
    learningGetState: request('LEARNING_GET_STATE'),
    learningContentBundle: request('LEARNING_CONTENT_BUNDLE'),
    learningSetScaffold: request('LEARNING_SET_SCAFFOLD'),
    learningFindPackFolder: request('LEARNING_FIND_PACK_FOLDER'),
    learningClaimPackFolder: request('LEARNING_CLAIM_PACK_FOLDER'),
    learningWorldCovers: request('LEARNING_WORLD_COVERS'),
    learningProvisionTemplate: request('LEARNING_PROVISION_TEMPLATE'),
    learningSaveAnswer: request('LEARNING_SAVE_ANSWER'),
    learningArchive: request('LEARNING_ARCHIVE'),
    learningGetActive: request('LEARNING_GET_ACTIVE'),
    learningAbandonMission: request('LEARNING_ABANDON_MISSION'),
    getUsage: request('GET_USAGE'),
    getOpenAtLogin: request('GET_OPEN_AT_LOGIN'),
    setOpenAtLogin: request('SET_OPEN_AT_LOGIN'),
    skillLibGet: request('SKILL_LIB_GET'),
    skillLibInstall: (name: string, workspaceKey: string) =>
      request('SKILL_LIB_INSTALL')({ name, workspaceKey }),
    skillLibUpdate: (name: string, workspaceKey: string) =>
      request('SKILL_LIB_UPDATE')({ name, workspaceKey }),
    skillLibRemove: (name: string, workspaceKey: string) =>
      request('SKILL_LIB_REMOVE')({ name, workspaceKey }),
    skillLibImportFolder: (workspaceKey: string) => request('SKILL_LIB_IMPORT_FOLDER')({ workspaceKey }),
    popupAppMenu: request('POPUP_APP_MENU'),
    onMenuAction: event('MENU_ACTION'),
    onUpdateStatus: event('UPDATE_STATUS'),
    applyUpdate: request('APPLY_UPDATE'),
    listBackgroundShells: request('LIST_BACKGROUND_SHELLS'),
    killBackgroundShell: request('KILL_BACKGROUND_SHELL'),
    openExternalUrl: request('OPEN_EXTERNAL'),
    revealInFolder: request('REVEAL_IN_FOLDER'),
    listWorkspaceDir: (path?: string | null) => request('WORKSPACE_LIST_DIR')(path ?? ''),
    readWorkspaceFile: request('WORKSPACE_READ_FILE'),
    importWorkspaceFiles: request('WORKSPACE_IMPORT_FILES'),
    ensureStaticPreview: request('PREVIEW_STATIC_ENSURE'),
    stopStaticPreview: request('PREVIEW_STATIC_STOP'),
    ensureDevPreview: request('PREVIEW_DEV_ENSURE'),
    stopDevPreview: request('PREVIEW_DEV_STOP'),
    notesGet: request('NOTES_GET'),
    notesSave: request('NOTES_SAVE'),
    submitFeedback: request('FEEDBACK_SUBMIT'),
    previewViewShow: message('PREVIEW_VIEW_SHOW'),
    previewViewHide: message('PREVIEW_VIEW_HIDE'),
    previewViewBounds: message('PREVIEW_VIEW_BOUNDS'),
    previewViewReload: message('PREVIEW_VIEW_RELOAD'),
    onPreviewViewStatus: event('PREVIEW_VIEW_STATUS'),
    previewPickToggle: message('PREVIEW_PICK_TOGGLE'),
    onPreviewElementPicked: event('PREVIEW_ELEMENT_PICKED'),
    previewGoBack: message('PREVIEW_NAV_BACK'),
    previewGoForward: message('PREVIEW_NAV_FORWARD'),
    onPreviewNavState: event('PREVIEW_NAV_STATE'),
    onPreviewOpen: event('PREVIEW_OPEN'),
    onWorkspaceFilesChanged: event('WORKSPACE_FILES_CHANGED'),
    onBackgroundShellsChanged: event('BACKGROUND_SHELLS_CHANGED'),
  };
}
