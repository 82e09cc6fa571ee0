import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildProgram } from '../../scripts/build.ts';

/**
 * Builds the program once for all tests that drive it; `builtProgram` finds it in the processes that run them. `npm test`
 * hands over its own build. A run of single files builds into a folder of its own, so that several can run side by side
 * while somebody edits the sources.
 */
export async function setup(): Promise<undefined | (() => Promise<void>)> {
  if (process.env.TARVEXBRD_BUILT_PROGRAM) return;
  const folder = await mkdtemp(join(tmpdir(), 'tarvexbrd-build-'));
  process.env.TARVEXBRD_BUILT_PROGRAM = await buildProgram(join(folder, 'dist'));
  return () => rm(folder, { recursive: true, force: true, maxRetries: 5 });
}
