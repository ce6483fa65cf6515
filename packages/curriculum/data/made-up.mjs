import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** Draws whole numbers that look like chance and are the same in every run. */
export function numbersFrom(seed) {
  let state = seed;
  return (low, high) => {
    state = (state * 48_271) % 2_147_483_647;
    return low + (state % (high - low + 1));
  };
}

/** Saves a table in each of the starters: `packs` is a list such as `zolt-project/starter/data/samples`. */
export function saveTable(name, rows, packs) {
  const csv = rows.map((row) => `${row.join(',')}\n`).join('');
  for (const folder of packs) {
    const path = join(import.meta.dirname, '../src/packs', folder, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, csv);
  }
}
