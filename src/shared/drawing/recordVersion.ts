/** The version fields that manifests, pages and master pages have in common. */

import { codedError } from '../errors/codedError.ts';
import { finiteNumberOf, type LooseRecord } from '../records/looseValues.ts';
import { normalizeIso, normalizeRevision } from './drawingValues.ts';

export interface RecordVersion {
  revision: number;
  /** Set by the first version. */
  createdAt: string;
  updatedAt: string;
}

export interface NormalizeOptions<Stored extends RecordVersion> {
  /** The stored record that is replaced. It provides the fields that are missing in the value. */
  previous?: Stored | null | undefined;
  /** Creates a new version, regardless of the revision in the value. */
  incrementRevision?: boolean;
  /** Set this for everything that comes from a file or a server. */
  requireSchemaVersion?: boolean;
  now?: string;
}

export function nextRecordVersion<Stored extends RecordVersion>(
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

/** Returns the fields of the value, completed with those of the previous record. */
export function withPreviousFields(value: LooseRecord, previous: object | null | undefined): LooseRecord {
  const given = Object.entries(value).filter(([, field]) => field !== undefined && field !== null);
  return { ...previous, ...Object.fromEntries(given) };
}
