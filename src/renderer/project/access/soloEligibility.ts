/** Caches whether the server stores an account's boards in shared documents, for when it cannot be reached. */
import { isRecord } from '../../../shared/records/looseValues.ts';

const STORAGE_KEY = 'tarvexbrd.soloEligibility';
const MOST_ACCOUNTS = 8;

type Remembered = Record<string, { eligible: boolean; at: number }>;

export function rememberSoloEligibility(userId: unknown, { eligible }: { eligible: boolean }): void {
  if (typeof localStorage === 'undefined' || typeof userId !== 'string' || !userId) return;
  try {
    const remembered = { ...readAll(), [userId]: { eligible, at: Date.now() } };
    const newest = Object.entries(remembered).sort(([, a], [, b]) => b.at - a.at);
    localStorage.setItem(STORAGE_KEY, JSON.stringify(Object.fromEntries(newest.slice(0, MOST_ACCOUNTS))));
  } catch {
    // Without the cache, the server is asked again.
  }
}

/** Returns null if the server has never answered for this account. */
export function recallSoloEligibility(userId: string): boolean | null {
  try {
    return readAll()[userId]?.eligible ?? null;
  } catch {
    return null;
  }
}

function readAll(): Remembered {
  const stored: unknown = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '{}');
  return isRecord(stored) ? (stored as Remembered) : {};
}
