import { createApprovals } from './cards/approval-card';
import { createComposer } from './composer/composer';
import { createActivity } from './conversation/activity';
import { createColumn } from './conversation/column';
import { createHistory } from './conversation/history';
import { createSession } from './conversation/session';
import { createTurnStream } from './conversation/turn-stream';
import { createToolRows } from './conversation/work/tool-rows';
import { createHeader } from './header/header';
import { createUserMenu } from './header/user-menu';

/**
 * The page's modules. They start in this order, so it is also the order in which they hear the same event:
 * the session, which knows who is signed in, comes first.
 */
export const MODULES = {
  session: createSession,
  column: createColumn,
  activity: createActivity,
  turn: createTurnStream,
  tools: createToolRows,
  history: createHistory,
  approvals: createApprovals,
  header: createHeader,
  userMenu: createUserMenu,
  composer: createComposer,
};
