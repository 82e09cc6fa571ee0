/*
 * Tests how opening a file deals with the traces of an earlier run: a lock file next to a working
 * copy, and a lease that was never released. Both need the folder of an earlier session on the
 * disk, since its name is the session id with which a leftover lease can be claimed.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { bindAppPaths } from '../../utils/appPaths.ts';
import { createOpenOfficeFiles } from './openOfficeFiles.ts';

/** Creates the folder of a copy that an earlier run of the program has opened. */
function makeEarlierCopy(sessionId: string): string {
  const userDataFolder = mkdtempSync(join(tmpdir(), 'tarvexbrd-leases-'));
  onTestFinished(() => rmSync(userDataFolder, { recursive: true }));
  bindAppPaths({ userDataFolder, packaged: false, platform: 'linux' });
  const folder = join(userDataFolder, 'office-edit/office_1', sessionId);
  mkdirSync(folder, { recursive: true });
  return folder;
}

it('opens no second window for a file that is still open in LibreOffice after a restart', async () => {
  // An empty lock file names no profile of this program, so it counts as open without a check of
  // the editor's process.
  writeFileSync(join(makeEarlierCopy('earlier'), '.~lock.Contract.docx#'), '');
  const files = createOpenOfficeFiles({ leases: {} } as never);
  const opened = files.openFile('office_1', { page: {} as never, embed: false });
  await expect(opened).rejects.toMatchObject({ code: 'office_file_open_here' });
  expect(files.isAnyOpen()).toBe(false);
});

it.each([
  ['takes over the lease that a crash has left on this computer', 'crashed', 'token'],
  ['leaves the lease of another computer alone', 'elsewhere', null],
])('%s', async (_case, holder, leaseToken) => {
  makeEarlierCopy('crashed');
  let heldBy: string | null = holder;
  const { leases } = createOpenOfficeFiles({
    leases: {
      async acquire(_fileId: string, sessionId: string) {
        heldBy ??= sessionId;
        return { leaseToken: heldBy === sessionId ? 'token' : null };
      },
      async release() {
        heldBy = null;
        return { ok: true };
      },
      // The status is the same in both cases, so only the session id decides: 'crashed' matches
      // the folder and gets the token, 'elsewhere' matches no folder.
      status: async () => ({ heldByCurrentUser: true }),
    },
  } as never);
  expect(await leases.acquire('office_1', 'new')).toEqual({ leaseToken });
  expect(heldBy).toBe(leaseToken ? 'new' : holder);
});
