import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

/** One line of the report. Only the ratio can be compared between computers and days. */
export interface Measured {
  what: string;
  ours: number;
  bare: number;
  unit: string;
  /** The largest ratio that we are content with. */
  goal?: number;
  /** For speeds, where more is better, the ratio is turned round, so that it always reads "times the bare effort". */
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

/** Past the console, which the measured services fill with their own lines. */
function write(line: string): void {
  process.stdout.write(`${line}\n`);
}

/** The middle one: other programs on the computer disturb single rounds. */
export function median(values: readonly number[]): number {
  return [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;
}

setFlagsFromString('--expose-gc');
const collectGarbage = runInNewContext('gc') as () => void;

/** Starts without garbage: that of the program's own work would otherwise be charged to its reference, or the reverse. */
export async function timed(work: () => Promise<unknown> | unknown): Promise<number> {
  collectGarbage();
  const start = performance.now();
  await work();
  return performance.now() - start;
}

function rounded(value: number): string {
  return value >= 100 ? String(Math.round(value)) : value.toFixed(1);
}
