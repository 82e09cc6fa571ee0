import { createHash } from 'node:crypto';
import { chownSync, lstatSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** The folder the browser keeps the pages' storage in, and the user it runs as where that is not our own. */
export interface BrowserProfile {
  folder: string;
  user: { uid: number; gid: number } | null;
}

/** "nobody" on Linux. */
const UNPRIVILEGED_ID = 65_534;

/**
 * The browser's sandbox refuses the root user. It then runs as the user behind `sudo`, or as nobody, with a profile
 * outside root's folders, which neither of them may enter.
 */
export function prepareBrowserProfile(
  folder: string,
  { env = process.env, userId = process.getuid?.() }: { env?: NodeJS.ProcessEnv; userId?: number } = {},
): BrowserProfile {
  if (userId !== 0) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    return { folder, user: null };
  }
  const user = {
    uid: Number(env.SUDO_UID) || UNPRIVILEGED_ID,
    gid: Number(env.SUDO_GID) || UNPRIVILEGED_ID,
  };
  const name = createHash('sha256').update(`${user.uid} ${folder}`).digest('hex').slice(0, 16);
  const substitute = join('/var/tmp', `tarvexbrd-browser-${name}`);
  ownFolder(substitute, user);
  return { folder: substitute, user };
}

/** Anybody may write beside it, so a folder that another user put there first is refused. */
function ownFolder(folder: string, { uid, gid }: { uid: number; gid: number }) {
  if (mkdirSync(folder, { recursive: true, mode: 0o700 })) chownSync(folder, uid, gid);
  const found = lstatSync(folder);
  if (found.isDirectory() && found.uid === uid) return;
  throw Object.assign(new Error(`${folder} belongs to somebody else.`), { code: 'browser_profile_refused' });
}

/** What a browser offers to people who browse and what has no place in the windows of a program. */
const PREFERENCES = {
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  search: { suggest_enabled: false },
};

/** Lays our settings over the ones of the last run. The browser must not be running. */
export function writeBrowserPreferences({ folder, user }: BrowserProfile) {
  const file = join(folder, 'Default', 'Preferences');
  const created = mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  writeFileSync(file, JSON.stringify(merge(readPreferences(file), PREFERENCES)), { mode: 0o600 });
  if (!user) return;
  if (created) chownSync(created, user.uid, user.gid);
  chownSync(file, user.uid, user.gid);
}

type Settings = { [name: string]: unknown };

function readPreferences(file: string): Settings {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    // None yet, or damaged: the browser starts from its own defaults then, and so do we.
    return {};
  }
}

function merge(settings: Settings, changes: Settings): Settings {
  const merged = { ...settings };
  for (const [name, value] of Object.entries(changes)) {
    merged[name] = isSettings(value) ? merge(isSettings(settings[name]) ? settings[name] : {}, value) : value;
  }
  return merged;
}

function isSettings(value: unknown): value is Settings {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
