import { mt } from '@zolt/agent-runtime/i18n/main-texts';
import type { ShellLook } from '@zolt/desktop-shell/look';

/** The shell's dialogs and menus use the page's CSS variables, and so follow its theme. */
export const shellLook: ShellLook = {
  font: 'var(--body-font)',
  surface: 'var(--surface)',
  raisedSurface: 'var(--surface-raised)',
  text: 'var(--text)',
  mutedText: 'var(--text-muted)',
  line: 'var(--line)',
  strongLine: 'var(--line-strong)',
  accent: 'var(--accent)',
  onAccent: 'var(--on-accent)',
  focusRing: 'var(--accent-line)',
  shadow: 'var(--shadow)',
  textOf: (key) => mt(`shell.${key}`),
};
