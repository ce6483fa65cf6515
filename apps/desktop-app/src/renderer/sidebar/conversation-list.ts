import type { CatalogueKey } from '@zolt/agent-runtime/i18n/catalog';
import type { ConversationRow } from '@zolt/agent-runtime/protocol/chat';
import type { Translate } from '../page';
import { createPart } from '../widgets/dom';
import { createIcon } from '../widgets/icons';
import { preventFocusOnClick } from './keep-focus';

export interface ConversationGroup {
  label: string;
  rows: ConversationRow[];
}

export interface ShownRow {
  title: string;
  isOpen: boolean;
  /** Whether the student has chosen the conversation and it is still loading. */
  isOpening: boolean;
  /** The conversation's folder, if the agent works in another one. */
  elsewhere?: string;
  isBeingDeleted: boolean;
  onOpen(): void;
  onDelete(): void;
}

const DAY_MS = 86_400_000;

/** Groups by age in days, the newest first. */
const GROUPS: readonly { below: number; key: CatalogueKey }[] = [
  { below: 1, key: 'convGroup.today' },
  { below: 2, key: 'convGroup.yesterday' },
  { below: 7, key: 'convGroup.last7Days' },
  { below: 30, key: 'convGroup.last30Days' },
  { below: Number.POSITIVE_INFINITY, key: 'convGroup.older' },
];

export function groupConversationsByTime(
  t: Translate,
  rows: readonly ConversationRow[],
): ConversationGroup[] {
  const groups = GROUPS.map(({ key }) => ({ label: t(key), rows: [] as ConversationRow[] }));
  for (const row of rows) {
    const age = (Date.now() - Date.parse(row.lastSeenAt)) / DAY_MS;
    const index = GROUPS.findIndex(({ below }) => age < below);
    groups.at(index)?.rows.push(row); // an invalid date counts as old
  }
  return groups.filter((group) => group.rows.length > 0);
}

/** Returns a mark for a conversation that is running or waits for the student. Waiting takes precedence. */
export function conversationMark(
  t: Translate,
  { awaiting, running }: ConversationRow,
): HTMLElement | undefined {
  const state = awaiting ? 'awaiting' : running ? 'running' : undefined;
  if (!state) return undefined;
  const dot = createPart('span', 'conversation-mark');
  dot.dataset.state = state;
  dot.role = 'img';
  dot.ariaLabel = t(`conv.${state}`);
  return dot;
}

export function createConversationRow(t: Translate, row: ConversationRow, shown: ShownRow): HTMLElement {
  const { title, isOpen, isOpening, elsewhere, isBeingDeleted } = shown;
  const main = createPart('button', 'list-row');
  main.type = 'button';
  main.title = title;
  main.classList.toggle('active', isOpen);
  if (isOpen) main.ariaCurrent = 'true';
  if (isOpening) main.ariaBusy = 'true';
  const mark = conversationMark(t, row);
  if (mark) main.append(mark);
  main.append(createPart('span', 'row-title', title));
  if (elsewhere !== undefined) {
    const tag = createPart('span', 'elsewhere-tag', t('conv.scope.elsewhere'));
    tag.title = elsewhere;
    main.append(tag);
  }
  main.addEventListener('click', shown.onOpen);

  const remove = createPart('button', 'icon-button row-end');
  remove.type = 'button';
  remove.title = t('conv.delete');
  remove.ariaLabel = `${t('conv.delete')} — ${title}`;
  remove.disabled = isBeingDeleted;
  remove.append(createIcon('delete'));
  remove.addEventListener('click', shown.onDelete);
  preventFocusOnClick(remove);

  const item = createPart('li', 'conversation-row');
  item.dataset.conversationId = row.clientId;
  item.append(main, remove);
  return item;
}
