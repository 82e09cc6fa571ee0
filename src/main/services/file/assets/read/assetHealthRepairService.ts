/**
 * Reads an asset from the local file, or else from the object store. Simultaneous reads of the same asset share one
 * request, and a missing asset is requested again only after some time.
 *
 * An asset that is read through a board belongs to another user: the server checks the permission for every read, and
 * nothing is stored locally.
 */

import { sha256Hex } from '../../../../../shared/records/shapes.ts';
import { type AuthSessionProvider, authSessionProvider } from '../../../../supabase/auth/authSessionProvider.ts';
import { sha256Of, sha256OfFile } from '../../../../utils/contentHash.ts';
import { beginR2SessionTrace, recordAssetCacheEvent } from '../../../../utils/r2SessionMeter.ts';
import { finishRepair } from '../../../assetLifecycle/assetCacheRepairLogService.ts';
import { localFileStorageService as files } from '../../../storage/localFileStorageService.ts';
import { extensionOf } from '../assetFolder.ts';
import { findOwnAssetFile } from '../assetOwners.ts';
import { type AssetReadPresignClient, readAsset } from './assetReadPresignClient.ts';
import { type AssetCacheResolution, type RemoteReadRequest, readRemoteAsset } from './assetRemoteRead.ts';
import { type AssetCacheRepairResult, type AssetRepairStatus, repairResult } from './assetRepairResult.ts';
import { createNegativeResults } from './negativeResults.ts';

/** Additional fields are written to the maintenance log. */
export interface AssetReadInput {
  assetId?: string | null;
  asset_id?: string | null;
  /** The board that permits the read. */
  sharedBoardId?: string | null;
  /** Asks the server even if there is a local file. */
  forceRepair?: boolean;
  repairSource?: string | null;
  source?: string | null;
  r2Context?: unknown;
  usageContext?: unknown;
  historyId?: string | null;
  references?: readonly object[];
}

export type AssetReadResolution = {
  assetId: string | null;
  status: AssetRepairStatus;
  /** Null if the server was not asked. */
  repair: AssetCacheRepairResult | null;
} & (
  | { ok: true; buffer: Uint8Array; ext: string; contentType?: string | null; r2Key?: null }
  | { ok: false; buffer: null; ext: null }
);

export interface AssetReaderOptions {
  client?: Pick<AssetReadPresignClient, 'readAsset'>;
  accounts?: Pick<AuthSessionProvider, 'captureAccountScope' | 'isAccountScopeCurrent'>;
  /** How long a missing asset is not requested again. */
  repairNegativeTtlMs?: number;
  sharedRepairNegativeTtlMs?: number;
  repairNegativeMaxEntries?: number;
  nowMs?: () => number;
}

type LocalLookup = Pick<RemoteReadRequest, 'assetId' | 'localPath' | 'count'>;

const DEFAULT_REPAIR_NEGATIVE_TTL_MS = 30_000;
/**
 * This is short, because the server may refuse a whole board for a moment while it updates the references of another
 * user.
 */
const DEFAULT_SHARED_REPAIR_NEGATIVE_TTL_MS = 3_000;
const DEFAULT_REPAIR_NEGATIVE_MAX_ENTRIES = 500;
const TERMINAL_REPAIR_FAILURE_STATUSES: readonly AssetRepairStatus[] = ['broken_reference', 'remote_missing'];

export function createAssetReader({
  client = { readAsset },
  accounts = authSessionProvider,
  repairNegativeTtlMs = DEFAULT_REPAIR_NEGATIVE_TTL_MS,
  sharedRepairNegativeTtlMs = Math.min(repairNegativeTtlMs, DEFAULT_SHARED_REPAIR_NEGATIVE_TTL_MS),
  repairNegativeMaxEntries = DEFAULT_REPAIR_NEGATIVE_MAX_ENTRIES,
  nowMs = Date.now,
}: AssetReaderOptions = {}) {
  const missing = createNegativeResults<AssetCacheRepairResult>(repairNegativeMaxEntries, nowMs);
  const inFlight = new Map<string, { inputs: AssetReadInput[]; read: Promise<AssetCacheResolution> }>();
  /**
   * Files whose hash was already checked in this run. Hashing takes about as long as reading, so it is done only once.
   */
  const verified = new Set<string>();

  /**
   * Checks that the file matches its id, which is its SHA-256. Otherwise a damaged file would be shown permanently,
   * although the server has an intact copy.
   */
  async function isIntact(assetId: string, hash: () => Promise<string>): Promise<boolean> {
    if (!isSha256(assetId) || verified.has(assetId)) return true;
    if ((await hash()) !== assetId) return false;
    verified.add(assetId);
    return true;
  }

  async function resolveAssetForRead(input: AssetReadInput): Promise<AssetReadResolution> {
    const lookup = await lookUp(input);
    if (!lookup) return unread(null, 'missing_asset_id');
    const { assetId, count } = lookup;
    if (lookup.localPath && isLocalRead(input)) {
      const local = await readLocal(lookup.localPath, { assetId, status: 'local_available', repair: null });
      if (await isIntact(assetId, () => sha256Of(local.buffer))) {
        count('local_file_hit');
        return local;
      }
      lookup.localPath = null;
    }
    if (!accounts.captureAccountScope().userId) return unread(assetId, 'no_remote_session');

    const repairSource = input.repairSource || input.source || 'asset_load';
    const resolution = await resolveAssetCacheEntry({ ...input, repairSource }, lookup);
    const { result: repair, remote } = resolution;
    const { status } = repair;
    if (remote) {
      const { buffer, contentType, ext } = remote;
      return { ok: true, assetId, status, repair, buffer, contentType, ext: ext ?? 'png', r2Key: null };
    }
    const mayFallBack = !isShared(input) && repair.error !== 'auth_account_changed';
    const file = mayFallBack ? (resolution.localPath ?? (await findOwnAssetFile(assetId))) : null;
    return file ? readLocal(file, { assetId, status, repair }) : unread(assetId, status, repair);
  }

  async function repairAssetCache(input: AssetReadInput): Promise<AssetCacheRepairResult> {
    const lookup = await lookUp(input);
    if (lookup) {
      const { assetId, localPath } = lookup;
      if (localPath && isLocalRead(input) && !(await isIntact(assetId, () => sha256OfFile(localPath))))
        lookup.localPath = null;
      return (await resolveAssetCacheEntry(input, lookup)).result;
    }
    return logged([input], repairResult('missing_asset_id', { reason: 'missing_asset_id' }));
  }

  /** There must be no `await` between checking for a running read and registering a new one. */
  async function resolveAssetCacheEntry(input: AssetReadInput, lookup: LocalLookup): Promise<AssetCacheResolution> {
    const { assetId, localPath, count } = lookup;
    const localExists = localPath !== null;
    if (localExists && isLocalRead(input)) {
      count('local_file_hit');
      return { result: logged([input], repairResult('local_available', { assetId, localExists })), localPath };
    }
    const scope = accounts.captureAccountScope();
    if (!scope.userId) {
      return { result: logged([input], repairResult('no_remote_session', { assetId, localExists })), localPath };
    }
    const sharedBoardId = input.sharedBoardId ?? null;
    const key = JSON.stringify([scope.userId, sharedBoardId, assetId]);
    const running = inFlight.get(key);
    if (running) {
      count('in_flight_join');
      running.inputs.push(input);
      return running.read;
    }
    if (input.forceRepair) missing.delete(key);
    const known = missing.get(key);
    if (known) {
      count('negative_cache_hit');
      return { result: known, localPath };
    }
    const inputs = [input];
    const read = readRemoteAsset({ ...lookup, scope, sharedBoardId }, { client, accounts })
      .then((resolution) => {
        const { result } = resolution;
        // Original files in the file library have other ids, which never match the hash. Accept them after one
        // download.
        if (result.status === 'repaired_from_remote') verified.add(assetId);
        const lifeMs = isShared(input) ? sharedRepairNegativeTtlMs : repairNegativeTtlMs;
        if (TERMINAL_REPAIR_FAILURE_STATUSES.includes(result.status)) missing.set(key, result, lifeMs);
        else missing.delete(key);
        logged(inputs, result);
        return resolution;
      })
      .finally(() => inFlight.delete(key));
    inFlight.set(key, { inputs, read });
    return read;
  }

  return Object.freeze({ resolveAssetForRead, repairAssetCache });
}

export const { resolveAssetForRead, repairAssetCache } = createAssetReader();

/** Returns null if there is no asset id. */
async function lookUp(input: AssetReadInput): Promise<LocalLookup | null> {
  const assetId = (input.assetId || input.asset_id)?.trim();
  if (!assetId) return null;
  const { r2Context, usageContext, repairSource, source } = input;
  const context = r2Context ?? usageContext ?? repairSource ?? source ?? 'asset_repair';
  const sessionToken = beginR2SessionTrace({ r2Context: context });
  const count: LocalLookup['count'] = (event) => void recordAssetCacheEvent({ event, sessionToken });
  count('asset_read_request');
  return { assetId, localPath: await findOwnAssetFile(assetId), count };
}

async function readLocal(
  file: string,
  facts: Pick<AssetReadResolution, 'assetId' | 'status' | 'repair'>,
): Promise<Extract<AssetReadResolution, { ok: true }>> {
  return { ok: true, ...facts, buffer: await files.readFile(file), ext: extensionOf(file) ?? 'png' };
}

function unread(
  assetId: string | null,
  status: AssetRepairStatus,
  repair: AssetCacheRepairResult | null = null,
): AssetReadResolution {
  return { ok: false, assetId, status, buffer: null, ext: null, repair };
}

function isShared({ sharedBoardId }: AssetReadInput): boolean {
  return sharedBoardId !== null && sharedBoardId !== undefined;
}

function isSha256(assetId: string): boolean {
  return sha256Hex.safeParse(assetId).success;
}

function isLocalRead(input: AssetReadInput): boolean {
  return input.forceRepair !== true && !isShared(input);
}

/** Logs in the background. The log decides which results are worth an entry, and handles its own errors. */
function logged(inputs: AssetReadInput[], result: AssetCacheRepairResult): AssetCacheRepairResult {
  void finishRepair(inputs, result);
  return result;
}
