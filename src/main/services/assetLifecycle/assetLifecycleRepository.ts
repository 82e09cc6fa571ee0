/**
 * The server's records of stored objects and of what uses them. Reading or changing them takes a privileged client, which
 * no desktop holds: every operation says so at once and asks nobody. The server keeps its records itself, from what the
 * uploads, board saves and history writes carry.
 */
export interface CapabilityUnavailable {
  ok: false;
  skipped: true;
  reason: 'supabase_admin_unavailable';
}

/** What is listed or released: all of these that are given must match. */
export interface ReferenceContext {
  userId: string;
  boardId?: string;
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
  boardId?: string | null;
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
