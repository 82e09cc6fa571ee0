/**
 * Remembers the addresses for which this program has requested an e-mail with a link. Any web page can open such a link
 * with the tokens of another account, and the user would then work in that account without noticing. This is stored in a
 * file, because the user may close the program before opening the link.
 */
import { createHash } from 'node:crypto';
import { listOf, parsedJson, recordOf } from '../../../shared/records/looseValues.ts';
import { localFileStorageService as files } from '../../services/storage/localFileStorageService.ts';
import { PATHS } from '../../utils/appPaths.ts';

/** The links themselves expire after a day at the latest. */
const MAX_AGE_MS = 24 * 60 * 60_000;

export function rememberRequestedMail(email: string, now = Date.now()): void {
  const key = keyOf(email);
  const others = readRequests(now).filter((request) => request.key !== key);
  files.writeFileAtomicSync(listPath(), JSON.stringify([...others, { key, at: now }]), { mode: 0o600 });
}

export function isMailRequested(email: string, now = Date.now()): boolean {
  return readRequests(now).some(({ key }) => key === keyOf(email));
}

function readRequests(now: number): { key: string; at: number }[] {
  const path = listPath();
  const saved = files.existsSync(path) ? parsedJson(files.readFileSync(path, 'utf8')) : [];
  return listOf(saved)
    .map(recordOf)
    .map(({ key, at }) => ({ key: String(key), at: Number(at) }))
    .filter(({ at }) => at <= now && now - at <= MAX_AGE_MS);
}

/** The address itself is not needed, and would stay on the computer after signing out. */
function keyOf(email: string): string {
  return createHash('sha256').update(email.trim().toLowerCase()).digest('hex');
}

function listPath(): string {
  return files.join(PATHS.DB_DIR(), 'requested-mails');
}
