import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildProgram } from '../../scripts/build.ts';

/**
 * Builds the program once for all tests that start it. `builtProgram` finds the build through an environment variable.
 * `npm test` passes in its own build. If single files are run, the build goes to a new folder, so that several runs can
 * work side by side while somebody edits the sources.
 */
export async function setup(): Promise<undefined | (() => Promise<void>)> {
  if (process.env.TARVEXBRD_BUILT_PROGRAM) return;
  const folder = await mkdtemp(join(tmpdir(), 'tarvexbrd-build-'));
  process.env.TARVEXBRD_BUILT_PROGRAM = await buildProgram(join(folder, 'dist'));
  return () => rm(folder, { recursive: true, force: true, maxRetries: 5 });
}
