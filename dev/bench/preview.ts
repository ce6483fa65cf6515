import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { waitForProjectFolder } from '../../apps/desktop-app/e2e/chat';
import { launchApp } from '../../apps/desktop-app/e2e/launch';
import { checkAim } from './lib/aim';
import { median } from './lib/median';

// Measures the time from saving a file until the preview has painted it.
const ROUNDS = 10;
/** The file watcher and the preview wait on purpose, because several files are often saved at once. */
const DELIBERATE_DELAY_MS = 200 + 300;

const app = await launchApp();
const { page } = app;
await page.setViewportSize({ width: 1400, height: 800 });
const file = join(await waitForProjectFolder(page), 'index.html');
await save(0);

const times: number[] = [];
for (let round = 1; round <= ROUNDS; round++) {
  const savedAt = Date.now();
  times.push((await save(round)) - savedAt - DELIBERATE_DELAY_MS);
}
await app.stop();
checkAim('painted after', median(times), 100, ' ms');
process.exit();

/** Saves the page and returns the time at which the preview painted it, in epoch milliseconds. */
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
