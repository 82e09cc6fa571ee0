/** The history of an organization, with the generations of its team boards, as returned by the back end. */
import type { FolderId, ProjectId, WorkspaceId } from '../ids.ts';
import type { LooseRecord } from '../records/looseValues.ts';

export interface TeamHistoryItem {
  historyId: string;
  organizationId: string;
  projectId: WorkspaceId;
  boardFolderId: FolderId;
  boardId: ProjectId;
  /** Null if the account of the user who created it was deleted. */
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

/** The settings of a generation. `feature` determines which fields there are. */
export type TeamHistoryRecipe = LooseRecord & { readonly feature: string };

export interface TeamHistoryDetailItem extends TeamHistoryItem {
  recipe: TeamHistoryRecipe | null;
  result: TeamHistoryResult | null;
}

/** The position at which the next page starts. */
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
