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
import type { LooseRecord } from '../records/looseValues.ts';
import type { Call } from './form.ts';

/** What became of a new entry on the server. */
export interface HistoryRemoteOutcome {
  success: boolean;
  /** Nobody is signed in, so nobody was asked. */
  skipped: boolean;
  source: 'kestrow' | null;
  reason: string | null;
  error: string | null;
  /** For example "history_retention_expired" or "history_mutation_response_uncertain". */
  code: string | null;
  /** The server had taken the same entry before. */
  replayed: boolean;
  referenceChanges: number;
}

/** The server records the assets that an entry names together with the entry; this tells whether it did. */
export interface HistoryAssetReferences {
  ok: boolean;
  atomic?: boolean;
  skipped?: boolean;
  source?: string;
  count?: number;
  reason?: string | null;
}

/** Where a new entry landed, and whether that is enough. */
export interface HistoryPersistence {
  success: boolean;
  /** "kestrow": the server has it. */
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

/** What a list of the history is asked for. Without a mark of its own kind it lists cards. */
export interface HistoryFilters {
  purpose?: 'sidebar' | 'home';
  sidebar?: boolean;
  home?: boolean;
  /** How much of each entry comes along. */
  payload?: 'detail' | 'card' | 'summary';
  includeFullPayload?: boolean;
  /** From 0. */
  page?: number;
  pageSize?: number;
  limit?: number;
  /** Asks for the record with counts in place of the bare list; `page` and `pageSize` ask for it too. */
  returnMeta?: boolean;
  allowFullScan?: boolean;
  search?: string;
  /** Lists only these entries, at most 200. */
  ids?: readonly string[];
  boardId?: string | null;
  type?: string | null;
  types?: readonly string[];
  status?: string | null;
  /** A date or a full ISO time. */
  startDate?: string | null;
  endDate?: string | null;
  includeHidden?: boolean;
  favoriteOnly?: boolean;
  sort?: 'favorite';
  order?: 'asc' | 'desc';
  historyFeature?: string | null;
  /** Also finds older entries, which name their feature only in their options. */
  includeLegacyHistoryOptionFallback?: boolean;
  detailEditVariant?: string | null;
  imageEditDomain?: string | null;
  /** True asks for both. */
  focusExtendMode?: 'focus' | 'extend' | 'any' | boolean | null;
}

export interface HistoryPageMeta {
  /** "remote", or why it is not: "sqlite-fallback", "supabase-error", "account-changed". */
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

/** A key is matched as the id of an entry first, then as a board node, whose newest entry counts. */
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
  /** The options replace the stored ones as a whole. */
  metadataUpdates?: { previewAssetId?: string | null; options?: LooseRecord | null };
  /** Only a change on the server counts. */
  requireRemote?: boolean;
}

export interface HistoryThumbnailReference extends HistoryAssetReferences {
  historyId?: string | null;
  previewAssetId?: string | null;
  /** After "history_thumbnail_already_set" the thumbnail that the entry has. */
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
  /** Updates that set the thumbnail only. */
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
  /** By month, as in "2025-01". */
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

export type HistoryFavoritesAnswer = { success: true; historyIds: string[] } | { success: false; error: string };

/** Any request that carries the key `organizationId` is one to the organization's history, whatever the key holds. */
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
  /** The account's own finished entries that are still shown; at most 200 ids. */
  'history:get-own-recipes': Call<
    { historyIds: readonly string[] },
    { ok: true; entries: OwnHistoryRecipe[] } | { ok: false; reason: string }
  >;
  /** A bare list, or the record when `returnMeta`, `page`, `pageSize` or a sidebar asks for it. */
  'history:query': Call<
    HistoryFilters | (OfOrganization & { cursor?: TeamHistoryCursor | null }),
    HistoryEntry[] | HistoryPageAnswer | TeamHistoryPage<TeamHistoryDetailItem>
  >;
  'history:stats': Call<void, HistoryStats>;
  /** The key is the id of an entry or of a board node; without `purge` the entries are only hidden. */
  'history:delete': Call<{ nodeId: string; purge?: boolean }, HistoryDeleteAnswer>;
  'history:delete-bulk': Call<{ keys: readonly string[]; purge?: boolean }, HistoryDeleteAnswer>;
  /** Newest first, as in "2025-01". */
  'history:list-months': Call<void, string[]>;
  'history:resolve-by-job': Call<{ jobId: string }, HistoryByJobAnswer>;
  /** The entries that the account has starred, the last one first. Pass them as `ids` to list them. */
  'history:list-favorites': Call<void, HistoryFavoritesAnswer>;
  'history:set-favorites': Call<{ historyIds: readonly string[]; isFavorite: boolean }, HistoryFavoritesAnswer>;
}
