/*
 * Runs the asset reader on a real temporary folder with a fake client, and checks that a damaged
 * local file is replaced only by bytes that match the asset id. One reader serves all three reads,
 * so what it remembers from one read affects the next.
 */
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { authSessionProvider } from '../../../../supabase/auth/authSessionProvider.ts';
import { bindAppPaths, PATHS } from '../../../../utils/appPaths.ts';
import { saveAssetOwner } from '../assetOwners.ts';
import { createAssetReader } from './assetHealthRepairService.ts';

const MINA = '00000000-0000-4000-8000-000000000001';
const INTACT = Buffer.from('intact');
/**
 * The id must be the hash of the intact bytes, because the reader compares contents only for ids
 * in SHA-256 form.
 */
const ASSET = createHash('sha256').update(INTACT).digest('hex');

let folder: string;

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'asset-reader-'));
  bindAppPaths({ userDataFolder: folder, packaged: false, platform: 'linux' });
  authSessionProvider.setCurrentSession({ user: { id: MINA } } as never);
});
afterEach(() => {
  authSessionProvider.clearCurrentSession();
  vi.restoreAllMocks();
  fs.rmSync(folder, { recursive: true });
});

it('asks the server for a damaged image until an intact copy is stored', async () => {
  await saveAssetOwner(MINA, ASSET);
  const file = path.join(PATHS.ASSET_DIR(), `${ASSET}.png`);
  fs.writeFileSync(file, 'damaged');
  // One entry is used per request: the first does not match the id, the second does.
  const downloads = [Buffer.from('damaged on the way'), INTACT];
  const reader = createAssetReader({
    client: {
      async readAsset() {
        const buffer = new Uint8Array(downloads.shift() ?? []);
        return {
          ok: true,
          buffer,
          contentType: 'image/png',
          fileExt: 'png',
          size: buffer.length,
          contentAddressed: true,
        };
      },
    },
  });
  const read = () => reader.resolveAssetForRead({ assetId: ASSET });
  // This status is not remembered as a missing asset, so the next read asks the server again at
  // once.
  expect(await read()).toMatchObject({ status: 'cache_write_failed' });
  expect(await read()).toMatchObject({ status: 'repaired_from_remote' });
  expect(fs.readFileSync(file)).toEqual(INTACT);
  // No download is left, so this status shows that the stored file was used.
  expect(await read()).toMatchObject({ status: 'local_available' });
});
