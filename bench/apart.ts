import { execFile } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import type { Measured } from './table.ts';

/**
 * Runs a program that prints its rows. Here, collecting the garbage of all other benchmarks would count as
 * a pause.
 */
export async function measureApart(program: URL): Promise<Measured[]> {
  const { stdout } = await promisify(execFile)(process.execPath, [fileURLToPath(program)]);
  return JSON.parse(stdout) as Measured[];
}
