import type { Bridge } from '../window-bridge/bridge';
import { assemblePage } from './assemble';
import { collectElements } from './elements';
import { MODULES } from './modules';
import { t } from './page-i18n';

export function startPage(zolt: Bridge): void {
  const page = assemblePage({ zolt, t, el: collectElements(document) }, MODULES);
  void page.session.main();
}
