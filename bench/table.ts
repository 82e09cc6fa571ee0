import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

/** One line of the report. Compare only the ratio between different computers or days. */
export interface Measured {
  what: string;
  ours: number;
  bare: number;
  unit: string;
  /** The ratio should not exceed this value. */
  goal?: number;
  /** For speeds, where more is better. The ratio is inverted, so that a smaller ratio is always better. */
  moreIsBetter?: boolean;
}

export function printTable(title: string, rows: readonly Measured[]): void {
  write(`\n${title}`);
  for (const { what, ours, bare, unit, goal, moreIsBetter } of rows) {
    const ratio = moreIsBetter ? bare / ours : ours / bare;
    const wanted = goal === undefined ? '' : `  (goal ${goal.toFixed(2)}${ratio <= goal ? '' : ', missed'})`;
    const numbers = `${rounded(ours)} ${unit}, bare ${rounded(bare)} ${unit}`;
    write(`  ${what.padEnd(38)} ${ratio.toFixed(2).padStart(6)} ×  ${numbers}${wanted}`);
  }
}

/** Doesn't use the console, because the benchmarks turn it off to hide the services' log messages. */
function write(line: string): void {
  process.stdout.write(`${line}\n`);
}

/** The median is used because other programs disturb single rounds. */
export function median(values: readonly number[]): number {
  return [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;
}

setFlagsFromString('--expose-gc');
const collectGarbage = runInNewContext('gc') as () => void;

/** Collects garbage first. Otherwise the garbage of one measurement would slow down the next one. */
export async function timed(work: () => Promise<unknown> | unknown): Promise<number> {
  collectGarbage();
  const start = performance.now();
  await work();
  return performance.now() - start;
}

function rounded(value: number): string {
  return value >= 100 ? String(Math.round(value)) : value.toFixed(1);
}
