import { buildProgram } from '../../scripts/build.ts';

/** Once for all tests that drive the whole program; `builtProgram` finds it in the processes that run them. */
export async function setup(): Promise<void> {
  process.env.TARVEXBRD_BUILT_PROGRAM = await buildProgram();
}
