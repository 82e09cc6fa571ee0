import { buildProgram } from '../../scripts/build.ts';

/** Once for all tests that drive the whole program. */
export async function setup(): Promise<void> {
  await buildProgram();
}
