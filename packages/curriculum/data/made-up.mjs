import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** Returns a function that draws whole numbers from `low` to `high`, the same ones in every run. */
export function seededRandom(seed) {
  let state = seed;
  return (low, high) => {
    state = (state * 48_271) % 2_147_483_647;
    return low + (state % (high - low + 1));
  };
}

/** Saves a table as CSV in one or more folders below `src/packs`, such as `zolt-project/starter/data/samples`. */
export function saveTable(name, rows, folders) {
  const csv = rows.map((row) => `${row.join(',')}\n`).join('');
  for (const folder of folders) {
    const path = join(import.meta.dirname, '../src/packs', folder, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, csv);
  }
}
