import type { CatalogueKey } from '@zolt/agent-runtime/i18n/catalog';
import type { UserProfile } from '@zolt/agent-runtime/protocol/app';
import type { Needs, PageBase, Translate } from '../page';

const ROLE_LABELS: ReadonlyMap<string, CatalogueKey> = new Map([
  ['student', 'role.student'],
  ['teacher', 'role.teacher'],
  ['admin', 'role.admin'],
]);

/** Shows who is signed in, at the foot of the sidebar and in the menu that opens there. */
export async function refreshUserBadge(page: Needs<'session'>): Promise<void> {
  const { zolt, session } = page;
  const { signal } = session;
  const profile = await zolt.getProfile().catch(() => undefined);
  if (!signal.aborted) applyUserIdentity(page, profile);
}

/** Without a name, shows a placeholder such as "Zolt user", and hides email and role. */
export function applyUserIdentity({ t, el }: PageBase, profile?: UserProfile | null): void {
  const name = profile?.name?.trim();
  const email = (name && profile?.email) || '';
  const role = name && profile?.role ? roleLabel(t, profile.role) : '';
  const shownName = name || t('user.fallbackName');
  for (const badge of [el.userBadge, el.userPopoverBadge]) badge.textContent = badgeInitial(shownName);
  el.userLabel.textContent = shownName;
  el.userPopoverName.textContent = shownName;
  el.userPopoverSub.textContent = [email, role].filter(Boolean).join(' · ');
  el.userBadge.title = email || shownName;
}

export function roleLabel(t: Translate, role: string): string {
  const key = ROLE_LABELS.get(role.toLowerCase());
  return key ? t(key) : role;
}

export function badgeInitial(name: string): string {
  return [...name][0]?.toUpperCase() ?? '';
}
