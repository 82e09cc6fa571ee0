import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { bindAppPaths } from '../../utils/appPaths.ts';
import { createOpenOfficeFiles } from './openOfficeFiles.ts';

it.each([
  ['takes over the lease that a crash has left on this computer', 'crashed', 'token'],
  ['leaves the lease of another computer alone', 'elsewhere', null],
])('%s', async (_case, holder, leaseToken) => {
  const userDataFolder = mkdtempSync(join(tmpdir(), 'tarvexbrd-leases-'));
  onTestFinished(() => rmSync(userDataFolder, { recursive: true }));
  bindAppPaths({ userDataFolder, packaged: false, platform: 'linux' });
  mkdirSync(join(userDataFolder, 'office-edit/office_1/crashed'), { recursive: true });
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
      status: async () => ({ heldByCurrentUser: true }),
    },
  } as never);
  expect(await leases.acquire('office_1', 'new')).toEqual({ leaseToken });
  expect(heldBy).toBe(leaseToken ? 'new' : holder);
});
