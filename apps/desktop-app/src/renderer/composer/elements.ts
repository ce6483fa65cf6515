import type { Find } from '../elements';

export const composerElements = (find: Find) => ({
  chatToast: find('chat-toast', HTMLElement),
  composer: find('composer', HTMLElement),
  composerFrame: find('composer-frame', HTMLElement),
  input: find('input', HTMLTextAreaElement),
  cancel: find('cancel', HTMLButtonElement),
  send: find('send', HTMLButtonElement),
});
