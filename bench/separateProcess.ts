import { execFile } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import type { Measured } from './table.ts';

/**
 * Runs a benchmark in a process of its own and returns the rows that it prints. In this process, garbage collections
 * caused by other benchmarks would be measured as pauses.
 */
export async function measureInSeparateProcess(program: URL): Promise<Measured[]> {
  const { stdout } = await promisify(execFile)(process.execPath, [fileURLToPath(program)]);
  return JSON.parse(stdout) as Measured[];
}
