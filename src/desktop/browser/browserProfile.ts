import { createHash } from 'node:crypto';
import { chownSync, existsSync, lstatSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** The folder the browser keeps the pages' storage in, and the user it runs as where that is not our own. */
export interface BrowserProfile {
  folder: string;
  user: User | null;
}

export interface User {
  uid: number;
  gid: number;
}

/** "nobody" on Linux. */
const UNPRIVILEGED_ID = 65_534;

/** What a browser offers to people who browse and what has no place in the windows of a program. */
const PREFERENCES = {
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  search: { suggest_enabled: false },
};

interface Surroundings {
  env?: NodeJS.ProcessEnv;
  userId?: number | undefined;
}

export function prepareBrowserProfile(wanted: string, surroundings?: Surroundings): BrowserProfile {
  const profile = locateBrowserProfile(wanted, surroundings);
  const { folder, user } = profile;
  if (user) handOverFolder(folder, user);
  else {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    if (!existsSync(join(folder, 'Default'))) writePreferences(folder);
  }
  return profile;
}

/**
 * The browser's sandbox refuses the root user. It then runs as the user behind `sudo`, or as nobody, with a profile
 * outside root's folders, which neither of them may enter.
 */
export function locateBrowserProfile(
  folder: string,
  { env = process.env, userId = process.getuid?.() }: Surroundings = {},
): BrowserProfile {
  if (userId !== 0) return { folder, user: null };
  const user = {
    uid: Number(env.SUDO_UID) || UNPRIVILEGED_ID,
    gid: Number(env.SUDO_GID) || UNPRIVILEGED_ID,
  };
  const name = createHash('sha256').update(`${user.uid} ${folder}`).digest('hex').slice(0, 16);
  return { folder: join('/var/tmp', `tarvexbrd-browser-${name}`), user };
}

/**
 * Anybody may write beside the folder, and its new owner into it. So root writes there only before it is handed over,
 * and one that another user put there first is refused.
 */
function handOverFolder(folder: string, { uid, gid }: User) {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const found = lstatSync(folder);
  if (found.isDirectory() && found.uid === uid) return;
  if (!found.isDirectory() || found.uid !== 0) {
    throw Object.assign(new Error(`${folder} belongs to somebody else.`), { code: 'browser_profile_refused' });
  }
  const written = writePreferences(folder);
  for (const path of [...written, folder]) chownSync(path, uid, gid);
}

function writePreferences(folder: string): string[] {
  const profile = join(folder, 'Default');
  const file = join(profile, 'Preferences');
  mkdirSync(profile, { recursive: true, mode: 0o700 });
  writeFileSync(file, JSON.stringify(PREFERENCES), { mode: 0o600 });
  return [file, profile];
}
