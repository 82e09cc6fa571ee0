/**
 * Notes that a social sign-in went from here to the browser. Any web page can open a link with tokens of an account of
 * its own, so a link that nobody here is waiting for must not sign anybody in. The note outlives a restart: the program
 * may have been closed while its user was in the browser.
 */
import { localFileStorageService as files } from '../../services/storage/localFileStorageService.ts';
import { PATHS } from '../../utils/appPaths.ts';

/** As long as a provider's page may stay open. */
const MAX_AGE_MS = 60 * 60_000;

export function noteSocialSignIn(now = Date.now()): void {
  files.writeFileAtomicSync(markPath(), String(now), { mode: 0o600 });
}

export function isSocialSignInAwaited(now = Date.now()): boolean {
  if (!files.existsSync(markPath())) return false;
  const age = now - Number(files.readFileSync(markPath(), 'utf8'));
  return age >= 0 && age <= MAX_AGE_MS;
}

export function forgetSocialSignIn(): void {
  try {
    files.removeFileSync(markPath());
  } catch {
    // It lapses by itself, and no sign-in may fail for it.
  }
}

function markPath(): string {
  return files.join(PATHS.DB_DIR(), 'social-sign-in');
}
