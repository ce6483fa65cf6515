import type { ReasoningEffort } from '../composer/reasoning-effort';
import type { Needs, PageModule } from '../page';
import { type LangPref, readLangPref, resolveLocale, writeLangPref } from '../page-i18n';
import type { ThemePref } from '../theme/theme';
import { createChoice } from './choice';

/** The settings dialog. Every choice applies at once and is stored. */
export interface Settings {
  openSettingsDialog(): void;
}

export function createSettings(
  page: Needs<'composerState' | 'feedback' | 'theme' | 'usage' | 'userMenu'>,
): PageModule<Settings> {
  const { zolt, el } = page;

  const effort = createChoice<ReasoningEffort>(el.settingsEffort, (value) => {
    page.composerState.setEffort(value);
    effort.show(value);
  });
  const autoStart = createChoice<'on' | 'off'>(el.settingsAutoStart, (value) => {
    void showAutoStart(zolt.setOpenAtLogin(value === 'on'));
  });
  const theme = createChoice<ThemePref>(el.settingsTheme, (value) => {
    page.theme.setThemePref(value);
    theme.show(value);
  });
  const lang = createChoice<LangPref>(el.settingsLang, setLangPref);

  function openSettingsDialog(): void {
    effort.show(page.composerState.currentEffort);
    theme.show(page.theme.themePref);
    lang.show(readLangPref());
    void showAutoStart(zolt.getOpenAtLogin());
    page.usage.syncUsage();
    page.feedback.clearStatus();
    el.settingsDialog.showModal();
    el.settingsBody.scrollTop = 0;
    void showVersion();
  }

  /** Shows the operating system's answer, because the system stores whether the app starts at login. */
  async function showAutoStart(answer: Promise<boolean>): Promise<void> {
    const on = await answer.catch(() => undefined); // after a failure, the shown choice is still correct
    if (on !== undefined) autoStart.show(on ? 'on' : 'off');
  }

  async function showVersion(): Promise<void> {
    const appInfo = await zolt.requestAppInfo().catch(() => undefined);
    el.settingsVersion.textContent = appInfo ? `v${appInfo.version}` : '—';
  }

  /** Reloads the page, because texts that are already on it would keep their language. */
  function setLangPref(pref: LangPref): void {
    writeLangPref(pref);
    zolt.setLocale(resolveLocale(pref));
    location.reload();
  }

  async function openPortal(): Promise<void> {
    const appInfo = await zolt.requestAppInfo();
    void zolt.openExternalUrl(appInfo.portalUrl);
  }

  return {
    verbs: { openSettingsDialog },
    start() {
      el.userSettings.addEventListener('click', () => {
        page.userMenu.setUserPopover(false);
        openSettingsDialog();
      });
      el.userProfile.addEventListener('click', () => {
        page.userMenu.setUserPopover(false);
        void openPortal();
      });
      el.headerSettings.addEventListener('click', openSettingsDialog);
      el.usageWarning.addEventListener('click', openSettingsDialog);
      el.settingsClose.addEventListener('click', () => el.settingsDialog.close());
      el.settingsPortal.addEventListener('click', openPortal);
    },
  };
}
