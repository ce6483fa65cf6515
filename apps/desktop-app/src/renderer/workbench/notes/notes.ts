import { mergeTexts } from '@zolt/agent-protocol/merge-texts';
import type { CatalogueKey } from '@zolt/agent-runtime/i18n/catalog';
import type { Needs, PageModule } from '../../page';
import { createButton, setHidden } from '../../widgets/dom';
import { createNoteDrafts } from './note-drafts';

/** The drawer with the open project's note, which is stored on the platform. */
export interface Notes {
  /** Loads the open project's note unless it is there already. */
  ensureNotesLoaded(force?: boolean): Promise<void>;
  /** Saves the note and loads it again. Text that cannot be saved stays in the box. */
  reloadNotes(): Promise<void>;
}

interface Note {
  projectId: string;
  /** The last text that the platform has returned or confirmed. */
  saved: string;
  /** `saved`, or the text of a newer save request. The platform may have saved it even if no response came. */
  sent: string;
  hasFailed: boolean;
}

const SAVE_DELAY_MS = 600;

export function createNotes(page: Needs<'pane' | 'place' | 'session'>): PageModule<Notes> {
  const { zolt, t, el } = page;
  const area = el.notesTextarea;
  const drafts = createNoteDrafts();
  /** The newest save of each project. Loading waits for it, because the platform may still return the old text. */
  const saves = new Map<string | null, Promise<unknown>>();
  /** The note in the text box. Undefined while the box is locked. */
  let note: Note | undefined;
  /** The project whose note was requested last. Null without a project, undefined if a request is still needed. */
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
    const answer = await zolt.notesGet(projectId).catch(() => undefined); // reported below
    if (token !== loadToken) return;
    showStatus(undefined);
    // The project may open before the sign-in is complete, so the next call tries again.
    if (!answer) askedProjectId = undefined;
    if (projectId === null || !answer?.available) {
      showEmpty(answer ? emptyNoteReason() : 'notes.errorLoad');
      return;
    }
    const { content } = answer;
    note = { projectId, saved: content, sent: content, hasFailed: false };
    area.value = drafts.apply(projectId, content);
    area.readOnly = false;
    if (area.value === content) drafts.settle(projectId, content);
    else storeDraft();
  }

  /** Locks the text box until the next note has loaded. Loading overwrites anything typed before. */
  function closeNote(): void {
    loadToken++;
    note = undefined;
    askedProjectId = undefined;
    area.readOnly = true;
    area.value = '';
    setHidden(area, false);
    setHidden(el.notesEmpty, true);
  }

  function emptyNoteReason(): CatalogueKey {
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
    area.focus(); // the clicked button disappears while the note is being saved
    void flushNotesSave();
  }

  /** Stores the text as a draft at once, because the page may end at any moment, and saves it after a pause. */
  function storeDraft(): void {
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
    const save = zolt.notesSave(saving.projectId, text, saving.saved).catch(() => undefined); // reported below
    saves.set(saving.projectId, save);
    const answer = await save;
    if (answer?.available) {
      saving.saved = answer.merged ?? text;
      if (saving.sent === text) saving.sent = saving.saved;
      drafts.settle(saving.projectId, text);
      if (answer.merged !== undefined && saving === note) showMerged(text, answer.merged);
    } else if (saving.sent === text) {
      saving.hasFailed = true; // the next edit or blur saves again
    }
    if (saving !== note || area.value !== (answer?.merged ?? text)) return;
    if (answer) showStatus(answer.available ? 'notes.saved' : undefined);
    else showStatus('notes.saveFailed');
  }

  /** Merges the platform's changes into the box without moving the student's caret within the text. */
  function showMerged(sent: string, merged: string): void {
    const { value: typed, selectionStart } = area;
    const text = mergeTexts(sent, merged, typed);
    const isAbove = !text.startsWith(typed.slice(0, selectionStart));
    const caret = selectionStart + (isAbove ? text.length - typed.length : 0);
    area.value = text;
    area.setSelectionRange(caret, caret);
    storeDraft(); // saves again only if the student has typed meanwhile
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
      area.addEventListener('input', storeDraft);
      area.addEventListener('blur', () => void flushNotesSave());
      addEventListener('pagehide', () => void flushNotesSave());
    },
    placeChanged() {
      if ((page.place.project?.id ?? null) === askedProjectId) {
        if (askedProjectId === null) showEmpty(emptyNoteReason()); // the reason for the missing note may have changed
        return;
      }
      void flushNotesSave(); // reads the text before `closeNote` empties the box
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
