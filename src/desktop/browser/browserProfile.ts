import { createHash } from 'node:crypto';
import { chownSync, existsSync, lstatSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * The folder in which the browser stores the data of pages, and the user that the browser runs as if it isn't the
 * current one.
 */
export interface BrowserProfile {
  folder: string;
  user: User | null;
}

export interface User {
  uid: number;
  gid: number;
}

/** The id of the user "nobody" on Linux. */
const UNPRIVILEGED_ID = 65_534;

/** Turns off browser features that make no sense in the windows of a program. */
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
  if (user) createProfileForUser(folder, user);
  else {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    if (!existsSync(join(folder, 'Default'))) writePreferences(folder);
  }
  return profile;
}

/**
 * The browser's sandbox refuses to run as root. The browser then runs as the user who called `sudo`, or as "nobody".
 * Neither can enter root's folders, so the profile lies outside of them.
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
 * Any user can create files in the parent folder, and the new owner can write to the profile. So root writes to the
 * profile only before changing its owner, and refuses a folder that another user has already created.
 */
function createProfileForUser(folder: string, { uid, gid }: User) {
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
