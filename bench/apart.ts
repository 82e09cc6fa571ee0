import { execFile } from 'node:child_process';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { Measured } from './table.ts';

/**
 * Runs a program of this folder that prints its rows. Here, collecting the garbage of all other benchmarks would count as
 * a pause.
 */
export async function measureApart(program: string): Promise<Measured[]> {
  const { stdout } = await promisify(execFile)(process.execPath, [join(import.meta.dirname, program)]);
  return JSON.parse(stdout) as Measured[];
}
