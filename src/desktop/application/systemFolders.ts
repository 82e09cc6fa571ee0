import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import type { SystemFolder } from '../contract.ts';

const NAMES = { downloads: 'Downloads', documents: 'Documents', desktop: 'Desktop', pictures: 'Pictures' } as const;
/** Names of the folders in "user-dirs.dirs", where Linux desktops record folders that the user has moved. */
const LISTED_NAMES = {
  downloads: 'DOWNLOAD',
  documents: 'DOCUMENTS',
  desktop: 'DESKTOP',
  pictures: 'PICTURES',
} as const;

export function systemFolder(
  name: SystemFolder,
  { env = process.env, platform = process.platform, home = homedir() } = {},
): string {
  if (name === 'home') return home;
  if (name === 'temp') return tmpdir();
  if (name === 'appData') {
    if (platform === 'win32') return env.APPDATA ?? join(home, 'AppData', 'Roaming');
    if (platform === 'darwin') return join(home, 'Library', 'Application Support');
    return env.XDG_CONFIG_HOME || join(home, '.config');
  }
  return (platform === 'linux' && listedFolder(LISTED_NAMES[name], env, home)) || join(home, NAMES[name]);
}

function listedFolder(name: string, env: NodeJS.ProcessEnv, home: string): string | null {
  try {
    const list = readFileSync(join(env.XDG_CONFIG_HOME || join(home, '.config'), 'user-dirs.dirs'), 'utf8');
    const [, folder] = new RegExp(`^XDG_${name}_DIR="(.+)"$`, 'm').exec(list) ?? [];
    return folder?.replace('$HOME', home) ?? null;
  } catch {
    // Without that file, the default folder names apply.
    return null;
  }
}

/** Returns the system's language, for example "ko-KR". */
export function systemLocale(platform = process.platform): string {
  const known = navigator.language;
  if (platform !== 'darwin') return known;
  try {
    // On macOS, a program started from the dock has no language in its environment variables.
    return execFileSync('defaults', ['read', '-g', 'AppleLocale'], { encoding: 'utf8' }).trim().replace('_', '-');
  } catch {
    return known;
  }
}
