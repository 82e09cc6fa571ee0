/** The list of furniture models that the model host publishes. */
import type { FurnitureLamp, FurnitureModelFacts, Sides } from '../../../../shared/channels/furniture3d.ts';
import { isRecord, recordOf } from '../../../../shared/records/looseValues.ts';

/**
 * Inclusive limit of 4 * 1024 * 1024 = 4,194,304 bytes. An entry that declares one byte more is
 * dropped, and the download of a model stops at the same number.
 */
export const MAX_MODEL_BYTES = 4 * 1024 * 1024;

export interface FurnitureModelEntry extends FurnitureModelFacts {
  file: string;
  sha256: string;
  bytes: number;
}

export interface FurnitureManifest {
  version: string;
  items: Readonly<Record<string, FurnitureModelEntry>>;
}

const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/;
/** The version becomes a folder name on this computer, so it may not contain dots. */
const VERSION = /^v[a-z0-9_-]{1,40}$/i;
/**
 * Slashes are not in the allowed set, so the name stays a single path part below the version
 * folder, both on disk and in the address.
 */
const FILE = /^[A-Za-z0-9._-]{1,120}\.glb$/i;
const SHA256 = /^[0-9a-f]{64}$/;
const LAMPS: readonly unknown[] = ['pendant', 'floor', 'table', 'wall', 'other'] satisfies FurnitureLamp[];
const SIDES_MM = [5, 6000] as const;

export function isManifestVersion(value: unknown): value is string {
  return typeof value === 'string' && VERSION.test(value);
}

/** Returns null if the value is not the id of a library item. */
export function normalizeFurnitureItemId(value: unknown): string | null {
  const id = typeof value === 'string' ? value.trim().toLowerCase() : '';
  return UUID.test(id) ? id : null;
}

/** Damaged entries are omitted. Returns null if the whole manifest is invalid. */
export function normalizeFurnitureModelManifest(value: unknown): FurnitureManifest | null {
  const { version, items } = recordOf(value);
  if (!isManifestVersion(version) || !isRecord(items)) return null;
  const entries = Object.entries(items).flatMap(([key, entry]) => {
    // Keys are lowercased here, so two keys that differ only in case become one id, and the later
    // entry wins in Object.fromEntries.
    const [id, read] = [normalizeFurnitureItemId(key), readEntry(entry)];
    return id && read ? [[id, read] as const] : [];
  });
  return { version, items: Object.fromEntries(entries) };
}

function readEntry(value: unknown): FurnitureModelEntry | null {
  const { file, sha256, bytes, size, lamp, sizeMm } = recordOf(value);
  if (typeof file !== 'string' || !FILE.test(file) || typeof sha256 !== 'string' || !SHA256.test(sha256)) return null;
  if (typeof bytes !== 'number' || !Number.isInteger(bytes) || bytes < 1 || bytes > MAX_MODEL_BYTES) return null;
  // A wrong size costs the whole entry, while a wrong sizeMm or an unknown lamp costs only that
  // field.
  if (!isSides(size, (side) => side > 0)) return null;
  // The range is checked before rounding: 4.9 is refused although it would round to 5, while 460.4
  // passes and is stored as 460.
  const isReal = isSides(sizeMm, (side) => side >= SIDES_MM[0] && side <= SIDES_MM[1]);
  return {
    file,
    sha256,
    bytes,
    size,
    ...(LAMPS.includes(lamp) && { lamp: lamp as FurnitureLamp }),
    ...(isReal && { sizeMm: sizeMm.map(Math.round) as Sides }),
  };
}

/**
 * Number.isFinite does not convert its argument, so a numeric string such as '5' fails here, as do
 * NaN and Infinity.
 */
function isSides(value: unknown, isAllowed: (side: number) => boolean): value is Sides {
  return Array.isArray(value) && value.length === 3 && value.every((side) => Number.isFinite(side) && isAllowed(side));
}
