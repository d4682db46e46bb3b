/**
 * Runs the benchmarks and prints each figure against its limit. A benchmark is a file in `bench/`
 * whose default export measures and returns its figures.
 *
 *   npm run bench -- [names of benchmarks…]
 */

import { readdirSync } from 'node:fs';
import path from 'node:path';
import { FOR_TESTS, installPrograms } from './programs.ts';

export type Figure = { name: string; value: number; unit: string; limit: number };
type Benchmark = () => Promise<Figure[]>;

installPrograms(FOR_TESTS);

const folder = path.resolve(import.meta.dirname, '..', 'bench');
const wanted = process.argv.slice(2);
const names = readdirSync(folder)
  .filter((file) => file.endsWith('.ts'))
  .map((file) => path.basename(file, '.ts'))
  .filter((name) => wanted.length === 0 || wanted.includes(name));

for (const name of names) {
  const module = (await import(path.join(folder, `${name}.ts`))) as { default: Benchmark };
  for (const figure of await module.default()) {
    const isGood = figure.value <= figure.limit;
    if (!isGood) process.exitCode = 1;
    const value = `${figure.value.toLocaleString('en', { maximumFractionDigits: 2 })} ${figure.unit}`;
    console.log(
      `${isGood ? 'ok  ' : 'OVER'} ${figure.name.padEnd(48)} ${value.padStart(12)}  (at most ${figure.limit} ${figure.unit})`,
    );
  }
}
