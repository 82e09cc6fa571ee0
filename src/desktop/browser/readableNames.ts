import { runProgram } from '../system/program.ts';

const UTF_8 = 'UTF-8';

/** If the system's locale is not installed, programs ignore every file whose name contains non-ASCII characters. */
export async function withReadableNames(env: NodeJS.ProcessEnv): Promise<NodeJS.ProcessEnv> {
  if (process.platform !== 'linux') return env;
  const charmap = await runProgram('locale', ['charmap'], { environment: env });
  return charmap?.output.trim() === UTF_8 ? env : { ...env, LC_ALL: `C.${UTF_8}` };
}
