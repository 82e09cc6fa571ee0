import { spawnSync } from 'node:child_process';

const UTF_8 = 'UTF-8';

/** Where the system's locale is not installed, the browser loses every dropped file whose name is not plain ASCII. */
export function withReadableNames(env: NodeJS.ProcessEnv, platform = process.platform): NodeJS.ProcessEnv {
  if (platform !== 'linux') return env;
  const { stdout } = spawnSync('locale', ['charmap'], { env, encoding: 'utf8' });
  return stdout?.trim() === UTF_8 ? env : { ...env, LC_ALL: `C.${UTF_8}` };
}
