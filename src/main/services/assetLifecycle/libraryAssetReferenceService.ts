/**
 * Writes one reference for each item of the local library that has an asset. Callers log the ones that could not be
 * written.
 */

import { LOCAL_LIBRARY_ITEM_REF_TYPE, USER_ASSET_SCOPE } from '../../../shared/assets/assetReferenceTypes.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import { assetLifecycleRepository as repository } from './assetLifecycleRepository.ts';
import {
  type AssetReference,
  buildLocalLibraryRefId,
  collectLocalLibraryAssetReferences,
} from './assetReferenceCollectors.ts';

const REF_TYPES = [LOCAL_LIBRARY_ITEM_REF_TYPE] as const;
/**
 * Base for the results below. It is spread first, so that fields listed after it, such as total
 * and failed, replace the zeros.
 */
const NOTHING_WRITTEN = { total: 0, inserted: 0, skippedMissingObject: 0, failed: 0 } as const;

/**
 * Runs in two steps that must stay in this order: references are written, then the active ones are
 * listed. The result is ok when both steps are.
 */
export async function syncLocalLibraryAssetReferences(library: { userId: unknown; items: unknown }) {
  const userId = textOf(library.userId);
  if (!userId) return { ok: false, skipped: true, reason: 'missing_user_id' } as const;
  // An empty library is not an error: the collector has nothing to return, the write step reports
  // ok, and the listing still runs.
  const upsert = await upsertExistingUserAssetReferences(userId, collectLocalLibraryAssetReferences(library.items));
  // After a failed write, the active references would not match the library, so they are not read
  // and a placeholder with ok: false takes their place.
  const stale = upsert.ok
    ? await repository.listActiveReferencesByContext({ userId, refTypes: REF_TYPES })
    : ({ ok: false, skipped: true, reason: 'upsert_failed_stale_cleanup_skipped' } as const);
  return { ok: upsert.ok && stale.ok, upsert, stale };
}

/**
 * A missing user or an item without an asset counts as a successful skip here, while the sync of
 * the whole library reports a missing user with ok: false.
 */
export async function upsertLocalLibraryItemAssetReference(library: { userId: unknown; item: unknown }) {
  const userId = textOf(library.userId);
  const references = collectLocalLibraryAssetReferences([library.item]);
  if (!userId || references.length === 0) return { ok: true, ...NOTHING_WRITTEN, skipped: true } as const;
  return upsertExistingUserAssetReferences(userId, references);
}

/**
 * Needs the item's id and not the item, so it can be called after the item is gone from the
 * library.
 */
export async function softDeleteLocalLibraryItemAssetReference(library: { userId: unknown; itemId: unknown }) {
  const userId = textOf(library.userId);
  const refId = buildLocalLibraryRefId(library.itemId);
  if (!userId || !refId) return { ok: true, count: 0, skipped: true } as const;
  return repository.softDeleteReferencesByContext({ userId, refId, refTypes: REF_TYPES });
}

/** If the lookup is impossible, every reference fails. This differs from pages, where the step is skipped. */
async function upsertExistingUserAssetReferences(userId: string, references: readonly AssetReference[]) {
  // Returns before the lookup, so that it is not called with an empty list of ids.
  if (references.length === 0) return { ok: true, ...NOTHING_WRITTEN } as const;
  const assetIds = references.map(({ assetId }) => assetId);
  const { reason } = await repository.findAssetObjectsByAssetIds({ userId, assetIds, storageScope: USER_ASSET_SCOPE });
  // With three references this gives total 3, failed 3 and inserted 0, together with the reason
  // from the lookup.
  return { ok: false, ...NOTHING_WRITTEN, total: references.length, failed: references.length, reason } as const;
}
