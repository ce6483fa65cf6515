/*
 * Looks up the elements of the skill library dialog by id, together with the button that belongs
 * to it, through the finder passed in.
 */
import type { Find } from '../elements';

/**
 * Each entry pairs an id with the element class expected there, so a change of tag in the markup
 * needs a matching change here.
 */
export const skillElements = (find: Find) => ({
  skillLibraryBtn: find('skill-library-btn', HTMLButtonElement),
  skillLibraryDialog: find('skill-library-dialog', HTMLDialogElement),
  skillLibraryClose: find('skill-library-close', HTMLButtonElement),
  skillAlwaysOnCount: find('skill-always-on-count', HTMLElement),
  skillAlwaysOnList: find('skill-always-on-list', HTMLElement),
  skillInstalledCount: find('skill-installed-count', HTMLElement),
  skillInstalledList: find('skill-installed-list', HTMLElement),
  skillLibraryCount: find('skill-library-count', HTMLElement),
  skillLibraryList: find('skill-library-list', HTMLElement),
  skillLibraryNote: find('skill-library-note', HTMLElement),
  skillLibraryError: find('skill-library-error', HTMLElement),
  skillImportFolder: find('skill-import-folder', HTMLButtonElement),
});
