/** What the first half of a save, the local one, is given and what it hands to the second. */
import type { AccountScope } from '../../../../supabase/auth/authSessionProvider.ts';

export interface PrepareLocalAssetOptions {
  /** Without a data-URL prefix; not read when there are `sourceBytes`. */
  base64Data?: string | null;
  sourceBytes?: Uint8Array | null;
  sourceFileExt?: string | null;
  mimeType: string;
  skipSingleFileLimit?: boolean;
  /** One of `IMAGE_STORAGE_ROLES`; without one the bytes are stored as they are. */
  storageFormatRole?: string | null;
  expectedUserId?: string | null;
  expectedAccountScope?: AccountScope | null;
  /** Awaited right before the file appears in the asset folder. */
  beforeLocalPublish?: ((facts: LocalAssetFacts) => unknown) | null;
  includeImageDimensions?: boolean;
}

export interface LocalAssetFacts {
  assetId: string;
  filePath: string;
  mimeType: string;
  fileExt: string;
  sizeBytes: number;
}

export interface AssetWriteAccountGuard {
  /** Null when the write belongs to no account. */
  readonly expectedUserId: string | null;
  /** Throws "asset_write_account_changed". */
  assertCurrent(): void;
}

export interface PreparedLocalAsset {
  accountGuard: AssetWriteAccountGuard;
  assetId: string;
  /** The stored bytes. */
  buffer: Uint8Array;
  sizeBytes: number;
  ext: string;
  mimeType: string;
  userId: string | null;
  expectedAccountScope: AccountScope | null;
  localPrepareMs: number;
  width?: number;
  height?: number;
  /** For the window to measure, where this side could not. */
  imageDimensionsDataUrl?: string;
  /** Where the stored bytes are not the ones that were given. */
  dataUrl?: string;
}

/** A server object that this very upload created. */
export interface ExactCreatedAsset {
  readonly assetObjectId: string;
  readonly assetId: string;
}
