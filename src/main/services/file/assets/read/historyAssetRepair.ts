/** Restores the local files that belong to a history entry. */
import { textOf } from '../../../../../shared/records/looseValues.ts';
import {
  type AssetReference,
  collectHistoryAssetReferences,
} from '../../../assetLifecycle/assetReferenceCollectors.ts';
import { repairAssetCache as repairAsset } from './assetHealthRepairService.ts';
import { type AssetCacheRepairResult, type AssetRepairStatus, repairResult } from './assetRepairResult.ts';

/**
 * `historyEntry` wins over `entry`, which is used if the first is null or undefined.
 */
export interface HistoryRepairInput {
  historyEntry?: unknown;
  entry?: unknown;
  forceRepair?: boolean;
  repairSource?: string | null;
}

type RepairReference = Record<'refType' | 'refId' | 'historyId' | 'boardId' | 'nodeId', string | null>;
type ReferencedRepair = AssetCacheRepairResult & { references: RepairReference[] };

/**
 * The counts cover selected statuses, so they need not add up to `total`. A result with
 * `no_remote_session`, for example, appears only in `total` and `results`.
 */
export interface HistoryAssetCacheRepairResult {
  ok: boolean;
  status: 'history_asset_cache_checked';
  historyId: string | null;
  total: number;
  /**
   * Counts the `repaired` flag, not the status: an asset that was downloaded although its local
   * file existed is not included.
   */
  repaired: number;
  localAvailable: number;
  remoteMissing: number;
  brokenReference: number;
  remoteUnavailable: number;
  cacheWriteFailed: number;
  results: ReferencedRepair[];
}

/** Repairs one asset after another: a history is long, and a board's images must not have to wait for it. */
export async function repairHistoryAssetCache(
  input: HistoryRepairInput,
  repairAssetCache = repairAsset,
): Promise<HistoryAssetCacheRepairResult | AssetCacheRepairResult> {
  const entry = input.historyEntry ?? input.entry;
  if (typeof entry !== 'object' || entry === null) {
    return repairResult('missing_history_entry', { reason: 'missing_history_entry' });
  }
  const { id, historyId: otherId } = entry as { id?: unknown; historyId?: unknown };
  // An empty text also falls through, first to the other id and then to null.
  const historyId = textOf(id) || textOf(otherId) || null;
  const results: ReferencedRepair[] = [];
  // Grouping makes each asset cost one repair, however often the entry uses it. If three nodes
  // show the same image, it is repaired once, `total` rises by one and the result lists three
  // references.
  for (const [assetId, found] of Map.groupBy(collectHistoryAssetReferences(entry), (reference) => reference.assetId)) {
    const references = found.map(repairReference);
    const repairSource = input.repairSource || 'history_asset';
    const forceRepair = input.forceRepair === true;
    // A rejection is not caught here: it ends the loop, and the results collected so far are lost.
    // Failures that should just be counted must arrive as results.
    const result = await repairAssetCache({ assetId, forceRepair, historyId, references, repairSource });
    results.push({ ...result, references });
  }
  const countOf = (status: AssetRepairStatus) => results.filter((result) => result.status === status).length;
  // An entry without assets gives `ok: true` with a total of 0, because `every` is true for an
  // empty list.
  return {
    ok: results.every(({ ok }) => ok),
    status: 'history_asset_cache_checked',
    historyId,
    total: results.length,
    repaired: results.filter(({ repaired }) => repaired).length,
    localAvailable: countOf('local_available'),
    remoteMissing: countOf('remote_missing'),
    brokenReference: countOf('broken_reference'),
    remoteUnavailable: countOf('remote_unavailable'),
    cacheWriteFailed: countOf('cache_write_failed'),
    results,
  };
}

/**
 * Turns undefined into null, so that the keys survive conversion to JSON.
 */
function repairReference({ refType, refId, historyId, boardId, nodeId }: AssetReference): RepairReference {
  return { refType, refId, historyId: historyId ?? null, boardId: boardId ?? null, nodeId: nodeId ?? null };
}
