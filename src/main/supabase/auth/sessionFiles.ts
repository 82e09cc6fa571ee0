/** Saves the session, or the user who has to sign in again, in encrypted files. No function throws. */
import { messageOf } from '../../../shared/errors/codedError.ts';
import { localFileStorageService as files } from '../../services/storage/localFileStorageService.ts';
import { PATHS } from '../../utils/appPaths.ts';
import { authPlatform } from './authPlatform.ts';
import type { AuthSession, ReauthState } from './authSessionProvider.ts';

interface SecretFile {
  name: string;
  label: string;
}

const SESSION: SecretFile = { name: 'session.enc', label: 'session' };
const REAUTH_STATE: SecretFile = { name: 'reauth-state.enc', label: 'reauth state' };

/** The user of the session file, if this run has read or written it. */
let savedUserId: string | null = null;

/**
 * Deletes the reauth state first. After a crash in between, the user has to sign in again at worst; in the other order,
 * the new session would be rejected at the next start.
 */
export function savePersistedSession(session: AuthSession | null): void {
  if (!session) clearPersistedSession();
  remove(REAUTH_STATE);
  if (!session) return;
  if (write(SESSION, session)) savedUserId = session.user.id;
  // Without encryption, the file of another user could remain, and the next start would open that account.
  else if (savedUserId !== session.user.id) clearPersistedSession();
}

/** Returns the session as it was saved. Its tokens may have expired. */
export function loadPersistedSession(): AuthSession | null {
  const session = read(SESSION) as AuthSession | null;
  savedUserId = session?.user?.id ?? null;
  return session;
}

export function clearPersistedSession(): void {
  remove(SESSION);
  savedUserId = null;
}

export function savePersistedReauthState(state: ReauthState | null): void {
  const filled = filledReauthState(state);
  if (filled) write(REAUTH_STATE, filled);
  else remove(REAUTH_STATE);
}

export function loadPersistedReauthState(): ReauthState | null {
  return filledReauthState(read(REAUTH_STATE));
}

function filledReauthState(value: unknown): ReauthState | null {
  const { userId, reason } = (value ?? {}) as Partial<Record<keyof ReauthState, unknown>>;
  if (typeof userId !== 'string' || !userId.trim()) return null;
  return {
    userId: userId.trim(),
    reason: typeof reason === 'string' && reason.trim() ? reason.trim() : 'session_expired',
  };
}

/** Returns whether the file was written. */
function write({ name, label }: SecretFile, value: unknown): boolean {
  const { secrets } = authPlatform();
  try {
    if (!secrets.available()) {
      console.error(`[Auth] Encryption is not available; the ${label} will not persist`);
      return false;
    }
    files.writeFileAtomicSync(pathOf(name), secrets.encrypt(JSON.stringify(value)), { mode: 0o600 });
    return true;
  } catch (error) {
    console.error(`[Auth] Failed to save ${label}:`, messageOf(error));
    return false;
  }
}

/** Keeps a file that can't be read, because the keyring may only be locked for now. */
function read({ name, label }: SecretFile): unknown {
  const { secrets } = authPlatform();
  try {
    const path = pathOf(name);
    if (!files.existsSync(path) || !secrets.available()) return null;
    return JSON.parse(secrets.decrypt(files.readFileSync(path)));
  } catch (error) {
    console.error(`[Auth] Failed to load ${label}:`, messageOf(error));
    return null;
  }
}

function remove({ name }: SecretFile): void {
  try {
    files.removeFileSync(pathOf(name));
  } catch {
    // Ignore the error: the next save overwrites the file, and the server no longer accepts its tokens.
  }
}

function pathOf(name: string): string {
  return files.join(PATHS.DB_DIR(), name);
}
