/**
 * Remembers that a social sign-in was started in this program. Any web page can open a sign-in link with the tokens of
 * a foreign account, so links without a started sign-in are rejected. This is stored in a file, because the user may
 * close the program while the browser is open.
 */
import { localFileStorageService as files } from '../../services/storage/localFileStorageService.ts';
import { PATHS } from '../../utils/appPaths.ts';

/** How long a sign-in in the browser may take. */
const MAX_AGE_MS = 60 * 60_000;

export function markSocialSignInPending(now = Date.now()): void {
  files.writeFileAtomicSync(markPath(), String(now), { mode: 0o600 });
}

export function isSocialSignInPending(now = Date.now()): boolean {
  if (!files.existsSync(markPath())) return false;
  const age = now - Number(files.readFileSync(markPath(), 'utf8'));
  return age >= 0 && age <= MAX_AGE_MS;
}

export function clearPendingSocialSignIn(): void {
  try {
    files.removeFileSync(markPath());
  } catch {
    // Ignore the error, so that the sign-in doesn't fail. The file expires by itself.
  }
}

function markPath(): string {
  return files.join(PATHS.DB_DIR(), 'social-sign-in');
}
