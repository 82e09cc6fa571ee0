/** The format of stored geometry: a document ("geometry.json") and the maps one after another ("maps.bin"). */
import { codedError } from '../../../../shared/errors/codedError.ts';
import { isRecord, type LooseRecord, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import { numberOf } from '../../../../shared/records/numbers.ts';
import type { GeometryMapBytes, StoredGeometry } from '../../../../shared/vision/caches.ts';
import { maskBytesOf, parseJson } from './storedFields.ts';

/**
 * Written into every document and compared strictly on reading, so raising it turns all geometry
 * stored before into cache misses.
 */
export const GEOMETRY_CACHE_VERSION = 2;
export const GEOMETRY_FILE_NAME = 'geometry.json';
export const MAPS_FILE_NAME = 'maps.bin';
/**
 * Applies to the three maps together. A pixel takes 12 bytes for its point, 12 for its normal and
 * 1 for the mask, so 25 bytes in total and at most 2,684,354 pixels.
 */
export const MAX_MAP_BYTES = 64 * 1024 * 1024;

const FLOAT_BYTES = 4;
const AXES = 3;

/**
 * `byteLength` and `byteOffset` count bytes, while `length` counts values. For float32 the byte
 * length is therefore four times `length`.
 */
interface MapRecord {
  byteLength: number;
  byteOffset: number;
  dtype: 'float32' | 'uint8';
  length: number;
}

/**
 * Describes where each map lies in the joined buffer. For a 2x1 image, points take bytes 0 to 23,
 * normals 24 to 47 and the mask 48 to 49, so `byteLength` is 50.
 */
export interface MapsDescriptor {
  byteLength: number;
  height: number;
  mask: MapRecord;
  normal: MapRecord;
  points: MapRecord;
  width: number;
}

/**
 * Validates what a page has measured before anything is written. `geometry` may contain the size instead of the maps.
 */
export function normalizeMaps(value: unknown, geometry: unknown): GeometryMapBytes {
  const maps = recordOf(value);
  // The size given with the maps wins. `??` falls back for a missing value but not for 0, which
  // `readSide` then rejects.
  const width = readSide(maps.width ?? recordOf(geometry).width, 'width');
  const height = readSide(maps.height ?? recordOf(geometry).height, 'height');
  const pixels = width * height;
  const points = floatBytesOf(maps.points, 'maps.points');
  const normal = floatBytesOf(maps.normal ?? maps.normals, 'maps.normal');
  const mask = maskBytesOf(unwrap(maps.mask ?? maps.validMask));
  if (!mask) throw failure('invalid_maps', 'maps.mask must be a Uint8Array-compatible value.');
  // Lengths are compared in bytes. A 4x3 image has 12 pixels, so points and normals need 144 bytes
  // each and the mask needs 12.
  const counts = [
    { bytes: points, expected: pixels * AXES * FLOAT_BYTES, code: 'points', text: 'points', per: '*3 Float32' },
    { bytes: normal, expected: pixels * AXES * FLOAT_BYTES, code: 'normal', text: 'normal', per: '*3 Float32' },
    { bytes: mask, expected: pixels, code: 'mask', text: 'mask', per: ' Uint8' },
  ];
  for (const { bytes, expected, code, text, per } of counts) {
    if (bytes.length === expected) continue;
    throw failure(`invalid_${code}_length`, `MoGe-2 ${text} map must contain width*height${per} values.`);
  }
  if (points.length + normal.length + mask.length > MAX_MAP_BYTES) {
    throw failure('maps_too_large', 'MoGe-2 geometry maps are too large.');
  }
  // The mask is copied here, while `floatBytesOf` has already copied the other two. The result
  // shares no memory with the value that was passed in.
  return { width, height, points, normal, mask: new Uint8Array(mask) };
}

/**
 * Takes the lengths of the maps as they are, so these must already fit `width` and `height`, as
 * `normalizeMaps` ensures.
 */
export function buildGeometryDocument({
  assetKey,
  geometry,
  maps,
  sourceImageHash,
}: {
  assetKey: string;
  geometry: unknown;
  maps: GeometryMapBytes;
  sourceImageHash: unknown;
}) {
  const { width, height, points, normal, mask } = maps;
  // The round trip through JSON detaches the copy from the caller's object and leaves the values a
  // later read will see: undefined fields disappear and NaN becomes null.
  const copied = recordOf(parseJson(Buffer.from(JSON.stringify(recordOf(geometry)))));
  const floats = (byteLength: number, byteOffset: number): MapRecord => ({
    byteLength,
    byteOffset,
    dtype: 'float32',
    length: byteLength / FLOAT_BYTES,
  });
  // Each offset is the sum of the lengths before it. This must match the order in which the
  // buffers are joined below, or readers would cut the maps at the wrong places.
  const descriptor: MapsDescriptor = {
    byteLength: points.length + normal.length + mask.length,
    height,
    mask: {
      byteLength: mask.length,
      byteOffset: points.length + normal.length,
      dtype: 'uint8',
      length: mask.length,
    },
    normal: floats(normal.length, points.length),
    points: floats(points.length, 0),
    width,
  };
  // An invalid hash is stored as null here, which a reader takes as "no hash" and not as damage.
  const document = {
    version: GEOMETRY_CACHE_VERSION,
    assetKey,
    savedAt: new Date().toISOString(),
    width,
    height,
    geometry: copied,
    intrinsicsPx: copied.intrinsicsPx || null,
    roomAxis: copied.roomAxis || null,
    sourceImageHash: normalizeSourceImageHash(sourceImageHash),
    maps: descriptor,
  };
  return { document, mapsBuffer: Buffer.concat([points, normal, mask]) };
}

/** Returns null unless the maps have the size that the document states. */
export function validateMapsMeta(document: unknown): MapsDescriptor | null {
  // `outer` is the document without its maps. It supplies the size if the descriptor has none.
  const { maps, ...outer } = recordOf(document);
  if (!isRecord(maps)) return null;
  const [width, height] = [numberOf(maps.width ?? outer.width), numberOf(maps.height ?? outer.height)];
  // Also stops NaN, which would otherwise flow into the expected lengths.
  if (![width, height].every((side) => Number.isInteger(side) && side >= 1)) return null;
  const pixels = width * height;
  const points = readMapRecord(maps.points, 'float32', pixels * AXES);
  const normal = readMapRecord(maps.normal, 'float32', pixels * AXES);
  const mask = readMapRecord(maps.mask, 'uint8', pixels);
  if (!points || !normal || !mask) return null;
  const byteLength = numberOf(maps.byteLength);
  // The map that ends last must end exactly at the stated total, so no map reaches past the buffer
  // and no bytes are left over. The maps may come in any order, because the offsets decide where
  // each one is read.
  const end = Math.max(...[points, normal, mask].map((map) => map.byteOffset + map.byteLength));
  if (byteLength > MAX_MAP_BYTES || end !== byteLength) return null;
  return { byteLength, height, mask, normal, points, width };
}

export function readGeometryDocument(bytes: Uint8Array | null | undefined): LooseRecord | null {
  const document = parseJson(bytes);
  return isRecord(document) ? document : null;
}

/**
 * Checks version, key, hash, descriptor and buffer size before it copies any bytes. One failed
 * check makes the whole entry null, so a caller doesn't get partly valid geometry.
 */
export function materializeGeometry(
  assetKey: string,
  document: LooseRecord | null,
  mapsBuffer: Uint8Array | null | undefined,
): StoredGeometry | null {
  if (document?.version !== GEOMETRY_CACHE_VERSION || document.assetKey !== assetKey) return null;
  const sourceImageHash = readSourceImageHash(document.sourceImageHash);
  const maps = validateMapsMeta(document);
  // Undefined means a damaged hash and rejects the entry, while null means that none was stored
  // and is accepted. A buffer that is even one byte short is rejected too, because `subarray`
  // would shorten the last map without an error.
  if (sourceImageHash === undefined || !maps || mapsBuffer?.length !== maps.byteLength) return null;
  const { width, height } = maps;
  // `subarray` is a view of the shared buffer. The copy gives each map its own memory starting at
  // offset 0, so a Float32Array can be laid over it whatever the alignment of the original.
  const read = ({ byteOffset, byteLength }: MapRecord) =>
    new Uint8Array(mapsBuffer.subarray(byteOffset, byteOffset + byteLength));
  return {
    version: GEOMETRY_CACHE_VERSION,
    assetKey,
    savedAt: textOf(document.savedAt) || null,
    width,
    height,
    geometry: isRecord(document.geometry) ? document.geometry : null,
    intrinsicsPx: document.intrinsicsPx ?? null,
    roomAxis: document.roomAxis ?? null,
    sourceImageHash,
    maps: { width, height, points: read(maps.points), normal: read(maps.normal), mask: read(maps.mask) },
  };
}

/** Validates the fingerprint of an image's pixels. Returns null if it is invalid. */
export function normalizeSourceImageHash(value: unknown): string | null {
  const hash = textOf(value).toLowerCase();
  return /^[0-9a-f]{16}$/.test(hash) ? hash : null;
}

/** Returns null if the geometry has no hash, and undefined if the stored value is damaged. */
export function readSourceImageHash(value: unknown): string | null | undefined {
  if (value === undefined || value === null || value === '') return null;
  // Turns the null for an invalid value into undefined, so that damage stays distinct from
  // absence. A hash of 15 digits gives undefined.
  return normalizeSourceImageHash(value) ?? undefined;
}

/**
 * Accepts a record only if it agrees exactly with the size of the image, without converting types.
 * Points of a 2x1 image need `length` 6 and `byteLength` 24.
 */
function readMapRecord(value: unknown, dtype: MapRecord['dtype'], length: number): MapRecord | null {
  const { byteOffset, byteLength, ...map } = recordOf(value);
  if (typeof byteOffset !== 'number' || !Number.isSafeInteger(byteOffset) || byteOffset < 0) return null;
  const expected = length * (dtype === 'float32' ? FLOAT_BYTES : 1);
  if (map.dtype !== dtype || map.length !== length || byteLength !== expected) return null;
  return { byteLength, byteOffset, dtype, length };
}

function readSide(value: unknown, name: string): number {
  const side = numberOf(value);
  if (Number.isSafeInteger(side) && side >= 1) return side;
  throw failure('invalid_size', `maps.${name} must be a positive integer.`);
}

/** Pages usually send the bytes of float arrays. Lists and other typed arrays are converted value by value. */
function floatBytesOf(value: unknown, label: string): Uint8Array<ArrayBuffer> {
  const values = unwrap(value);
  // These types are taken as raw bytes, not as lists of numbers: a Uint8Array with 12 elements
  // holds three floats, not twelve.
  const isRaw = values instanceof Uint8Array || values instanceof ArrayBuffer || values instanceof DataView;
  const numbers = ArrayBuffer.isView(values) && !isRaw && !(values instanceof Float32Array);
  if (Array.isArray(values) || numbers) {
    // A Float64Array or a plain list must be converted by value, because its own bytes, if it has
    // any, aren't laid out as Float32.
    return new Uint8Array(Float32Array.from(values as ArrayLike<number>, Number).buffer);
  }
  const bytes = maskBytesOf(values);
  if (!bytes) throw failure('invalid_maps', `${label} must be a Float32Array-compatible value.`);
  if (bytes.length % FLOAT_BYTES) throw failure('invalid_map_bytes', `${label} bytes are not aligned to Float32.`);
  return new Uint8Array(bytes);
}

/**
 * Lets a map arrive inside an object under `data` or `bytes`. Typed arrays and buffers are objects
 * too, so they are excluded and returned unchanged.
 */
function unwrap(value: unknown): unknown {
  return isRecord(value) && !ArrayBuffer.isView(value) && !(value instanceof ArrayBuffer)
    ? (value.data ?? value.bytes)
    : value;
}

function failure(code: string, message: string): Error {
  return codedError(`material_visualizer_moge2_geometry_cache_${code}`, { message });
}
