import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { projectOf } from '../../apps/desktop-app/e2e/chat';
import { launchApp } from '../../apps/desktop-app/e2e/launch';
import { checkAim } from './lib/aim';
import { median } from './lib/median';

// From a saved file to the painted preview.
const ROUNDS = 10;
/** Until a folder counts as quiet, and until the preview follows: several files are often saved at once. */
const CHOSEN_WAITS_MS = 200 + 300;

const app = await launchApp();
const { page } = app;
await page.setViewportSize({ width: 1400, height: 800 });
const file = join(await projectOf(page), 'index.html');
await save(0);

const times: number[] = [];
for (let round = 1; round <= ROUNDS; round++) {
  const savedAt = Date.now();
  times.push((await save(round)) - savedAt - CHOSEN_WAITS_MS);
}
await app.stop();
checkAim('painted after', median(times), 100, ' ms');
process.exit();

/** Settles with the time at which the page was painted, in epoch milliseconds. */
async function save(round: number): Promise<number> {
  await writeFile(
    file,
    `<h1>${round}</h1><script>
      requestAnimationFrame(() => setTimeout(() => (document.body.dataset.painted = Date.now())));
    </script>`,
  );
  const painted = page
    .frameLocator('html > section > iframe')
    .locator('body[data-painted]', { hasText: `${round}` });
  return Number(await painted.getAttribute('data-painted'));
}
