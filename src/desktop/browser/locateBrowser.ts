import { accessSync, closeSync, constants, openSync, readSync, realpathSync } from 'node:fs';
import { basename, delimiter, join } from 'node:path';

const PROGRAM_NAMES = [
  'chromium',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
  'chromium-browser',
];

const MAC_PROGRAMS = ['Google Chrome', 'Chromium', 'Microsoft Edge'].map(
  (name) => `/Applications/${name}.app/Contents/MacOS/${name}`,
);

const WINDOWS_PROGRAMS = ['Google\\Chrome\\Application\\chrome.exe', 'Microsoft\\Edge\\Application\\msedge.exe'];
const WINDOWS_PROGRAM_FOLDERS = ['ProgramFiles', 'ProgramFiles(x86)', 'LocalAppData'];

/** Returns the browser that shows the windows: the one named by `TARVEXBRD_BROWSER`, otherwise the first one found. */
export function locateBrowser({
  env = process.env,
  platform = process.platform,
  isProgram = isExecutable,
}: {
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  isProgram?: (path: string) => boolean;
} = {}): string {
  const wanted = env.TARVEXBRD_BROWSER;
  if (wanted) {
    if (isProgram(wanted)) return wanted;
    throw codedError('browser_not_found', `TARVEXBRD_BROWSER names no program: ${wanted}`);
  }
  const installed = candidates(platform, env).filter(isProgram);
  const usable = installed.find((path) => !isSnap(path));
  if (usable) return usable;
  throw installed.length > 0
    ? codedError(
        'browser_is_snap',
        'Tarvexbrd needs Google Chrome or Microsoft Edge, because Chromium from the Snap Store cannot read its files.',
      )
    : codedError(
        'browser_not_found',
        'Tarvexbrd needs Chromium, Google Chrome or Microsoft Edge, and found none of them on this computer.',
      );
}

/** Throws a one-line explanation if no window can open here, before the browser is started. */
export function requireDisplay({
  env = process.env,
  platform = process.platform,
}: {
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
} = {}) {
  if (platform === 'win32' || platform === 'darwin' || env.DISPLAY || env.WAYLAND_DISPLAY) return;
  throw codedError(
    'display_missing',
    'Tarvexbrd needs a graphical desktop: neither DISPLAY nor WAYLAND_DISPLAY is set.',
  );
}

function candidates(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string[] {
  if (platform === 'darwin') return MAC_PROGRAMS;
  if (platform === 'win32') {
    const folders = WINDOWS_PROGRAM_FOLDERS.flatMap((name) => env[name] ?? []);
    return WINDOWS_PROGRAMS.flatMap((program) => folders.map((folder) => `${folder}\\${program}`));
  }
  const folders = (env.PATH ?? '').split(delimiter).filter(Boolean);
  return PROGRAM_NAMES.flatMap((name) => folders.map((folder) => join(folder, name)));
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    // If this candidate can't be run for any reason, the next one is tried.
    return false;
  }
}

/**
 * Snaps can't read hidden folders, and the program keeps the browser's profile in one. Ubuntu installs Chromium only as a
 * snap, with a script in `/usr/bin` that starts it.
 */
function isSnap(path: string): boolean {
  try {
    return basename(realpathSync(path)) === 'snap' || startOf(path).includes('/snap/bin/');
  } catch {
    // Some programs may be run but not read. They are no snaps, whose scripts everybody can read.
    return false;
  }
}

function startOf(path: string): string {
  const file = openSync(path, 'r');
  try {
    const start = Buffer.alloc(4096);
    return start.toString('latin1', 0, readSync(file, start));
  } finally {
    closeSync(file);
  }
}

function codedError(code: string, message: string): Error {
  return Object.assign(new Error(message), { code });
}
