import type { Bridge } from '../window-bridge/bridge';
import { applyDomI18n, getLocale } from './page-i18n';
import { startPage } from './start-page';
import { drawIcons } from './widgets/icons';
import './widgets/stray-clicks';

/** Defined by the window before any script of the page runs. */
declare const zolt: Bridge;

document.documentElement.lang = getLocale();
applyDomI18n();
drawIcons();
zolt.setLocale(getLocale());
startPage(zolt);
