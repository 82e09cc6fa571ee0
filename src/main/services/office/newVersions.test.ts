import { expect, test } from 'vitest';
import { sha256Of } from '../../utils/contentHash.ts';
import { createNewVersions } from './newVersions.ts';

const FILE_ID = `office_${'a'.repeat(24)}`;
const bytes = Buffer.from('the signed contract');

async function saveInto(current: {
  version?: number;
  kind?: string;
  sha256?: string;
  isLocked?: boolean;
  isOwn?: boolean;
}) {
  const { isLocked = false, isOwn = false, ...changes } = current;
  const held = new Set<string>();
  const committed: unknown[] = [];
  const versions = createNewVersions({
    leases: {
      async acquire(_fileId, holder) {
        if (isLocked) return { leaseToken: null, error: 'office_file_edit_locked', holderDisplayName: 'Joon' };
        held.add(holder);
        return { leaseToken: 'token', expiresAt: '' };
      },
      status: async () => ({ heldByCurrentUser: isOwn }),
      renew: async () => ({ ok: true }),
      release: async (_fileId, holder) => ({ ok: held.delete(holder) }),
    },
    api: {
      async post(path, body) {
        if (path.endsWith('/commit')) committed.push(body);
        const file = {
          id: FILE_ID,
          boardId: 'board',
          kind: 'docx',
          title: 'Contract',
          version: 4,
          sha256: '',
          ...changes,
        };
        return { success: true, file, puts: { file: { url: 'https://store/', headers: {} } } };
      },
    },
    fetchImpl: async () => new Response(),
    readPreview: async () => null,
  });
  const saved = await versions.save(FILE_ID, { kind: 'docx', bytes, baseVersion: 4 }).then(
    () => 'saved',
    (error) => error.code,
  );
  expect(held.size, 'leases that nobody releases').toBe(0);
  return { saved, committed };
}

test.each([
  ['the version that was edited', {}, 'saved', 1],
  ['the same content', { version: 5, sha256: await sha256Of(bytes) }, 'saved', 0],
  ['a newer version of a colleague', { version: 5 }, 'office_file_version_conflict', 0],
  ['a file of another type', { kind: 'hwpx' }, 'office_file_kind_different', 0],
  ['a file that a colleague is editing', { isLocked: true }, 'office_file_edit_locked', 0],
  ['a file that is open on another computer', { isLocked: true, isOwn: true }, 'office_file_own_lease', 0],
])('saves a new version over %s only if nothing is lost', async (_case, current, expected, count) => {
  const { saved, committed } = await saveInto(current);
  expect(saved).toBe(expected);
  expect(committed).toHaveLength(count);
  if (count) expect(committed[0]).toMatchObject({ expectedVersion: 4, leaseToken: 'token' });
});
