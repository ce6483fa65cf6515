import type { Find } from '../elements';

export const composerElements = (find: Find) => ({
  chatToast: find('chat-toast', HTMLElement),
  composer: find('composer', HTMLElement),
  composerFrame: find('composer-frame', HTMLElement),
  promptChips: find('prompt-chips', HTMLElement),
  slashMenu: find('slash-menu', HTMLElement),
  attachChips: find('attach-chips', HTMLElement),
  attachError: find('attach-error', HTMLElement),
  attachBtn: find('attach-btn', HTMLButtonElement),
  attachInput: find('attach-input', HTMLInputElement),
  composerSettings: find('composer-settings', HTMLElement),
  composerSettingsBtn: find('composer-settings-btn', HTMLButtonElement),
  composerSettingsMenu: find('composer-settings-menu', HTMLElement),
  planFlag: find('plan-flag', HTMLButtonElement),
  input: find('input', HTMLTextAreaElement),
  cancel: find('cancel', HTMLButtonElement),
  send: find('send', HTMLButtonElement),
});
