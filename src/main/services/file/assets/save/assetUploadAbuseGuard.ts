/** Limits the size of a single asset that a window may save. */
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { MAX_ASSET_BYTES } from '../../../../../shared/limits.ts';
import { readBrandedEnv, readBrandedEnvFlag } from '../../../../utils/brandedEnv.ts';

export interface AssetUploadGuardPolicy {
  enabled: boolean;
  /** 0 disables the check. */
  maxSingleAssetBytes: number;
}

export interface AssetSaveSize {
  sizeBytes: number;
  mimeType?: string | null;
  /** For the sources of AI requests, which the main process prepares. */
  skipSingleFileLimit?: boolean;
  policy?: Partial<AssetUploadGuardPolicy>;
  env?: NodeJS.ProcessEnv;
}

export function assertAssetSaveSizeAllowed(asset: AssetSaveSize) {
  const { sizeBytes = 0, mimeType = null, skipSingleFileLimit = false } = asset;
  const { enabled, maxSingleAssetBytes: limitBytes } = { ...readPolicy(asset.env ?? process.env), ...asset.policy };
  if (skipSingleFileLimit) {
    return { ok: true, skipped: true, reason: 'asset_upload_single_file_limit_skipped', sizeBytes, limitBytes };
  }
  if (!enabled || limitBytes === 0) {
    return { ok: true, skipped: true, reason: 'asset_upload_guard_disabled', sizeBytes };
  }
  if (sizeBytes > limitBytes) {
    const details = { sizeBytes, limitBytes, mimeType };
    throw codedError('asset_upload_single_file_limit_exceeded', { details });
  }
  return { ok: true, sizeBytes, limitBytes };
}

/** Reads the settings for every save, so that changes take effect immediately. */
function readPolicy(env: NodeJS.ProcessEnv): AssetUploadGuardPolicy {
  const limit = Number(readBrandedEnv(env, 'ASSET_UPLOAD_MAX_BYTES') ?? MAX_ASSET_BYTES);
  return {
    enabled: readBrandedEnvFlag(env, 'ASSET_UPLOAD_GUARD_ENABLED', true),
    maxSingleAssetBytes: Number.isFinite(limit) ? Math.max(Math.floor(limit), 0) : MAX_ASSET_BYTES,
  };
}
