/**
 * The access code for a page's report. It is encrypted instead of hashed, because its owner can look it up again, and
 * because a hash of six digits is easy to reverse. The key and the limited number of attempts protect it.
 */
import { createCipheriv, createDecipheriv, randomBytes, randomInt } from 'node:crypto';
import type { Cloud } from '../../contract.ts';
import { isSameText } from '../../secrets.ts';
import { Refusal } from '../refusal.ts';

const ALGORITHM = 'aes-256-gcm';
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

const WINDOW_MS = 15 * 60 * 1000;
/** Limits per visitor and for all visitors together. Trying a million codes would take years. */
const TRIES = { visitor: 5, page: 30 };

export function sealCode(cloud: Cloud, pageId: string, code: string): string {
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv(ALGORITHM, cloud.secretKey('vr report codes'), nonce).setAAD(Buffer.from(pageId));
  const sealed = Buffer.concat([cipher.update(code, 'utf8'), cipher.final()]);
  return Buffer.concat([nonce, cipher.getAuthTag(), sealed]).toString('base64url');
}

export function openCode(cloud: Cloud, pageId: string, sealed: string): string {
  const bytes = Buffer.from(sealed, 'base64url');
  const decipher = createDecipheriv(ALGORITHM, cloud.secretKey('vr report codes'), bytes.subarray(0, NONCE_BYTES));
  decipher.setAAD(Buffer.from(pageId)).setAuthTag(bytes.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
  return Buffer.concat([decipher.update(bytes.subarray(NONCE_BYTES + TAG_BYTES)), decipher.final()]).toString('utf8');
}

/**
 * Returns the encrypted code of a page, or null if it has no report. The code is replaced first if somebody who knew it
 * has left the team. Otherwise, they could still read the contact details of visitors. Members can look up the new code.
 */
export async function readCurrentCode(cloud: Cloud, pageId: string): Promise<string | null> {
  const newCode = String(randomInt(1_000_000)).padStart(6, '0');
  await cloud.database.sql(
    `update api.vr_publications p set report_code = $2, report_code_readers = '{}'
     where id = $1 and organization_id is not null and report_code is not null and exists (
       select from unnest(report_code_readers) reader where not exists (
         select from organization_members m where m.organization_id = p.organization_id and m.user_id = reader))`,
    [pageId, sealCode(cloud, pageId, newCode)],
  );
  const [page] = await cloud.database.sql<{ report_code: string | null }>(
    'select report_code from api.vr_publications where id = $1',
    [pageId],
  );
  return page?.report_code ?? null;
}

export function createCodeCheck(cloud: Cloud) {
  const failures = new Map<string, number[]>();

  function recent(key: string): number[] {
    const times = (failures.get(key) ?? []).filter((time) => time > cloud.now() - WINDOW_MS);
    if (times.length > 0) failures.set(key, times);
    else failures.delete(key);
    return times;
  }

  /** Throws if the code is wrong, or after too many wrong attempts. */
  return function requireCode(page: { id: string; report_code: string }, given: string, visitor: string): void {
    const keys = { visitor: `${page.id} ${visitor}`, page: page.id };
    const isBlocked = recent(keys.visitor).length >= TRIES.visitor || recent(keys.page).length >= TRIES.page;
    if (isBlocked) throw new Refusal(429, 'too_many_attempts');
    if (isSameText(given, openCode(cloud, page.id, page.report_code))) {
      failures.delete(keys.visitor);
      return;
    }
    for (const key of Object.values(keys)) failures.set(key, [...recent(key), cloud.now()]);
    throw new Refusal(401, 'invalid_login');
  };
}
