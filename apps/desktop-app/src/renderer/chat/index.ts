/*
 * Starts the chat: it assembles the modules into one page, connects the bridge's events to them,
 * and then lets the session show its first screen.
 */
import type { Bridge } from '../../window-bridge/bridge';
import { t } from '../page-i18n';
import { createApprovals } from './approval-card';
import { assemblePage } from './assemble';
import { createComposer } from './composer';
import { collectElements } from './elements';
import { createHeader } from './header';
import { createHistory } from './history';
import type { Page } from './page';
import { createSession } from './session';
import { createToolRows } from './tool-rows';
import { createTurnStream } from './turn-stream';
import { createUserMenu } from './user-menu';

/**
 * The order of this list is the order in which modules are built and started.
 */
export function startChat(zolt: Bridge): void {
  const page = assemblePage(
    { zolt, t, el: collectElements(document) },
    {
      composer: createComposer,
      turn: createTurnStream,
      tools: createToolRows,
      history: createHistory,
      session: createSession,
      header: createHeader,
      userMenu: createUserMenu,
      approvals: createApprovals,
    },
  );
  // Comes after assembly, because reading a module from the page throws until it is built, and
  // before `main`, so that events arriving during the first load have a listener.
  followEvents(page);
  void page.session.main();
}

/** The order counts where several modules hear the same event: the sign-in state comes first. */
function followEvents({ zolt, session, header, approvals }: Page): void {
  // Handlers handed over like this one are called without their object, so they must not depend on
  // `this`.
  zolt.onAuthStateChanged(session.handleAuthStateChange);
  zolt.onStreamEvent(session.receiveStreamEvent);
  zolt.onApprovalRequest((request) => session.dispatchUiEvent(() => approvals.renderApprovalCard(request)));
  zolt.onApprovalClosed((closed) => session.dispatchUiEvent(() => approvals.closeApprovalCard(closed)));
  zolt.onQueueEvent(session.handleQueueEvent);
  zolt.onAutoApproved((notice) => session.dispatchUiEvent(() => approvals.renderAutoApprovedNotice(notice)));
  zolt.onWebPrompt(session.handleWebPrompt);
  zolt.onUpdateStatus(header.showUpdateStatus);
}
