import type {
  HistoryDisplayEntry,
  HistoryEntry,
  HistoryEntryDraft,
  HistoryEntryUpdates,
} from '../history/historyEntry.ts';
import type {
  TeamHistoryCursor,
  TeamHistoryDetailItem,
  TeamHistoryPage,
  TeamThreeDThumbnailReceipt,
} from '../history/teamHistory.ts';
import type { ProjectId } from '../ids.ts';
import type { LooseRecord } from '../records/looseValues.ts';
import type { Call } from './form.ts';

/** The result of saving a new entry on the server. */
export interface HistoryRemoteOutcome {
  success: boolean;
  /** True if nobody is signed in, so no request was sent. */
  skipped: boolean;
  source: 'kestrow' | null;
  reason: string | null;
  error: string | null;
  /** An error code, such as "history_retention_expired" or "history_mutation_response_uncertain". */
  code: string | null;
  /** True if the server already had this entry. */
  replayed: boolean;
  referenceChanges: number;
}

/** Whether the server has recorded the assets of an entry. It does this together with saving the entry. */
export interface HistoryAssetReferences {
  ok: boolean;
  atomic?: boolean;
  skipped?: boolean;
  source?: string;
  count?: number;
  reason?: string | null;
}

/** Where a new entry was saved, and whether that counts as a success. */
export interface HistoryPersistence {
  success: boolean;
  /** "kestrow" means that it was saved on the server. */
  source: 'kestrow' | 'sqlite-fallback';
  reason: string | null;
  fallbackReason: string | null;
  remote: HistoryRemoteOutcome;
  cache: { success: boolean; source: 'sqlite-cache' | 'sqlite-fallback' };
  durableRemoteRequired: boolean;
  assetReferences: HistoryAssetReferences;
}

export interface HistorySaveAnswer extends Pick<HistoryPersistence, 'success' | 'reason' | 'fallbackReason'> {
  source: HistoryPersistence['source'];
  remote: HistoryRemoteOutcome;
  cache: HistoryPersistence['cache'];
  persistence: HistoryPersistence;
  id: string | null;
}

/** Filters for the history. By default, cards are returned. */
export interface HistoryFilters {
  purpose?: 'sidebar' | 'home';
  sidebar?: boolean;
  home?: boolean;
  /** How much of each entry is returned. */
  payload?: 'detail' | 'card' | 'summary';
  includeFullPayload?: boolean;
  /** Starts at 0. */
  page?: number;
  pageSize?: number;
  limit?: number;
  /** Returns an object with counts instead of a plain list. `page` and `pageSize` have the same effect. */
  returnMeta?: boolean;
  allowFullScan?: boolean;
  search?: string;
  /** The search also finds all entries of these types or features, because entries don't contain the names of tools. */
  searchedTools?: readonly string[];
  boardId?: ProjectId | null;
  type?: string | null;
  types?: readonly string[];
  status?: string | null;
  /** A date or an ISO 8601 time. */
  startDate?: string | null;
  endDate?: string | null;
  includeHidden?: boolean;
  favoriteOnly?: boolean;
  sort?: 'favorite';
  order?: 'asc' | 'desc';
  historyFeature?: string | null;
  /** Also finds older entries, whose feature is only stored in their options. */
  includeLegacyHistoryOptionFallback?: boolean;
  detailEditVariant?: string | null;
  imageEditDomain?: string | null;
  /** True includes both modes. */
  focusExtendMode?: 'focus' | 'extend' | 'any' | boolean | null;
}

export interface HistoryPageMeta {
  /**
   * "remote", or the reason why the data isn't from the server: "sqlite-fallback", "supabase-error", "account-changed".
   */
  source: string;
  reason: string | null;
  fallbackReason: string | null;
  total: number;
  page: number;
  pageSize: number;
  count: number;
  hasMore: boolean;
}

export interface HistoryPageAnswer extends HistoryPageMeta {
  rows: HistoryEntry[];
  entries: HistoryEntry[];
  meta: HistoryPageMeta;
}

/**
 * A key is first compared with the ids of entries. If none matches, it is treated as the id of a board node, whose
 * newest entry is used.
 */
export interface HistoryKey {
  historyId?: string | null;
  id?: string | null;
  key?: string | null;
  nodeId?: string | null;
}

export interface HistoryUpdateById {
  historyId: string;
  nodeId: string;
  connectedNodes?: readonly LooseRecord[] | null;
  edges?: readonly LooseRecord[] | null;
  /** Replaces all stored options. */
  metadataUpdates?: { previewAssetId?: string | null; options?: LooseRecord | null };
  /** If true, the call fails unless the entry was changed on the server. */
  requireRemote?: boolean;
}

export interface HistoryThumbnailReference extends HistoryAssetReferences {
  historyId?: string | null;
  previewAssetId?: string | null;
  /** After "history_thumbnail_already_set", the thumbnail that the entry already has. */
  assetId?: string | null;
}

export interface HistoryUpdateAnswer {
  success: boolean;
  changes: number;
  source?: 'remote' | 'local-upsert' | 'sqlite-fallback';
  reason?: string;
  cacheUpdated?: number;
  cacheReason?: string;
  referenceChanges?: number;
  error?: string;
  /** Only used if nothing but the thumbnail is updated. */
  thumbnailReference?: HistoryThumbnailReference;
  assetReferences?: HistoryThumbnailReference;
}

export interface HistoryDeleteAnswer {
  success: boolean;
  changes: number;
  localChanges?: number;
  source?: 'remote' | 'sqlite-fallback';
  reason?: string;
  historyIds?: readonly string[];
  userId?: string;
  referenceChanges?: number;
  matchedEntries?: readonly HistoryEntry[];
  assetReferences: HistoryAssetReferences;
}

export interface OwnHistoryRecipe {
  id: string;
  userId: string;
  status: string;
  hasLocalHistory: boolean;
  createdAt: string;
  options: LooseRecord;
}

export interface HistoryStats {
  totalRenders: number;
  successCount: number;
  successRenders: number;
  failedCount: number;
  byEngine: Record<string, number>;
  /** The number of entries per month, such as "2025-01". */
  byMonth: Record<string, number>;
  source: string;
  reason: string | null;
  remoteRowCount?: number;
  remoteTotal?: number;
  remotePages?: number;
  localRowCount?: number;
  errorCode?: string | null;
}

export interface LegacyLabelAnswer {
  success: true;
  localChanges: number;
  remoteChanges: number;
  remoteSkipped?: boolean;
  remoteReason?: string;
  remoteError?: string;
}

export type HistoryByJobAnswer =
  | { ok: true; historyId: string | null }
  | {
      ok: false;
      error: 'missing_job_id' | 'not_logged_in' | 'auth_unavailable' | 'auth_account_changed' | 'read_failed';
      historyId: null;
    };

/** Any request with the field `organizationId` refers to the history of an organization, regardless of its value. */
export interface OfOrganization {
  organizationId: string;
}

export interface HistoryCalls {
  'history:save': Call<{ entry: HistoryEntryDraft; month?: string }, HistorySaveAnswer>;
  'history:update': Call<{ nodeId: string; updates: HistoryEntryUpdates }, boolean>;
  'history:update-by-id': Call<
    HistoryUpdateById | (OfOrganization & { historyId: string; thumbnailAssetId: string; expectedUserId: string }),
    HistoryUpdateAnswer | TeamThreeDThumbnailReceipt
  >;
  'history:migrate-legacy-labels': Call<void, LegacyLabelAnswer>;
  'history:get-by-id': Call<HistoryKey, HistoryEntry | null>;
  'history:get-display-by-id': Call<
    HistoryKey | (OfOrganization & { historyId: string }),
    HistoryDisplayEntry | TeamHistoryDetailItem | null
  >;
  /** Returns the account's own completed entries that aren't hidden. The maximum is 200 ids. */
  'history:get-own-recipes': Call<
    { historyIds: readonly string[] },
    { ok: true; entries: OwnHistoryRecipe[] } | { ok: false; reason: string }
  >;
  /** Returns a plain list, or an object if `returnMeta`, `page`, `pageSize` or a sidebar is requested. */
  'history:query': Call<
    HistoryFilters | (OfOrganization & { cursor?: TeamHistoryCursor | null }),
    HistoryEntry[] | HistoryPageAnswer | TeamHistoryPage<TeamHistoryDetailItem>
  >;
  'history:stats': Call<void, HistoryStats>;
  /** `nodeId` can be the id of an entry or a board node. Without `purge`, entries are only hidden. */
  'history:delete': Call<{ nodeId: string; purge?: boolean }, HistoryDeleteAnswer>;
  'history:delete-bulk': Call<{ keys: readonly string[]; purge?: boolean }, HistoryDeleteAnswer>;
  /** Returns months such as "2025-01", newest first. */
  'history:list-months': Call<void, string[]>;
  'history:resolve-by-job': Call<{ jobId: string }, HistoryByJobAnswer>;
}
