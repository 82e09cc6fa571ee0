/** Reads assets for windows. They receive the image or an error code, but no paths or URLs. */
import { extToMime } from '../../../../../shared/assets/assetMimeUtils.ts';
import { MAX_ASSET_BYTES } from '../../../../../shared/limits.ts';
import { bytesOf } from '../../../../utils/byteSlices.ts';
import { dataUrlOf } from '../assetFolder.ts';
import { assetStorePorts } from '../assetStorePorts.ts';
import { isTooLargeToShow, type ScaledDownImage, scaleDownImage, withBrowserColors } from '../images/scaleDownImage.ts';
import { resolveAssetForRead } from './assetHealthRepairService.ts';
import { authorizeSharedAssetForRead } from './assetReadAuthorizationService.ts';

export const ASSET_LOAD_FAILURE_CODES = Object.freeze([
  'broken_reference',
  'cache_write_failed',
  'missing_asset_id',
  'no_remote_session',
  'remote_missing',
  'remote_unavailable',
] as const);

export type AssetLoadFailureCode = (typeof ASSET_LOAD_FAILURE_CODES)[number] | 'asset_read_failed';

export interface AssetLoadInput {
  assetId?: string | null;
  /** The board that permits the read. */
  sharedBoardId?: string | null;
  /** Only checks the permission. */
  authorizeOnly?: boolean;
  /** The longest side in pixels at which the image will be shown. */
  longestSide?: number;
  /** For whole files: returns a URL from which the window fetches the file itself. */
  asAddress?: boolean;
  r2Context?: unknown;
}

export type AssetLoadAnswer =
  | { dataUrl: string; mimeType: string }
  | ({ dataUrl: string } & Omit<ScaledDownImage, 'buffer'>)
  | { address: string; mimeType: string }
  | { ok: true; authorized: true }
  | { ok: false; failureCode: AssetLoadFailureCode };

/** Creates a URL from which a window can fetch the file. */
type OfferFile = (file: { buffer: Uint8Array; mimeType: string }) => string;

export async function loadAsset(
  { assetId, sharedBoardId = null, authorizeOnly, longestSide, asAddress, r2Context = 'asset_repair' }: AssetLoadInput,
  offerFile?: OfferFile,
): Promise<AssetLoadAnswer> {
  if (authorizeOnly === true) {
    const { ok, status } = await authorizeSharedAssetForRead({ assetId, sharedBoardId });
    return ok ? { ok, authorized: true } : failure(status);
  }
  const read = await resolveAssetForRead({ assetId, sharedBoardId, r2Context, repairSource: 'asset_load' });
  if (!read.ok) return failure(read.status);
  const smaller = longestSide ? await scaleDownImage(read.buffer, longestSide) : null;
  if (smaller) {
    const { buffer, ...facts } = smaller;
    return { dataUrl: dataUrlOf(buffer, facts.mimeType), ...facts };
  }
  const storedMimeType = extToMime(read.ext);
  if (storedMimeType.startsWith('image/') && (await isTooLargeToShow(read.buffer))) return failure('asset_read_failed');
  const { buffer, mimeType } = (await withBrowserColors(read.buffer)) ?? { ...read, mimeType: storedMimeType };
  if (asAddress === true && offerFile) return { address: offerFile({ buffer, mimeType }), mimeType };
  return { dataUrl: dataUrlOf(buffer, mimeType), mimeType };
}

export async function loadAssetTimed(input: AssetLoadInput, offerFile?: OfferFile): Promise<AssetLoadAnswer> {
  const startedAt = Date.now();
  const answer = await loadAsset(input, offerFile);
  const dataUrl = 'dataUrl' in answer ? answer.dataUrl : null;
  assetStorePorts.imageEditorTiming.note({
    kind: 'asset.load',
    ms: Date.now() - startedAt,
    ok: dataUrl !== null || 'address' in answer,
    dataUrlChars: dataUrl?.length ?? 0,
    shared: (input.sharedBoardId ?? null) !== null,
  });
  return answer;
}

/** Returns a copy of exactly the bytes in the value, or null if it is empty or larger than an asset can be. */
export function exactArrayBufferFromValue(value: unknown): ArrayBuffer | null {
  const bytes = bytesOf(value);
  if (!bytes || bytes.length < 1 || bytes.length > MAX_ASSET_BYTES) return null;
  return bytes.slice().buffer;
}

function failure(status: string): AssetLoadAnswer {
  const failureCode = ASSET_LOAD_FAILURE_CODES.find((code) => code === status) ?? 'asset_read_failed';
  return { ok: false, failureCode };
}
