/** The history of an organization: generations of team boards, as the hosted back end answers them. */
import type { LooseRecord } from '../records/looseValues.ts';

export interface TeamHistoryItem {
  historyId: string;
  organizationId: string;
  projectId: string;
  boardFolderId: string;
  boardId: string;
  /** Null when the user who made the generation is gone. */
  actorUserId: string | null;
  historyFeature: string;
  historySurface: string;
  displayLabel: string;
  type: string;
  status: string;
  createdAt: string;
}

export interface TeamHistoryResult {
  assetId: string;
  mimeType: string;
  fileExt: string;
  sizeBytes: number;
}

/** The settings that made a result; `feature` tells which fields there are. */
export type TeamHistoryRecipe = LooseRecord & { readonly feature: string };

export interface TeamHistoryDetailItem extends TeamHistoryItem {
  recipe: TeamHistoryRecipe | null;
  result: TeamHistoryResult | null;
}

/** Where the next page begins. */
export interface TeamHistoryCursor {
  createdAt: string;
  historyId: string;
}

export interface TeamHistoryPage<Item = TeamHistoryItem> {
  schemaVersion: 1;
  organizationId: string;
  items: readonly Item[];
  nextCursor: TeamHistoryCursor | null;
}

export interface TeamThreeDThumbnailReceipt {
  schemaVersion: 1;
  organizationId: string;
  historyId: string;
  thumbnailAssetId: string;
  idempotent: boolean;
}
