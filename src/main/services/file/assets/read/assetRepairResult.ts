/** The result of reading an asset, for windows and the maintenance log. */
import type { MissingAssetStatus } from './assetReadAuthorizationService.ts';

export type AssetRepairStatus =
  | 'local_available'
  | 'no_remote_session'
  | 'missing_asset_id'
  | 'missing_history_entry'
  | 'repaired_from_remote'
  | 'shared_remote_authorized'
  | 'cache_write_failed'
  | MissingAssetStatus;

export interface AssetCacheRepairResult {
  ok: boolean;
  assetId: string | null;
  status: AssetRepairStatus;
  localExists: boolean;
  remoteExists: boolean;
  /** True if the local file was missing and has been restored. */
  repaired: boolean;
  /** Null if the server was not asked. */
  assetObject: { checked: true; row: null; reason: 'server_authorized' } | null;
  r2Key: null;
  reason: string | null;
  /** An error code. */
  error: string | null;
}

const GOOD: readonly AssetRepairStatus[] = [
  'local_available',
  'no_remote_session',
  'repaired_from_remote',
  'shared_remote_authorized',
];

export function repairResult(
  status: AssetRepairStatus,
  fields: Partial<AssetCacheRepairResult>,
): AssetCacheRepairResult {
  return {
    ok: GOOD.includes(status),
    assetId: null,
    status,
    localExists: false,
    remoteExists: false,
    repaired: false,
    assetObject: null,
    r2Key: null,
    reason: null,
    error: null,
    ...fields,
  };
}
