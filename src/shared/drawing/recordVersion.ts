/** How a stored record follows the one that it replaces; the same for heads, pages and master pages. */

import { codedError } from '../errors/codedError.ts';
import { finiteNumberOf, type LooseRecord } from '../records/looseValues.ts';
import { normalizeIso, normalizeRevision } from './drawingValues.ts';

export interface RecordVersion {
  revision: number;
  /** Fixed by the first version. */
  createdAt: string;
  updatedAt: string;
}

export interface NormalizeOptions<Stored extends RecordVersion> {
  /** The stored record that this one replaces: it fills what the value lacks. */
  previous?: Stored | null | undefined;
  /** This record is a new version, whatever revision the value carries. */
  incrementRevision?: boolean;
  /** For everything that comes from a file or a server. */
  requireSchemaVersion?: boolean;
  now?: string;
}

export function versionOf<Stored extends RecordVersion>(
  value: LooseRecord,
  { previous, incrementRevision = false, now = new Date().toISOString() }: NormalizeOptions<Stored>,
): RecordVersion {
  return {
    revision: incrementRevision
      ? normalizeRevision(previous?.revision, 0) + 1
      : normalizeRevision(value.revision ?? previous?.revision),
    createdAt: normalizeIso(previous?.createdAt ?? value.createdAt, now),
    updatedAt: incrementRevision ? now : normalizeIso(value.updatedAt, now),
  };
}

export function assertSchemaVersion(value: LooseRecord, expected: number, refusal: string): void {
  if (finiteNumberOf(value.schemaVersion) !== expected) throw codedError(refusal);
}

/** The value's fields, and the previous record's where the value has none. */
export function completedBy(value: LooseRecord, previous: object | null | undefined): LooseRecord {
  const given = Object.entries(value).filter(([, field]) => field !== undefined && field !== null);
  return { ...previous, ...Object.fromEntries(given) };
}
