/**
 * The account's images and files. Their ids are hashes of their content. Pages never receive local paths or signed
 * URLs.
 */

import type { PrepareImportImageAnswer, PrepareImportImageRequest } from '../assets/importImage.ts';
import type { ProjectId } from '../ids.ts';
import type { AssetLocalFirstCalls, AssetLocalFirstEvents } from './assetLocalFirst.ts';
import type { Call } from './form.ts';
import type { OfAccount, OfKnownAccount } from './projectAnswers.ts';
import type { TeamAssetCalls } from './teamAssets.ts';

export interface AssetSaveRequest extends OfAccount {
  /** Without a data-URL prefix. */
  base64Data: string;
  mimeType: string;
  /** The purpose of the image, which determines its format. Without it, the bytes are stored unchanged. */
  storageFormatRole?: string | null;
  /** With "background", the call returns as soon as the file is saved on this computer. */
  remoteUpload?: 'background' | null;
  includeRemoteMetadata?: boolean;
  /** Also returns the stored bytes. */
  returnResult?: boolean;
  /** The draft of an AI request that uses the image. */
  draftReferenceMarker?: {
    ownerScope?: string | null;
    draftId?: string | null;
    feature?: string | null;
    boardId?: ProjectId | null;
    nodeId?: string | null;
  } | null;
}

export interface AssetSaveAnswer {
  assetId: string;
  mimeType: string;
  dataUrl?: string;
  /** The upload is still running. Use `asset:await-background-upload` to wait for it. */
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
  /** The address of the whole file. It can be used only once. */
  | { address: string; mimeType: string }
  | { ok: true; authorized: true }
  | { ok: false; failureCode: string };

export interface AssetThumbnailRequest {
  assetId: string;
  /** Always 1. */
  level: number;
  /** The board on which somebody else shares the image. */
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
  /** An error code. */
  error?: string | null;
}

export interface BoardAssetMaterialization extends OfKnownAccount {
  /** Repeating a request with the same id has no further effect. */
  operationId: string;
  sourceAssetIds: readonly string[];
  sourceBoardId: ProjectId;
  targetBoardId: ProjectId;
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
  /** Copies an asset from somebody else's board to the account. */
  'asset:clone-shared-to-account': Call<
    OfKnownAccount & { sourceAssetId: string; sourceBoardId: ProjectId },
    { assetId: string; assetObjectId: string; createdRemoteAsset: boolean; mimeType: string }
  >;
  'asset:materialize-shared-to-board': Call<
    BoardAssetMaterialization,
    {
      success: true;
      operationId: string;
      sourceBoardId: ProjectId;
      targetBoardId: ProjectId;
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
      /** Returns a copy whose longer side isn't larger than this, if the file is an image. */
      longestSide?: number;
      /**
       * Returns an address instead of the bytes, because sending a large file would block the window. Only without
       * `longestSide`.
       */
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
  /** Returns an address from which a window can play a video, or null if nobody is signed in. */
  'asset:media-address': Call<{ assetId: string; sharedBoardId?: string | null }, string | null>;
  /** Deletes only the local file. Files that haven't been uploaded yet are kept. */
  'asset:delete': Call<{ assetId: string }, { ok: true; localDeleted: boolean; remoteDeletion: string }>;
  'asset:get-reference-usage': Call<
    { assetId: string; boardId: ProjectId; nodeId: string },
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
      boardId?: ProjectId | null;
      candidates?: readonly object[];
    },
    { ok: boolean; count?: number; reason?: string }
  >;
  /** Saves a presentation that will be converted. Strings are decoded as Base64. Returns the path of the file. */
  'asset:save-temp': Call<{ buffer: Uint8Array | string; name?: string }, string>;
  'asset:prepare-import-image': Call<PrepareImportImageRequest, PrepareImportImageAnswer>;
}

export interface AssetEvents extends AssetLocalFirstEvents {}
