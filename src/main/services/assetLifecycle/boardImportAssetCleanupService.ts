/**
 * Handles objects that an interrupted import or save left in storage. An object may be deleted only after confirming
 * that it belongs to the user and is unused. The desktop program can't confirm that, so all objects are kept.
 */

import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { firstPresent, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { type AssetLifecycleRepository, assetLifecycleRepository } from './assetLifecycleRepository.ts';

export const MAX_BOARD_IMPORT_ASSET_CLEANUP_ITEMS = 100;

interface ExactAsset {
  assetObjectId: string;
  assetId: string;
}

export type AbortedImportItem = ExactAsset &
  ({ status: 'protected_identity' } | { status: 'failed_closed'; reason: string });

export interface AbortedImportCleanupResult {
  ok: boolean;
  scheduled: number;
  protected: number;
  failed: number;
  /** Undefined if there was nothing to do. */
  items?: AbortedImportItem[];
}

export type AbortedImportCleanupAnswer =
  AbortedImportCleanupResult | { ok: false; scheduled: 0; reason: 'missing_user' | 'invalid_exact_assets' };

export async function scheduleAbortedBoardImportAssets(
  input: { userId?: unknown; user_id?: unknown; assets: unknown },
  {
    findAssetObjectById = assetLifecycleRepository.findAssetObjectById,
    assertAccountCurrent = () => {},
  }: {
    findAssetObjectById?: AssetLifecycleRepository['findAssetObjectById'];
    /** Throws if the account has changed. The remaining objects are then not touched. */
    assertAccountCurrent?: () => void;
  } = {},
): Promise<AbortedImportCleanupAnswer> {
  const assets = normalizeExactAssets(input.assets);
  if (!textOf(firstPresent(input.userId, input.user_id))) return { ok: false, scheduled: 0, reason: 'missing_user' };
  if (!assets) return { ok: false, scheduled: 0, reason: 'invalid_exact_assets' };
  if (assets.length === 0) return { ok: true, scheduled: 0, protected: 0, failed: 0 };

  const items: AbortedImportItem[] = [];
  for (const asset of assets) {
    try {
      assertAccountCurrent();
      await findAssetObjectById(asset);
      assertAccountCurrent();
      items.push({ ...asset, status: 'protected_identity' });
    } catch (error) {
      const reason = (codeOf(error) ?? messageOf(error)).trim() || 'unknown';
      items.push({ ...asset, status: 'failed_closed', reason });
    }
  }
  const failed = items.filter(({ status }) => status === 'failed_closed').length;
  return { ok: failed === 0, scheduled: 0, protected: items.length - failed, failed, items };
}

/** Returns null if any asset lacks one of its ids, so that none is touched. */
function normalizeExactAssets(value: unknown): ExactAsset[] | null {
  if (!Array.isArray(value) || value.length > MAX_BOARD_IMPORT_ASSET_CLEANUP_ITEMS) return null;
  const assets = value.map(recordOf).map((asset) => ({
    assetObjectId: textOf(firstPresent(asset.assetObjectId, asset.asset_object_id)),
    assetId: textOf(firstPresent(asset.assetId, asset.asset_id)),
  }));
  if (assets.some(({ assetObjectId, assetId }) => !assetObjectId || !assetId)) return null;
  return [...new Map(assets.map((asset) => [`${asset.assetObjectId}\n${asset.assetId}`, asset])).values()];
}
