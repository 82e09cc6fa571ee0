/** Decides which results of reading an asset are written to the maintenance log. */

import { messageOf } from '../../../shared/errors/codedError.ts';
import { firstPresent, type LooseRecord, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import {
  type AssetCacheRepairLogRecord,
  assetCacheMaintenanceLogRepository,
} from './assetCacheMaintenanceLogRepository.ts';

/**
 * The source of requests that only display an image. Requests with another source are logged
 * whatever the status is.
 */
const ASSET_LOAD_SOURCE = 'asset_load';
/** Normal results of displaying an image, which are not logged. */
export const SILENT_ASSET_LOAD_STATUSES: readonly unknown[] = Object.freeze([
  'local_available',
  'missing_asset_id',
  'no_remote_session',
  'repaired_from_remote',
]);

/** Several requests may share one read. Only the first one that wants a log line writes it. Returns the result. */
export async function finishRepair<Result extends object>(
  inputOrInputs: object | readonly object[],
  result: Result,
  { recordRepairLog = assetCacheMaintenanceLogRepository.recordAssetCacheRepairLog } = {},
): Promise<Result> {
  const outcome = recordOf(result);
  const inputs = Array.isArray(inputOrInputs) ? inputOrInputs.map(recordOf) : [recordOf(inputOrInputs)];
  // For a file repaired from the server, [asset_load, history_asset] logs the second input, since
  // the status is silent for the first. With a status outside the silent list, the first input
  // would be logged.
  const logged = inputs.find(
    (input) => sourceOf(input) !== ASSET_LOAD_SOURCE || !SILENT_ASSET_LOAD_STATUSES.includes(outcome.status),
  );
  if (!logged) return result;
  // The building of the record is inside the block too, so neither it nor the database can turn a
  // finished read into a failed one.
  try {
    recordRepairLog(logRecordOf(logged, outcome));
  } catch (error) {
    console.warn('[asset-repair] failed to record repair log:', messageOf(error));
  }
  return result;
}

/**
 * Source, history and reference types come from the request, and the rest comes from the result.
 * The flags count only if they are exactly true.
 */
function logRecordOf(input: LooseRecord, result: LooseRecord): AssetCacheRepairLogRecord {
  const storedObject = recordOf(recordOf(result.assetObject).row);
  return {
    source: sourceOf(input),
    assetId: textOf(result.assetId),
    historyId: textOf(firstPresent(input.historyId, input.history_id)),
    refTypes: refTypesOf(input),
    status: textOf(result.status),
    repaired: result.repaired === true,
    localExists: result.localExists === true,
    remoteExists: result.remoteExists === true,
    assetObjectId: textOf(storedObject.id),
    r2Key: textOf(firstPresent(result.r2Key, storedObject.r2_key)),
    reason: textOf(result.reason),
    error: textOf(result.error),
  };
}

function sourceOf(input: LooseRecord): string {
  // A request that names no source gets this default, which differs from asset_load, so its result
  // is logged.
  return textOf(firstPresent(input.source, input.repairSource)) || 'asset_cache';
}

/**
 * The first form that is present wins: a list, even an empty one, then a single type, then the
 * types of the references. Only the last form removes duplicates, so two references of type "x"
 * give ["x"].
 */
function refTypesOf({ refTypes, refType, references }: LooseRecord): string[] {
  if (Array.isArray(refTypes)) return refTypes.map(textOf).filter(Boolean);
  if (textOf(refType)) return [textOf(refType)];
  const named = Array.isArray(references) ? references.map((reference) => textOf(recordOf(reference).refType)) : [];
  return [...new Set(named.filter(Boolean))];
}
