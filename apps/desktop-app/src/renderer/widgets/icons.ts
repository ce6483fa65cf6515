import switchOver from 'lucide-static/icons/arrow-left-right.svg';
import send from 'lucide-static/icons/arrow-up.svg';
import back from 'lucide-static/icons/chevron-left.svg';
import chevron from 'lucide-static/icons/chevron-right.svg';
import cloudDown from 'lucide-static/icons/cloud-download.svg';
import cloudUp from 'lucide-static/icons/cloud-upload.svg';
import more from 'lucide-static/icons/ellipsis.svg';
import preview from 'lucide-static/icons/eye.svg';
import file from 'lucide-static/icons/file.svg';
import folder from 'lucide-static/icons/folder.svg';
import folderOpen from 'lucide-static/icons/folder-open.svg';
import newFolder from 'lucide-static/icons/folder-plus.svg';
import globe from 'lucide-static/icons/globe.svg';
import signOut from 'lucide-static/icons/log-out.svg';
import sidebar from 'lucide-static/icons/panel-left.svg';
import pane from 'lucide-static/icons/panel-right.svg';
import attach from 'lucide-static/icons/paperclip.svg';
import refresh from 'lucide-static/icons/refresh-cw.svg';
import settings from 'lucide-static/icons/settings.svg';
import sliders from 'lucide-static/icons/sliders-horizontal.svg';
import skills from 'lucide-static/icons/sparkles.svg';
import stop from 'lucide-static/icons/square.svg';
import newChat from 'lucide-static/icons/square-pen.svg';
import remove from 'lucide-static/icons/trash-2.svg';
import undo from 'lucide-static/icons/undo-2.svg';
import user from 'lucide-static/icons/user-round.svg';
import close from 'lucide-static/icons/x.svg';
import brand from '../brand.svg';
import { createPart } from './dom';

const ICONS = {
  attach,
  back,
  brand,
  chevron,
  close,
  'cloud-down': cloudDown,
  'cloud-up': cloudUp,
  delete: remove,
  file,
  folder,
  'folder-open': folderOpen,
  globe,
  more,
  'new-chat': newChat,
  'new-folder': newFolder,
  pane,
  preview,
  refresh,
  send,
  settings,
  sidebar,
  'sign-out': signOut,
  skills,
  sliders,
  stop,
  switch: switchOver,
  undo,
  user,
};

export type IconName = keyof typeof ICONS;

/**
 * Renders the icons that `data-icon` attributes name. Screen readers skip them, because a text or label says the same.
 */
export function drawIcons(root: ParentNode = document): void {
  for (const element of root.querySelectorAll<HTMLElement>('[data-icon]')) {
    drawIcon(element, element.dataset.icon as IconName);
  }
}

export function createIcon(name: IconName): HTMLElement {
  const element = createPart('span', '');
  element.dataset.icon = name;
  drawIcon(element, name);
  return element;
}

function drawIcon(element: HTMLElement, name: IconName): void {
  element.innerHTML = ICONS[name];
  element.firstElementChild?.setAttribute('aria-hidden', 'true');
}
