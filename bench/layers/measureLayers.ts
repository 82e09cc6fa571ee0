import { execFile } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import type { Measured } from '../table.ts';

/** In a process of its own: here, collecting the garbage of all other benchmarks would count as a pause. */
export async function measureLayers(): Promise<Measured[]> {
  const program = fileURLToPath(new URL('./enginePauses.ts', import.meta.url));
  const { stdout } = await promisify(execFile)(process.execPath, [program]);
  return JSON.parse(stdout) as Measured[];
}
