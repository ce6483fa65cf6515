import { mergeTexts } from '@zolt/agent-protocol/merge-texts';
import type { CatalogueKey } from '@zolt/agent-runtime/i18n/catalog';
import type { Needs, PageModule } from '../../page';
import { createButton, setHidden } from '../../widgets/dom';
import { createNoteDrafts } from './note-drafts';

/** The drawer with the note of the open project, which the platform keeps. */
export interface Notes {
  /** Loads the open project's note unless it is there already. */
  ensureNotesLoaded(force?: boolean): Promise<void>;
  /** Saves, then loads again; a text that cannot be saved stays. */
  reloadNotes(): Promise<void>;
}

interface Note {
  projectId: string;
  /** What the platform is known to have. */
  saved: string;
  /** What it has or is about to get. It may have come through although no answer came. */
  sent: string;
  hasFailed: boolean;
}

const SAVE_DELAY_MS = 600;

export function createNotes(page: Needs<'pane' | 'place' | 'session'>): PageModule<Notes> {
  const { zolt, t, el } = page;
  const area = el.notesTextarea;
  const drafts = createNoteDrafts();
  /** Each project's newest save: a note that is read before it has ended may still be the old one. */
  const saves = new Map<string | null, Promise<unknown>>();
  /** The note that can be written on. */
  let note: Note | undefined;
  /** The project whose note was asked for last; null stands for none, undefined for nothing at all. */
  let askedProjectId: string | null | undefined;
  let loadToken = 0;
  let wasSignedIn = false;
  let saveTimer: ReturnType<typeof setTimeout> | undefined;

  async function ensureNotesLoaded(force = false): Promise<void> {
    const projectId = page.place.project?.id ?? null;
    if (!force && projectId === askedProjectId) return;
    closeNote();
    const token = loadToken;
    askedProjectId = projectId;
    showStatus('notes.loading');
    await saves.get(projectId);
    const answer = await zolt.notesGet(projectId).catch(() => undefined); // said below
    if (token !== loadToken) return;
    showStatus(undefined);
    if (!answer) askedProjectId = undefined; // the project may be open before the sign-in is complete: ask again
    if (projectId === null || !answer?.available) {
      showEmpty(answer ? whyThereIsNone() : 'notes.errorLoad');
      return;
    }
    const { content } = answer;
    note = { projectId, saved: content, sent: content, hasFailed: false };
    area.value = drafts.apply(projectId, content);
    area.readOnly = false;
    if (area.value === content) drafts.settle(projectId, content);
    else takeText();
  }

  /** Nothing can be written until the next note is there: it would be lost under that note. */
  function closeNote(): void {
    loadToken++;
    note = undefined;
    askedProjectId = undefined;
    area.readOnly = true;
    area.value = '';
    setHidden(area, false);
    setHidden(el.notesEmpty, true);
  }

  function whyThereIsNone(): CatalogueKey {
    const { folder, isFreeRoot } = page.place;
    return folder === undefined || isFreeRoot ? 'notes.empty' : 'project.needCloudProject';
  }

  function showEmpty(key: CatalogueKey): void {
    el.notesEmpty.textContent = t(key);
    setHidden(el.notesEmpty, false);
    setHidden(area, true);
  }

  function showStatus(key: CatalogueKey | undefined): void {
    const text = key ? t(key) : '';
    el.notesStatus.replaceChildren(key === 'notes.saveFailed' ? createButton('', text, saveAgain) : text);
  }

  function saveAgain(): void {
    area.focus(); // the button is gone while it tries
    void flushNotesSave();
  }

  /** The draft is there at once: nobody can tell when the page will end. */
  function takeText(): void {
    if (!note) return;
    drafts.keep(note.projectId, { text: area.value, base: note.saved, sent: note.sent });
    showStatus('notes.saving');
    clearTimeout(saveTimer);
    saveTimer = setTimeout(flushNotesSave, SAVE_DELAY_MS);
  }

  async function flushNotesSave(): Promise<void> {
    clearTimeout(saveTimer);
    const saving = note;
    if (!saving) return;
    const text = area.value;
    if (text === saving.sent && !saving.hasFailed) {
      if (text !== saving.saved) return;
      drafts.settle(saving.projectId, text);
      showStatus('notes.saved');
      return;
    }
    saving.sent = text;
    saving.hasFailed = false;
    showStatus('notes.saving');
    const save = zolt.notesSave(saving.projectId, text, saving.saved).catch(() => undefined); // said below
    saves.set(saving.projectId, save);
    const answer = await save;
    if (answer?.available) {
      saving.saved = answer.merged ?? text;
      if (saving.sent === text) saving.sent = saving.saved;
      drafts.settle(saving.projectId, text);
      if (answer.merged !== undefined && saving === note) takeInMerged(text, answer.merged);
    } else if (saving.sent === text) {
      saving.hasFailed = true; // the next key or blur tries again
    }
    if (saving !== note || area.value !== (answer?.merged ?? text)) return;
    if (answer) showStatus(answer.available ? 'notes.saved' : undefined);
    else showStatus('notes.saveFailed');
  }

  /** Shows what was also written elsewhere, and leaves the caret where the student writes. */
  function takeInMerged(sent: string, merged: string): void {
    const { value: typed, selectionStart } = area;
    const text = mergeTexts(sent, merged, typed);
    const isAbove = !text.startsWith(typed.slice(0, selectionStart));
    const caret = selectionStart + (isAbove ? text.length - typed.length : 0);
    area.value = text;
    area.setSelectionRange(caret, caret);
    takeText(); // is saved already unless the student has written on
  }

  return {
    verbs: {
      ensureNotesLoaded,
      async reloadNotes() {
        await flushNotesSave();
        if (!note || area.value === note.saved) await ensureNotesLoaded(true);
      },
    },
    start() {
      area.readOnly = true;
      area.addEventListener('input', takeText);
      area.addEventListener('blur', () => void flushNotesSave());
      addEventListener('pagehide', () => void flushNotesSave());
    },
    placeChanged() {
      if ((page.place.project?.id ?? null) === askedProjectId) {
        if (askedProjectId === null) showEmpty(whyThereIsNone()); // from one place without a note to another
        return;
      }
      void flushNotesSave(); // takes the text before the next line empties the box
      closeNote();
      page.pane.renderPane();
    },
    signInChanged() {
      const hasLeft = wasSignedIn && !page.session.signedIn;
      wasSignedIn = page.session.signedIn;
      if (!hasLeft) return;
      closeNote();
      showStatus(undefined);
    },
  };
}
