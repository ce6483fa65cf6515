import send from 'lucide-static/icons/arrow-up.svg';
import signOut from 'lucide-static/icons/log-out.svg';
import stop from 'lucide-static/icons/square.svg';
import user from 'lucide-static/icons/user-round.svg';
import brand from './brand.svg';

const ICONS: Readonly<Record<string, string>> = { brand, send, 'sign-out': signOut, stop, user };

/** Draws the icons that the markup names; the words beside them or their labels say what they mean. */
export function drawIcons(root: ParentNode = document): void {
  for (const element of root.querySelectorAll<HTMLElement>('[data-icon]')) {
    element.innerHTML = ICONS[element.dataset.icon ?? ''] ?? '';
    element.firstElementChild?.setAttribute('aria-hidden', 'true');
  }
}
