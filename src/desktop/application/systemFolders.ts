import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import type { SystemFolder } from '../contract.ts';

const NAMES = { downloads: 'Downloads', documents: 'Documents', desktop: 'Desktop', pictures: 'Pictures' } as const;
/** What Linux desktops call them in their own list, where a user may have moved them. */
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
    // No list: the usual names hold.
    return null;
  }
}

/** For example "ko-KR". */
export function systemLocale(platform = process.platform): string {
  const known = navigator.language;
  if (platform !== 'darwin') return known;
  try {
    // A program started from the dock gets no language in its environment.
    return execFileSync('defaults', ['read', '-g', 'AppleLocale'], { encoding: 'utf8' }).trim().replace('_', '-');
  } catch {
    return known;
  }
}
