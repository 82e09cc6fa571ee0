/** The input of the first, local part of a save, and what it passes on to the second part. */
import type { AccountScope } from '../../../../supabase/auth/authSessionProvider.ts';

export interface PrepareLocalAssetOptions {
  /** Without a data URL prefix. Ignored if there are `sourceBytes`. */
  base64Data?: string | null;
  sourceBytes?: Uint8Array | null;
  sourceFileExt?: string | null;
  mimeType: string;
  skipSingleFileLimit?: boolean;
  /** One of `IMAGE_STORAGE_ROLES`. Without one, the bytes are stored unchanged. */
  storageFormatRole?: string | null;
  expectedUserId?: string | null;
  expectedAccountScope?: AccountScope | null;
  /** Awaited immediately before the file appears in the asset folder. */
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
  /** Null if the write belongs to no account. */
  readonly expectedUserId: string | null;
  /** Throws "asset_write_account_changed" if the account has changed. */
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
  /** For images that only the window can measure. */
  imageDimensionsDataUrl?: string;
  /** Set only if the stored bytes differ from the given ones. */
  dataUrl?: string;
}

/** A server object that was created by this upload. */
export interface ExactCreatedAsset {
  readonly assetObjectId: string;
  readonly assetId: string;
}
