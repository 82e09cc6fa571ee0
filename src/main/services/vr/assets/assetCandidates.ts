/**
 * Assets that no tour uses any more and that will be deleted. A candidate stores the time at which its folder was found
 * unused, and the state of the folder. If the folder changes, for example because of a new import, the waiting time
 * starts again.
 */
import type { Stats } from 'node:fs';
import { z } from 'zod';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { readExact } from '../../../../shared/records/exactRecord.ts';
import { readableTime } from '../../../../shared/records/shapes.ts';
import { createDurableFiles } from '../../../utils/durableFiles.ts';
import { isAssetId, vrRootDir } from '../account/vrPaths.ts';
import { vrScopedLocalFileStorageService as files } from '../account/vrScopedLocalFileStorageService.ts';

export interface AssetCandidate {
  assetId: string;
  unreferencedAt: number;
  directoryIdentity: DirectoryIdentity;
}

type DirectoryIdentity = z.output<typeof directoryIdentity>;

const directoryIdentity = z.strictObject({
  dev: z.number(),
  ino: z.number(),
  mtimeMs: z.number(),
  ctimeMs: z.number(),
});
const candidateManifest = z.object({
  version: z.literal(1),
  assetId: z.custom<string>(isAssetId),
  unreferencedAt: readableTime,
  directoryIdentity,
});

const durableFiles = createDurableFiles(files);

export const gcFolder = (name: 'candidates' | 'trash') => files.join(vrRootDir(), 'vr-local-asset-gc', name);
const candidateFolder = (assetId: string) => files.join(gcFolder('candidates'), assetId);
const manifestPath = (assetId: string) => files.join(candidateFolder(assetId), 'manifest.json');

/** `damaged` lists candidates with an unreadable manifest. Their assets are kept until a tour uses them again. */
export async function readCandidates(): Promise<{ candidates: Map<string, AssetCandidate>; damaged: string[] }> {
  const candidates = new Map<string, AssetCandidate>();
  const damaged: string[] = [];
  await files.ensureDir(gcFolder('candidates'));
  for (const assetId of (await files.readDir(gcFolder('candidates'))).filter(isAssetId)) {
    // After a crash, the folder may exist without its manifest. The asset is not a candidate then.
    if (!(await files.exists(manifestPath(assetId)))) continue;
    try {
      const stored = readExact(candidateManifest, await files.readJson(manifestPath(assetId)), manifestInvalid);
      if (stored.assetId !== assetId) throw manifestInvalid();
      candidates.set(assetId, { ...stored, unreferencedAt: Date.parse(stored.unreferencedAt) });
    } catch (error) {
      if (codeOf(error) !== codeOf(manifestInvalid())) throw error;
      damaged.push(assetId);
    }
  }
  return { candidates, damaged };
}

export async function writeCandidate(assetId: string, folder: Stats, unreferencedAt: number): Promise<AssetCandidate> {
  const identity = identityOf(folder);
  const manifest = {
    version: 1,
    assetId,
    unreferencedAt: new Date(unreferencedAt).toISOString(),
    directoryIdentity: identity,
  };
  await files.ensureDir(candidateFolder(assetId));
  await durableFiles.replace(manifestPath(assetId), JSON.stringify(manifest, null, 2));
  return { assetId, unreferencedAt, directoryIdentity: identity };
}

export async function removeCandidate(assetId: string): Promise<void> {
  await files.removeDir(candidateFolder(assetId));
}

/** Ignores the device number. Some drives get another one at every restart, so the waiting time would never end. */
export function hasChanged({ directoryIdentity: noted }: AssetCandidate, folder: Stats): boolean {
  const { ino, mtimeMs, ctimeMs } = folder;
  return ino !== noted.ino || mtimeMs !== noted.mtimeMs || ctimeMs !== noted.ctimeMs;
}

function identityOf({ dev, ino, mtimeMs, ctimeMs }: Stats): DirectoryIdentity {
  return { dev, ino, mtimeMs, ctimeMs };
}

function manifestInvalid(): Error {
  return codedError('vr_local_asset_gc_manifest_invalid');
}
