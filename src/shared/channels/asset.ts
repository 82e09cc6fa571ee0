/** The account's pictures and files, named by their content. Pages learn no local path and no signed address. */
import type { PrepareImportImageAnswer, PrepareImportImageRequest } from '../assets/importImage.ts';
import type { AssetLocalFirstCalls, AssetLocalFirstEvents } from './assetLocalFirst.ts';
import type { Call } from './form.ts';
import type { OfAccount, OfKnownAccount } from './projectAnswers.ts';
import type { TeamAssetCalls } from './teamAssets.ts';

export interface AssetSaveRequest extends OfAccount {
  /** Without a data-URL prefix. */
  base64Data: string;
  mimeType: string;
  /** What the picture is for; without it the bytes are stored as they are. */
  storageFormatRole?: string | null;
  /** "background" answers as soon as the file stands on this computer. */
  remoteUpload?: 'background' | null;
  includeRemoteMetadata?: boolean;
  /** Also answers the stored bytes. */
  returnResult?: boolean;
  /** Names the draft of an AI request that holds the picture. */
  draftReferenceMarker?: {
    ownerScope?: string | null;
    draftId?: string | null;
    feature?: string | null;
    boardId?: string | null;
    nodeId?: string | null;
  } | null;
}

export interface AssetSaveAnswer {
  assetId: string;
  mimeType: string;
  dataUrl?: string;
  /** The upload goes on; `asset:await-background-upload` waits for it. */
  remotePending?: true;
  assetObjectId?: string | null;
  r2Key?: string | null;
  createdRemoteAsset?: boolean;
  draftReferenceMarker?: { ok: boolean; reason?: string } | null;
}

export type AssetLoadAnswer =
  | { dataUrl: string; mimeType: string }
  /** A smaller copy. */
  | { dataUrl: string; mimeType: 'image/jpeg' | 'image/webp'; width: number; height: number }
  /** The whole file, to be fetched once. */
  | { address: string; mimeType: string }
  | { ok: true; authorized: true }
  | { ok: false; failureCode: string };

export interface AssetThumbnailRequest {
  assetId: string;
  /** There is one level, 1. */
  level: number;
  /** The board of another owner that shows the picture. */
  sharedBoardId?: string | null;
}

export interface AssetThumbnail {
  bytes: Uint8Array;
  mimeType: string;
  width: number;
  height: number;
}

export interface AssetRepairAnswer {
  ok: boolean;
  status: string;
  reason?: string | null;
  /** A code. */
  error?: string | null;
}

export interface BoardAssetMaterialization extends OfKnownAccount {
  /** The same again repeats nothing. */
  operationId: string;
  sourceAssetIds: readonly string[];
  sourceBoardId: string;
  targetBoardId: string;
  documentDescriptors?: readonly { assetId: string; operationKey: string }[] | null;
  sourceOrigin?: 'local' | 'shared';
}

export interface AssetCalls extends AssetLocalFirstCalls, TeamAssetCalls {
  'asset:save': Call<AssetSaveRequest, AssetSaveAnswer>;
  'asset:await-background-upload': Call<OfKnownAccount & { assetId: string }, { ok: true }>;
  'asset:copy-external-image': Call<
    OfKnownAccount & { url: string },
    { success: true; assetId: string; mimeType: string; assetObjectId: string; r2Key: string; sizeBytes: number }
  >;
  /** Makes an asset that a board of somebody else shows the account's own. */
  'asset:clone-shared-to-account': Call<
    OfKnownAccount & { sourceAssetId: string; sourceBoardId: string },
    { assetId: string; assetObjectId: string; createdRemoteAsset: boolean; mimeType: string }
  >;
  'asset:materialize-shared-to-board': Call<
    BoardAssetMaterialization,
    {
      success: true;
      operationId: string;
      sourceBoardId: string;
      targetBoardId: string;
      assets: readonly { assetId: string; assetObjectId: string; createdRemoteAsset: boolean; mimeType: string }[];
      documentAdmissions?: readonly { assetId: string; assetObjectId: string; operationKey: string }[];
      fallback: false;
    }
  >;
  'asset:load': Call<
    {
      assetId: string;
      sharedBoardId?: string | null;
      authorizeOnly?: boolean;
      /** Answers a copy that is no larger, where the picture is. */
      longestSide?: number;
      /** Without `longestSide`: a large file blocks the window if it comes as a message. */
      asAddress?: boolean;
      r2Context?: string;
    },
    AssetLoadAnswer
  >;
  'asset:thumbnail-read': Call<AssetThumbnailRequest, { hit: false } | ({ hit: true } & AssetThumbnail)>;
  'asset:thumbnail-write': Call<
    AssetThumbnailRequest & AssetThumbnail & { mimeType: 'image/png' | 'image/jpeg' | 'image/webp' },
    { ok: boolean }
  >;
  'asset:thumbnail-discard': Call<AssetThumbnailRequest, { ok: boolean }>;
  'asset:exists': Call<{ assetId: string }, boolean>;
  /** Where a window can play a stored video. Null while nobody is signed in. */
  'asset:media-address': Call<{ assetId: string; sharedBoardId?: string | null }, string | null>;
  /** Of the local file alone, and never of one that is still to be uploaded. */
  'asset:delete': Call<{ assetId: string }, { ok: true; localDeleted: boolean; remoteDeletion: string }>;
  'asset:get-reference-usage': Call<
    { assetId: string; boardId: string; nodeId: string },
    { ok: boolean; reason: string | null; canReplaceCurrent: boolean }
  >;
  'asset:repair-cache': Call<
    { assetId: string; sharedBoardId?: string | null; forceRepair?: boolean; repairSource?: string },
    AssetRepairAnswer
  >;
  'asset:repair-history-cache': Call<
    { historyEntry: object; forceRepair?: boolean; repairSource?: string },
    AssetRepairAnswer
  >;
  'asset:schedule-aborted-board-import-assets': Call<
    { assets: readonly { assetId: string; assetObjectId: string }[] },
    { ok: boolean; scheduled: number; reason?: string }
  >;
  'asset:release-draft-normalized-references': Call<
    OfAccount & {
      draftId: string;
      feature?: string | null;
      ownerScope?: string | null;
      boardId?: string | null;
      candidates?: readonly object[];
    },
    { ok: boolean; count?: number; reason?: string }
  >;
  /** A presentation that is to be converted; text is Base64. Returns the path of the copy. */
  'asset:save-temp': Call<{ buffer: Uint8Array | string; name?: string }, string>;
  'asset:prepare-import-image': Call<PrepareImportImageRequest, PrepareImportImageAnswer>;
}

export interface AssetEvents extends AssetLocalFirstEvents {}
