import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { bindAppPaths } from '../../utils/appPaths.ts';
import { sha256Of } from '../../utils/contentHash.ts';
import { createNewVersions } from './newVersions.ts';
import { workingCopy } from './workingCopies.ts';

const FILE_ID = `office_${'a'.repeat(24)}`;
/** A spreadsheet that the user has protected with a password. */
const bytes = Buffer.concat([Buffer.from('d0cf11e0a1b11ae1', 'hex'), Buffer.from('EncryptedPackage', 'utf16le')]);

async function uploadEdits(current: { version?: number; sha256?: string; isLocked?: boolean; isOwn?: boolean }) {
  const userDataFolder = fs.mkdtempSync(path.join(os.tmpdir(), 'new-versions-'));
  onTestFinished(() => fs.rmSync(userDataFolder, { recursive: true }));
  bindAppPaths({ userDataFolder, packaged: false, platform: 'linux' });
  const copy = workingCopy(FILE_ID, 'session', 'mina');
  copy.name('Estimate.xlsx', 'board');
  await copy.writeCopy(bytes);
  await copy.noteSynced('fingerprint-before-the-edits', 4);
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
          kind: 'xlsx',
          title: 'Estimate',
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
  const saved = await versions.uploadEdits('mina', FILE_ID).then(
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
  ['a file that a colleague is editing', { isLocked: true }, 'office_file_edit_locked', 0],
  ['a file that is open on another computer', { isLocked: true, isOwn: true }, 'office_file_own_lease', 0],
])('uploads edits over %s only if nothing is lost', async (_case, current, expected, count) => {
  const { saved, committed } = await uploadEdits(current);
  expect(saved).toBe(expected);
  expect(committed).toHaveLength(count);
  if (count) expect(committed[0]).toMatchObject({ expectedVersion: 4, leaseToken: 'token' });
});
