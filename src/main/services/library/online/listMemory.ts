/** Caches the server's answers until the catalog changes. Only the manifest is requested again. */
import { messageOf } from '../../../../shared/errors/codedError.ts';
import type { OnlineLibraryManifest } from '../../../../shared/library/online/onlineRecords.ts';
import { getRemoteManifestFingerprint } from './onlineCache.ts';

/**
 * Remembers list answers by key and hands them out again while the manifest of the catalog keeps
 * the same fingerprint. A read first obtains the current fingerprint, which is checked again after
 * 30 seconds, then looks for an answer stored under it and otherwise calls load. A changed
 * fingerprint or a failed check empties the memory.
 */
const LIST_MANIFEST_TTL_MS = 30_000;
const LIST_RESPONSE_CACHE_MAX = 300;

export interface RememberedList<Answer> {
  answer: Answer;
  isRemembered: boolean;
}

export function createListMemory({
  fetchManifest,
  now = Date.now,
}: {
  fetchManifest: () => Promise<OnlineLibraryManifest>;
  now?: (() => number) | undefined;
}) {
  const answers = new Map<string, { fingerprint: string; answer: unknown }>();
  let current: { fingerprint: string; checkedAt: number } | null = null;
  let checking: Promise<string> | null = null;

  function currentListFingerprint(): Promise<string> {
    if (current && now() - current.checkedAt < LIST_MANIFEST_TTL_MS) return Promise.resolve(current.fingerprint);
    checking ??= fetchManifest()
      .then(
        (manifest) => {
          const fingerprint = getRemoteManifestFingerprint(manifest);
          if (fingerprint !== current?.fingerprint) answers.clear();
          current = { fingerprint, checkedAt: now() };
          return fingerprint;
        },
        (error) => {
          answers.clear();
          // Without a remembered check, the next read asks for the manifest at once instead of
          // waiting out the 30 seconds.
          current = null;
          throw error;
        },
      )
      .finally(() => {
        checking = null;
      });
    return checking;
  }

  return {
    /** The key must include the account. Otherwise the next account would get answers for the previous one. */
    async readThroughListCache<Answer>(key: string, load: () => Promise<Answer>): Promise<RememberedList<Answer>> {
      const fingerprint = await currentListFingerprint().catch((error) => {
        console.warn('[onlineLibrary] manifest check failed; reading the list remotely:', messageOf(error));
        return null;
      });
      const known = answers.get(key);
      if (fingerprint !== null && known?.fingerprint === fingerprint) {
        // Callers get a copy, so that changes they make do not reach the stored answer.
        return { answer: structuredClone(known.answer) as Answer, isRemembered: true };
      }
      const answer = await load();
      // The catalog may have changed during load, so the answer is kept only if its fingerprint is
      // still the current one.
      if (fingerprint !== null && current?.fingerprint === fingerprint) {
        // Deleting first moves the key to the end of the map. The loop below removes from the
        // front: with 301 entries, the one stored longest ago goes.
        answers.delete(key);
        answers.set(key, { fingerprint, answer: structuredClone(answer) });
        for (const oldest of answers.keys()) {
          if (answers.size <= LIST_RESPONSE_CACHE_MAX) break;
          answers.delete(oldest);
        }
      }
      return { answer, isRemembered: false };
    },
  };
}
