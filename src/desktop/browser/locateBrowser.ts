import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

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
  const found = (wanted ? [wanted] : candidates(platform, env)).find(isProgram);
  if (found) return found;
  const message = wanted
    ? `TARVEXBRD_BROWSER names no program: ${wanted}`
    : 'Tarvexbrd needs Chromium, Google Chrome or Microsoft Edge, and found none of them on this computer.';
  throw Object.assign(new Error(message), { code: 'browser_not_found' });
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
  const message = 'Tarvexbrd needs a graphical desktop: neither DISPLAY nor WAYLAND_DISPLAY is set.';
  throw Object.assign(new Error(message), { code: 'display_missing' });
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
