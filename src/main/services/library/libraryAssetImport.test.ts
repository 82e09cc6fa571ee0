/*
 * These tests run the import with real preparation and account checks and replace just the last
 * step, the upload, to see which format reaches the server. Each row gives an extension and some
 * bytes, and the import must name the format of the bytes where it can recognize one and keep the
 * extension for models. The hooks give each row its own data folder and signed-in user, since the
 * import refuses to run for another account.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { bindAppPaths } from '../../utils/appPaths.ts';
import { plainPicture } from '../file/assets/images/testPictures.ts';
import { uploadAssetThroughServer } from '../file/assets/upload/assetServerUpload.ts';
import { importLibraryAsset } from './libraryAssetImport.ts';
import { extToMime } from './libraryFiles.ts';

// The mocked answer must carry an assetObjectId, because the import throws when none comes back.
vi.mock('../file/assets/upload/assetServerUpload.ts', () => ({
  uploadAssetThroughServer: vi.fn(async () => ({ assetObjectId: 'stored', existingAsset: true })),
}));

const MINA = '00000000-0000-4000-8000-000000000001';

let folder: string;
beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'library-import-'));
  bindAppPaths({ userDataFolder: folder, packaged: false, platform: 'linux' });
  authSessionProvider.setCurrentSession({ user: { id: MINA } } as never);
});
afterEach(() => {
  authSessionProvider.clearCurrentSession();
  fs.rmSync(folder, { recursive: true });
});

// The last row holds WebP bytes under the name ".jpg", so trusting the extension would report
// "jpg".
test.each([
  ['.fbx', Buffer.from('a chair'), { ext: 'fbx', mimeType: 'application/octet-stream' }],
  ['.obj', Buffer.from('a chair'), { ext: 'obj', mimeType: 'application/octet-stream' }],
  ['.jpg', plainPicture().webp().toBuffer(), { ext: 'webp', mimeType: 'image/webp' }],
])('uploads a %s file in its real format', async (ext, content, uploaded) => {
  const buffer = new Uint8Array(await content);
  const request = { expectedUserId: MINA, expectedAccountScope: { userId: MINA } };
  const read = async () => ({ success: true as const, ext, mimeType: extToMime(ext), buffer, size: buffer.length });
  await importLibraryAsset(request as never, MINA, read as never);
  expect(uploadAssetThroughServer).toHaveBeenLastCalledWith(expect.objectContaining(uploaded));
});
