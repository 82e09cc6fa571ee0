/** Compares a tour on this computer with its cloud copy. The two name their files differently and are otherwise the same. */
import { createHash } from 'node:crypto';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { SOURCE_ASSET_ID } from '../../../../shared/vr/cloudSources.ts';
import type { VrProject, VrSourceBinding } from '../../../../shared/vr/model.ts';
import { isRecord } from '../../../../shared/vr/values.ts';

/** Whatever names a file, anywhere in a tour. */
const ASSET_KEY = /assetid$/i;

/** A copy in which every file has another name. */
export function mapAssets(value: unknown, change: (assetId: string) => string): unknown {
  if (Array.isArray(value)) return value.map((item) => mapAssets(item, change));
  if (!isRecord(value)) return value;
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

/** Of what the author made: neither the binding nor the time of the last write counts. */
export function contentHash({ teamSource, personalSource, updatedAt, ...content }: VrProject): string {
  return digestOf(JSON.stringify(sorted(content)));
}

function sorted(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(sorted);
  if (!isRecord(value)) return value;
  const copy: Record<string, unknown> = {};
  for (const key of Object.keys(value).sort()) {
    // An assignment to "__proto__" would be lost.
    if (key === '__proto__') Object.defineProperty(copy, key, { value: sorted(value[key]), enumerable: true });
    else copy[key] = sorted(value[key]);
  }
  return copy;
}

/** Lower-case hexadecimal; the parts can't run into each other. */
export function digestOf(...parts: readonly string[]): string {
  return createHash('sha256').update(parts.join('\0')).digest('hex');
}

/**
 * - `same`: nothing to do but to note the revision.
 * - `outdated`: the cloud copy replaces the local one, which has no edits of its own.
 * - `edited`: the local edits were made from the revision that the cloud still has, and can be saved.
 * - `conflict`: both have changed. The user decides.
 */
export type LocalCopyState = 'same' | 'outdated' | 'edited' | 'conflict';

export function compareWithSource(
  local: VrProject,
  binding: VrSourceBinding | null,
  source: { project: VrProject; revision: number },
): LocalCopyState {
  const hash = contentHash(local);
  const sourceHash = contentHash(source.project);
  if (hash === sourceHash) return 'same';
  // Nothing was ever saved to this cloud copy, for example because the earlier one was deleted. It must not empty the tour.
  if (source.revision === 0) return 'edited';
  // The program ended after its save had reached the cloud, and before it heard of that.
  if (sourceHash === binding?.sentContentHash) return 'edited';
  if (hash === binding?.savedContentHash) return 'outdated';
  return source.revision === binding?.revision ? 'edited' : 'conflict';
}
