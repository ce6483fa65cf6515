import type { Find } from '../elements';

export const composerElements = (find: Find) => ({
  chatToast: find('chat-toast', HTMLElement),
  composer: find('composer', HTMLElement),
  composerFrame: find('composer-frame', HTMLElement),
  composerSettings: find('composer-settings', HTMLElement),
  composerSettingsBtn: find('composer-settings-btn', HTMLButtonElement),
  composerSettingsMenu: find('composer-settings-menu', HTMLElement),
  planFlag: find('plan-flag', HTMLButtonElement),
  input: find('input', HTMLTextAreaElement),
  cancel: find('cancel', HTMLButtonElement),
  send: find('send', HTMLButtonElement),
});
