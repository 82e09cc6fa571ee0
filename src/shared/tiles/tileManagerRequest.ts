/** Reads requests that contain a tile image rendered in a window. */

import { codedError } from '../errors/codedError.ts';
import type { ProjectId } from '../ids.ts';
import { firstPresent, recordOf, textOf } from '../records/looseValues.ts';
import { finiteNumber } from '../records/numbers.ts';
import {
  normalizeTileManagerOutputSize,
  TILE_MANAGER_DEFAULT_SETTINGS,
  TILE_MANAGER_OUTPUT_SIZES,
} from './tileManagerPatternPolicy.ts';
import { normalizeTileManagerSettings, type TileManagerSettings } from './tileManagerSettings.ts';

export { SUPPORTED_GROUT_PATTERNS } from './tileManagerPatternPolicy.ts';
export { TILE_MANAGER_DEFAULT_SETTINGS as DEFAULT_SETTINGS, TILE_MANAGER_OUTPUT_SIZES };

export interface TileManagerOutput {
  width: number;
  height: number;
  mime: string;
}

/**
 * `bytes` and `dataUrl` hold the same image, and the type in `dataUrl` always equals `mime` when
 * the object comes from `parseImageDataUrl`.
 */
export interface TilePicture {
  mime: string;
  bytes: Uint8Array<ArrayBuffer>;
  dataUrl: string;
}

/**
 * Ids and labels that are missing or aren't text are null here, while settings, output and result
 * are always filled in.
 */
export interface TileManagerRequest {
  boardId: ProjectId | null;
  source: {
    assetId: string | null;
    originalSourceAssetId: string | null;
    historyId: string | null;
    provenanceHint: string | null;
    label: string | null;
    nodeId: string | null;
  };
  settings: TileManagerSettings;
  output: TileManagerOutput;
  result: TilePicture;
}

export type TileSourceProvenance = 'unknown' | 'get_texture' | 'seamless_texture' | 'tile_manager';

export const DEFAULT_OUTPUT: Readonly<TileManagerOutput> = Object.freeze({
  width: TILE_MANAGER_DEFAULT_SETTINGS.outputSize,
  height: TILE_MANAGER_DEFAULT_SETTINGS.outputSize,
  mime: 'image/png',
});

/** The fields of the request can be in `request`, in `snapshot` or in the payload itself. */
export function normalizeTileManagerRequest(payloadValue: unknown, decode?: DecodeBase64): TileManagerRequest {
  const payload = recordOf(payloadValue);
  // The order decides which form wins: `request` comes before `snapshot`, and the payload itself
  // is used only if both are absent. Most fields below then look in the payload as a second place.
  const request = recordOf(firstPresent(payload.request, payload.snapshot, payload));
  const source = recordOf(firstPresent(request.source, payload.source));
  return {
    boardId: firstText(request.boardId, payload.boardId),
    source: {
      assetId: firstText(source.assetId, payload.sourceAssetId, payload.assetId),
      originalSourceAssetId: firstText(source.originalSourceAssetId, source.sourceAssetId),
      historyId: firstText(source.historyId, payload.sourceHistoryId),
      provenanceHint: firstText(source.provenanceHint, source.provenance),
      label: firstText(source.label),
      nodeId: firstText(source.nodeId, payload.sourceNodeId),
    },
    settings: normalizeTileManagerSettings(firstPresent(request.settings, payload.settings)),
    output: normalizeTileManagerOutput(firstPresent(request.output, payload.output)),
    result: parseImageDataUrl(firstPresent(payload.resultDataUrl, request.resultDataUrl), decode),
  };
}

/** Always returns a square with one of the available sizes. */
export function normalizeTileManagerOutput(value?: unknown): TileManagerOutput {
  const output = recordOf(value);
  const width = finiteNumber(output.width, null);
  // Both sides must be the same number before the size is looked up. '1024' and 1024 give 1024,
  // while 1024 and 2048 pass undefined on and end at the default of 2048.
  const side = normalizeTileManagerOutputSize(width === finiteNumber(output.height, null) ? width : undefined);
  return { width: side, height: side, mime: textOf(output.mime) || DEFAULT_OUTPUT.mime };
}

const BASE64_MARK = ';base64,';
/**
 * A line break anywhere in the URL makes it invalid. This needs its own check, because `atob`
 * skips `\n` and `\r` and would accept wrapped data.
 */
const LINE_BREAKS = ['\n', '\r', '\u2028', '\u2029'];

type DecodeBase64 = (base64: string) => Uint8Array<ArrayBuffer>;

/**
 * Uses string positions instead of a regular expression, because the text can have tens of megabytes. The main process
 * passes its own decoder, because this one would block it.
 */
export function parseImageDataUrl(dataUrl: unknown, decode: DecodeBase64 = decodeBase64): TilePicture {
  // Anything but a string becomes an empty text, which then fails the 'data:' check and gets the
  // same error as a malformed URL.
  const text = typeof dataUrl === 'string' ? dataUrl : '';
  // In 'data:image/png;base64,AQID' the first semicolon is at 14 and the mark has 8 characters, so
  // the data starts at 22. Because the mark must stand at the first semicolon, a parameter such as
  // `charset` makes the URL invalid. Without a semicolon the position is -1, which fails the
  // comparison below.
  const mimeEnd = text.indexOf(';');
  const dataStart = mimeEnd + BASE64_MARK.length;
  const isDataUrl =
    text.startsWith('data:') &&
    mimeEnd > 'data:'.length &&
    text.startsWith(BASE64_MARK, mimeEnd) &&
    text.length > dataStart &&
    !LINE_BREAKS.some((lineBreak) => text.includes(lineBreak));
  if (!isDataUrl) throw codedError('invalid_result_data_url');

  const mime = text.slice('data:'.length, mimeEnd).trim() || DEFAULT_OUTPUT.mime;
  // The comparison is case-sensitive, so 'IMAGE/PNG' is rejected.
  if (!mime.startsWith('image/')) throw codedError('invalid_result_mime');
  const base64 = text.slice(dataStart);
  const bytes = decode(base64);
  // An empty array is how a decoder reports invalid data, so a decoder passed by the caller should
  // return one instead of throwing if this error code is wanted.
  if (!bytes.length) throw codedError('empty_result_image');
  // The URL is put together again with the trimmed or default type, and the base64 text is kept
  // unchanged.
  return { mime, bytes, dataUrl: `data:${mime}${BASE64_MARK}${base64}` };
}

/** Returns how the source texture was created, based on the type of its history entry. */
export function tileSourceProvenance(historyType: unknown): TileSourceProvenance {
  // The types are compared exactly, so a missing entry or a type in lower case counts as
  // 'unknown'.
  switch (historyType) {
    case 'TEXTURE_EXTRACTION':
      return 'get_texture';
    case 'SEAMLESS_TEXTURE':
    case 'SEAMLESS_PRO':
      return 'seamless_texture';
    case 'TILE_MANAGER':
      return 'tile_manager';
    default:
      return 'unknown';
  }
}

export interface TileRenderResult {
  request: TileManagerRequest;
  payload: { tempTaskId?: string | null };
  assetId: string;
  /** Null for an image that is only stored for a team. */
  finalPath: string | null;
  historyId: string;
}

/**
 * The asset id is also the task id, and an empty temporary id becomes null. The MIME type is the
 * one read from the data URL and appears under two names.
 */
export function buildTileManagerCompletedEvent({ request, payload, assetId, finalPath, historyId }: TileRenderResult) {
  return {
    tempTaskId: payload.tempTaskId || null,
    taskId: assetId,
    assetId,
    finalPath,
    historyId,
    sourceAssetId: request.source.assetId,
    sourceNodeId: request.source.nodeId,
    boardId: request.boardId,
    type: 'tile_manager',
    label: 'Tile Manager',
    historyType: 'TILE_MANAGER',
    feature: 'tile_manager',
    mode: 'render',
    assetType: 'image',
    resultMime: request.result.mime,
    mimeType: request.result.mime,
  } as const;
}

/**
 * The first present value is chosen before it is checked for text. A number in first place
 * therefore results in null, even if a later value is valid text.
 */
function firstText(...values: readonly unknown[]): string | null {
  return textOf(firstPresent(...values)) || null;
}

/** Returns no bytes if the text is invalid. */
function decodeBase64(base64: string): Uint8Array<ArrayBuffer> {
  // If `atob` throws, this stays empty and leads to an array of length 0, which the caller turns
  // into 'empty_result_image'.
  let binary = '';
  try {
    binary = atob(base64);
  } catch {
    // The caller reports that there is no image.
  }
  const bytes = new Uint8Array(binary.length);
  // `atob` returns one character per byte with a code from 0 to 255, so each code fits into one
  // element: 'AQID' becomes 1, 2, 3.
  for (let index = 0; index < binary.length; index += 1) bytes[index] = binary.charCodeAt(index);
  return bytes;
}
