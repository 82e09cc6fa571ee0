/**
 * Deletes the files of assets that no tour of the account uses any more. An asset first becomes a candidate, and only a
 * later start deletes it. If any tour can't be read, nothing is marked or deleted, because that tour may use any asset.
 */
import { randomBytes } from 'node:crypto';
import type { Stats } from 'node:fs';
import { codedError, codeOf } from '../../../../shared/errors/codedError.ts';
import { assertAssetId, isAssetId, isProjectId, vrAssetDir, vrAssetRoot, vrProjectRoot } from '../account/vrPaths.ts';
import { vrScopedLocalFileStorageService as files } from '../account/vrScopedLocalFileStorageService.ts';
import { readProjectStrictly } from '../projects/vrProjectFile.ts';
import { collectImportedProjectAssetIds } from '../projects/vrProjectReferences.ts';
import {
  type AssetCandidate,
  gcFolder,
  hasChanged,
  readCandidates,
  removeCandidate,
  writeCandidate,
} from './assetCandidates.ts';

export interface VrLocalAssetGcParts {
  /** Returns assets that an unfinished publication still needs, even if no tour uses them any more. */
  listPinnedAssetIds: () => Promise<readonly string[]>;
}

export interface VrLocalAssetGcResult {
  deletedCount: number;
  scheduledCount: number;
  failures: { name: string; code: string }[];
}

export type VrLocalAssetGc = ReturnType<typeof createVrLocalAssetGc>;

const DEFAULT_GRACE_MS = 24 * 60 * 60 * 1000;
// A large backlog is distributed over several starts.
const MAX_SCHEDULE_PER_STARTUP = 512;
const MAX_DELETE_PER_STARTUP = 128;
const MAX_TRASH_CLEANUP_PER_STARTUP = 128;
const TRASH_NAME = /^vr_asset_[\w-]+\.[0-9a-f]{32}$/;

/**
 * Call both operations inside the project mutation queue, so that no tour is saved between the check and the deletion.
 */
export function createVrLocalAssetGc({ listPinnedAssetIds }: VrLocalAssetGcParts) {
  async function collectReachableAssetIds(): Promise<Set<string>> {
    const reachable = new Set<string>();
    await files.ensureDir(vrProjectRoot());
    for (const projectId of (await files.readDir(vrProjectRoot())).filter(isProjectId)) {
      const project = await readProjectStrictly(projectId);
      for (const assetId of collectImportedProjectAssetIds(project)) reachable.add(assetId);
    }
    for (const assetId of await listPinnedAssetIds()) reachable.add(assertAssetId(assetId));
    return reachable;
  }

  return {
    /** For assets that a tour has stopped using. Those that another tour uses are ignored. */
    async scheduleUnreferencedVrAssetsExclusive(assetIds: readonly string[]): Promise<void> {
      if (assetIds.length === 0) return;
      const reachable = await collectReachableAssetIds();
      const { candidates, damaged } = await readCandidates();
      for (const assetId of new Set(assetIds)) {
        if (reachable.has(assetId)) await removeCandidate(assetId);
        else if (!candidates.has(assetId) && !damaged.includes(assetId)) await markUnreferenced(assetId);
      }
    },

    /**
     * Run this before anything of the account is opened, because a file that is about to be used must not be deleted.
     */
    async runStartupVrLocalAssetGcExclusive(): Promise<VrLocalAssetGcResult> {
      const now = Date.now();
      const failures = await emptyTrash();
      const reachable = await collectReachableAssetIds();
      const folders = await listAssetFolders();
      const { candidates, damaged } = await readCandidates();
      failures.push(...damaged.map((name) => ({ name, code: 'vr_local_asset_gc_manifest_invalid' })));

      const unmarked = [...folders].filter(
        ([assetId]) => !reachable.has(assetId) && !candidates.has(assetId) && !damaged.includes(assetId),
      );
      const scheduled = unmarked.slice(0, MAX_SCHEDULE_PER_STARTUP);
      for (const [assetId, folder] of scheduled) await writeCandidate(assetId, folder, now);

      const due: AssetCandidate[] = [];
      for (const candidate of candidates.values()) {
        const folder = folders.get(candidate.assetId);
        if (!folder || reachable.has(candidate.assetId)) await removeCandidate(candidate.assetId);
        else if (hasChanged(candidate, folder)) await writeCandidate(candidate.assetId, folder, now);
        else if (now - candidate.unreferencedAt >= DEFAULT_GRACE_MS) due.push(candidate);
      }
      due.sort((one, other) => one.unreferencedAt - other.unreferencedAt);

      let deletedCount = 0;
      for (const { assetId } of due.slice(0, MAX_DELETE_PER_STARTUP)) {
        try {
          await removeAsset(assetId);
          deletedCount += 1;
        } catch (error) {
          failures.push({ name: assetId, code: codeOf(error) ?? 'vr_local_asset_gc_delete_failed' });
        }
      }
      return { deletedCount, scheduledCount: scheduled.length, failures };
    },
  };
}

async function markUnreferenced(assetId: string): Promise<void> {
  const folder = await files.lstat(vrAssetDir(assetId)).catch((error) => {
    if (codeOf(error) === 'ENOENT') return null;
    throw error;
  });
  if (folder) await writeCandidate(assetId, folder, Date.now());
}

async function listAssetFolders(): Promise<Map<string, Stats>> {
  const folders = new Map<string, Stats>();
  await files.ensureDir(vrAssetRoot());
  for (const assetId of (await files.readDir(vrAssetRoot())).filter(isAssetId)) {
    const folder = await files.lstat(vrAssetDir(assetId));
    if (!folder.isDirectory()) throw codedError(`vr_local_asset_gc_asset_dir_unsafe:${assetId}`);
    folders.set(assetId, folder);
  }
  return folders;
}

/** Moves the asset away with a single rename, so that a crash never leaves a part of it. */
async function removeAsset(assetId: string): Promise<void> {
  const trashed = files.join(gcFolder('trash'), `${assetId}.${randomBytes(16).toString('hex')}`);
  await files.rename(vrAssetDir(assetId), trashed);
  await removeCandidate(assetId);
  await files.removeDir(trashed);
}

async function emptyTrash(): Promise<VrLocalAssetGcResult['failures']> {
  const failures: VrLocalAssetGcResult['failures'] = [];
  await files.ensureDir(gcFolder('trash'));
  const entries = await files.readDir(gcFolder('trash'), { withFileTypes: true });
  const names = entries.filter((entry) => entry.isDirectory() && TRASH_NAME.test(entry.name)).map(({ name }) => name);
  for (const name of names.slice(0, MAX_TRASH_CLEANUP_PER_STARTUP)) {
    try {
      await files.removeDir(files.join(gcFolder('trash'), name));
    } catch (error) {
      failures.push({ name, code: codeOf(error) ?? 'vr_local_asset_gc_trash_cleanup_failed' });
    }
  }
  return failures;
}
