/** Compares a local tour with its cloud copy. They use different ids for their files and are otherwise identical. */
import { createHash } from 'node:crypto';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { SOURCE_ASSET_ID } from '../../../../shared/vr/cloudSources.ts';
import type { VrProject, VrSourceBinding } from '../../../../shared/vr/model.ts';
import { isObject } from '../../../../shared/vr/values.ts';

/** All fields that contain the id of a file. */
const ASSET_KEY = /assetid$/i;

/** Returns a copy in which the ids of all files are replaced. */
export function mapAssets(value: unknown, change: (assetId: string) => string): unknown {
  if (Array.isArray(value)) return value.map((item) => mapAssets(item, change));
  if (!isObject(value)) return value;
  const members = Object.entries(value).map(([key, member]) => {
    const isAsset = ASSET_KEY.test(key) && typeof member === 'string' && member !== '';
    return [key, isAsset ? change(requireAssetId(member)) : mapAssets(member, change)] as const;
  });
  return Object.fromEntries(members);
}

export function assetIdsOf(project: unknown): string[] {
  const ids = new Set<string>();
  mapAssets(project, (assetId) => {
    ids.add(assetId);
    return assetId;
  });
  return [...ids];
}

function requireAssetId(value: string): string {
  if (!SOURCE_ASSET_ID.test(value)) throw codedError('vr_team_source_asset_id_invalid');
  return value;
}

type HashedProject = Readonly<Partial<Record<'teamSource' | 'personalSource' | 'updatedAt', unknown>>>;

/** Hashes the content without the binding and the time of the last write. */
export function contentHash({ teamSource, personalSource, updatedAt, ...content }: HashedProject): string {
  return digestOf(JSON.stringify(sorted(content)));
}

function sorted(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(sorted);
  if (!isObject(value)) return value;
  const copy: Record<string, unknown> = {};
  for (const key of Object.keys(value).sort()) {
    // A normal assignment to "__proto__" would not create a key.
    if (key === '__proto__') Object.defineProperty(copy, key, { value: sorted(value[key]), enumerable: true });
    else copy[key] = sorted(value[key]);
  }
  return copy;
}

/** Returns lower-case hexadecimal. The parts are separated, so that different parts never give the same digest. */
export function digestOf(...parts: readonly string[]): string {
  return createHash('sha256').update(parts.join('\0')).digest('hex');
}

/**
 * - `same`: only the revision must be stored.
 * - `outdated`: the cloud copy replaces the local one, which has no unsaved edits.
 * - `edited`: the local edits are based on the current cloud revision and can be saved.
 * - `conflict`: both have changed, and the user must decide.
 */
export type LocalCopyState = 'same' | 'outdated' | 'edited' | 'conflict';

export function compareWithSource(
  local: VrProject,
  binding: VrSourceBinding | null,
  source: { project: VrProject; revision: number },
): LocalCopyState {
  const hash = contentHash(local);
  const sourceHash = contentHash(source.project);
  if (hash === sourceHash || contentHash(mergeFiles(local, binding)) === sourceHash) return 'same';
  // Nothing was ever saved to this cloud copy, for example because the previous one was deleted. It must not replace
  // the local tour with an empty one.
  if (source.revision === 0) return 'edited';
  // The program ended after its save had reached the cloud, but before the answer arrived.
  if (sourceHash === binding?.sentContentHash) return 'edited';
  if (hash === binding?.savedContentHash) return 'outdated';
  if (source.revision === binding?.revision) return 'edited';
  return differsOnlyInOpenType(local, binding) ? 'outdated' : 'conflict';
}

/** A photo that was added on two computers is one file in the cloud, but has two ids here. Only the last one is kept. */
function mergeFiles(local: VrProject, binding: VrSourceBinding | null): HashedProject {
  const remoteIds = new Map(Object.entries(binding?.assetIds ?? {}));
  const localIds = new Map([...remoteIds].map(([localId, remoteId]) => [remoteId, localId]));
  if (localIds.size === remoteIds.size) return local;
  return mapAssets(local, (id) => localIds.get(remoteIds.get(id) ?? '') ?? id) as HashedProject;
}

/**
 * Returns whether the cloud copy has all edits of the stored tour. `project` is its normalized form: an update of the
 * program can normalize tours differently, which is not an edit.
 */
export function isSynced(stored: object, project: VrProject, binding: VrSourceBinding): boolean {
  return contentHash(stored) === binding.savedContentHash || differsOnlyInOpenType(project, binding);
}

/** A user who was offline and only looked at another type has no edits to lose, and need not choose a version. */
export function differsOnlyInOpenType(local: VrProject, binding: VrSourceBinding | null): boolean {
  const versions = local.types.map(({ id }): VrProject => ({ ...local, activeTypeId: id }));
  return versions.some((version) => contentHash(version) === binding?.savedContentHash);
}
