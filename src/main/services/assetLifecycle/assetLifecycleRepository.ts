/**
 * Server records of stored objects and their uses. Reading or changing them needs a privileged client, which the
 * desktop program never has, so every operation returns that answer without a request. The server maintains the records
 * itself, from the data that uploads, board saves and history writes contain.
 */
import type { ProjectId } from '../../../shared/ids.ts';

export interface CapabilityUnavailable {
  ok: false;
  skipped: true;
  reason: 'supabase_admin_unavailable';
}

/** Selects references. All fields that are given must match. */
export interface ReferenceContext {
  userId: string;
  boardId?: ProjectId;
  pageId?: string;
  historyId?: string;
  refId?: string;
  refTypes: readonly string[];
}

export interface AssetObjectReference {
  assetObjectId: string;
  refType: string;
  refId: string;
  userId: string;
  boardId?: ProjectId | null;
  nodeId?: string | null;
}

export type AssetLifecycleRepository = typeof assetLifecycleRepository;

export const assetLifecycleRepository = Object.freeze({
  hasSupabaseAdmin: (): boolean => false,
  findAssetObjectsByAssetIds: async (_objects: {
    userId: string;
    assetIds: readonly string[];
    storageScope: string;
  }) => ({ ...unavailable(), rows: [] }),
  findAssetObjectByAssetId: async (_object: { userId: string; assetId: string; storageScope: string }) => unavailable(),
  findAssetObjectById: async (_object: { assetObjectId: string }) => unavailable(),
  listActiveReferencesByContext: async (_context: ReferenceContext) => unavailable(),
  softDeleteReferencesByContext: async (_context: ReferenceContext) => unavailable(),
  upsertAssetReference: async (_reference: AssetObjectReference) => unavailable(),
});

function unavailable(): CapabilityUnavailable {
  return { ok: false, skipped: true, reason: 'supabase_admin_unavailable' };
}
