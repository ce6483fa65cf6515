import type { Find } from '../elements';

export const projectElements = (find: Find) => ({
  projectMenu: find('project-menu', HTMLElement),
  activeProject: find('active-project', HTMLButtonElement),
  projectPopover: find('project-popover', HTMLElement),
  syncStatus: find('sync-status', HTMLElement),
  deployNameInput: find('deploy-name-input', HTMLInputElement),
  deployNameHost: find('deploy-name-host', HTMLElement),
  deployNameHint: find('deploy-name-hint', HTMLElement),
  syncPushBtn: find('sync-push-btn', HTMLButtonElement),
  syncPullBtn: find('sync-pull-btn', HTMLButtonElement),
  syncPublishBtn: find('sync-publish-btn', HTMLButtonElement),
  openFolderBtn: find('open-folder-btn', HTMLButtonElement),
  syncNewBtn: find('sync-new-btn', HTMLButtonElement),
  projectSwitchBtn: find('project-switch-btn', HTMLButtonElement),
  projectPickerDialog: find('project-picker-dialog', HTMLDialogElement),
  projectPickerList: find('project-picker-list', HTMLElement),
  projectPickerClose: find('project-picker-close', HTMLButtonElement),
  newProjectDialog: find('new-project-dialog', HTMLDialogElement),
  newProjectForm: find('new-project-form', HTMLFormElement),
  newProjectName: find('new-project-name', HTMLInputElement),
  newProjectCancel: find('new-project-cancel', HTMLButtonElement),
});
