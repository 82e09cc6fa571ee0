/** Uploads and downloads the files of a tour's cloud copy. */
import { createHash, randomUUID } from 'node:crypto';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { MAX_TOUR_CLOUD_FILE_BYTES } from '../../../../shared/limits.ts';
import { slicesOf } from '../../../../shared/records/slices.ts';
import { sha256OfFile } from '../../../utils/contentHash.ts';
import { vrAssetOriginalWithExtension } from '../account/vrPaths.ts';
import { vrScopedLocalFileStorageService as files } from '../account/vrScopedLocalFileStorageService.ts';
import { extensionFromFileName, findAssetOriginalPath } from '../assets/vrImportAssetCopy.ts';
import { digestOf } from './vrSourceContent.ts';
import type { SourceTarget, UploadRight, VrSourceFamilyRules } from './vrSourceFamilies.ts';
import type { VrSourceAsset } from './vrTeamSourceClient.ts';

/** A file in the cloud copy. */
export interface StoredOriginal {
  remoteId: string;
  sha256: string;
}

const TRANSFERS_AT_ONCE = 2;
/** Signed URLs are valid for 60 seconds. */
const ADDRESS_LIFE_MS = 45_000;

type Family = Pick<VrSourceFamilyRules, 'client' | 'assetsPerRead'>;

/** Keys are local ids. Existing files are verified and not downloaded again. */
export async function downloadOriginals(
  { client, assetsPerRead }: Family,
  target: SourceTarget,
  localIds: ReadonlyMap<string, string>,
): Promise<Map<string, StoredOriginal>> {
  const originals = new Map<string, StoredOriginal>();
  const sign = async (assetIds: string[]) => {
    const { assets } = await client.readAssets({ ...target, assetIds });
    const isComplete =
      assets.length === assetIds.length && assetIds.every((id) => assets.some((a) => a.assetId === id));
    if (!isComplete) throw codedError(`vr_${client.family}_source_asset_receipt_invalid`);
    return assets;
  };

  for (const batch of slicesOf([...localIds.keys()], assetsPerRead)) {
    const signedAt = Date.now();
    await inPairs(await sign(batch), async (asset) => {
      const localId = localIds.get(asset.assetId) ?? '';
      if (!(await isStored(localId, asset))) {
        const isExpired = Date.now() - signedAt > ADDRESS_LIFE_MS;
        const [signed = asset] = isExpired ? await sign([asset.assetId]) : [];
        await download(client, localId, { ...asset, url: signed.url });
      }
      originals.set(localId, { remoteId: asset.assetId, sha256: asset.checksumSha256 });
    });
  }
  return originals;
}

async function isStored(localId: string, { sizeBytes, checksumSha256 }: VrSourceAsset): Promise<boolean> {
  const path = await findAssetOriginalPath(localId);
  return path !== null && (await files.stat(path)).size === sizeBytes && (await sha256OfFile(path)) === checksumSha256;
}

/** Downloads to a temporary file, so that the file appears only when it is complete. */
async function download(client: Family['client'], localId: string, asset: VrSourceAsset): Promise<void> {
  const path = vrAssetOriginalWithExtension(localId, asset.fileExt);
  const staging = `${path}.${randomUUID()}.part`;
  const hash = createHash('sha256');
  let size = 0;
  await files.ensureDir(files.dirname(path));
  const file = await files.open(staging, 'wx');
  try {
    await client.download(asset, async (piece) => {
      size += piece.length;
      if (size > asset.sizeBytes) throw codedError('vr_team_source_asset_size_invalid');
      hash.update(piece);
      await file.writeFile(piece);
    });
    if (hash.digest('hex') !== asset.checksumSha256) {
      throw codedError(`vr_${client.family}_source_asset_checksum_mismatch`);
    }
    await file.sync();
    await file.close();
    await files.rename(staging, path);
  } finally {
    await file.close().catch(() => {}); // The file is already closed if everything succeeded.
    await files.removeFile(staging);
  }
}

export interface Upload {
  target: SourceTarget;
  sessionId: string;
  right: UploadRight;
  localIds: readonly string[];
  /** Called after every file, so that files that were sent are not sent again if a later one fails. */
  onStored: (localId: string, original: StoredOriginal) => void;
  signal?: AbortSignal;
}

export async function uploadOriginals({ client }: Pick<Family, 'client'>, upload: Upload): Promise<void> {
  const { target, sessionId, right, localIds, onStored, signal } = upload;
  await inPairs(localIds, async (localId) => {
    signal?.throwIfAborted();
    const path = await findAssetOriginalPath(localId);
    if (!path) throw codedError('vr_asset_not_found', { assetId: localId });
    const { size: sizeBytes } = await files.stat(path);
    if (sizeBytes > MAX_TOUR_CLOUD_FILE_BYTES)
      throw codedError('vr_team_source_asset_size_invalid', { assetId: localId });
    const checksumSha256 = await sha256OfFile(path);
    // The same file always gets the same id, so an upload whose answer was lost is found again.
    const assetId = `vr_asset_${digestOf(localId, checksumSha256)}`;
    const request = { ...target, ...right, sessionId, assetId };
    const file = { checksumSha256, sizeBytes, fileExt: extensionFromFileName(path) };
    const prepared = await client.prepareAsset({ ...request, ...file, uploadId: randomUUID() });
    if (prepared.state === 'pending') {
      await client.put(prepared.put, await files.createReadStream(path), sizeBytes, signal);
      const confirmed = await client.confirmAsset({ ...request, uploadId: prepared.uploadId });
      if (confirmed.checksumSha256 !== checksumSha256) {
        throw codedError(`vr_${client.family}_source_asset_receipt_invalid`);
      }
    }
    onStored(localId, { remoteId: assetId, sha256: checksumSha256 });
  });
}

/** Runs two transfers at a time. After an error, it waits for the other transfer and then throws. */
async function inPairs<Item>(items: readonly Item[], transfer: (item: Item) => Promise<void>): Promise<void> {
  for (const pair of slicesOf(items, TRANSFERS_AT_ONCE)) {
    const results = await Promise.allSettled(pair.map(transfer));
    for (const result of results) if (result.status === 'rejected') throw result.reason;
  }
}
