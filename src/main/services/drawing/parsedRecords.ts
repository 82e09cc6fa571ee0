/**
 * Caches parsed records by the bytes of their files. Every save reads its document first, and parsing takes much longer
 * than comparing bytes.
 */

/** The total size of the files whose records are cached. */
const MAX_BYTES = 64 * 1024 * 1024;
/** One each for the current file, the backup and the next file. */
const VERSIONS = 3;

interface Version {
  bytes: Buffer;
  record: unknown;
}

export interface ParsedRecords {
  get(key: string, bytes: Buffer): unknown;
  add(key: string, bytes: Buffer, record: unknown): void;
}

export function createParsedRecords(maxBytes = MAX_BYTES): ParsedRecords {
  /** Keys are ordered by last use, and the versions of each key by age, the newest last. */
  const records = new Map<string, Version[]>();
  let total = 0;

  function put(key: string, versions: Version[]): void {
    total += sizeOf(versions) - sizeOf(records.get(key) ?? []);
    records.delete(key);
    records.set(key, versions);
  }

  return {
    get(key, bytes) {
      const versions = records.get(key);
      const known = versions?.find((version) => version.bytes.equals(bytes));
      if (versions && known) put(key, versions);
      return known?.record;
    },
    add(key, bytes, record) {
      put(key, [...(records.get(key) ?? []), { bytes, record }].slice(-VERSIONS));
      for (const [oldest, versions] of records) {
        if (total <= maxBytes) break;
        total -= sizeOf(versions);
        records.delete(oldest);
      }
    },
  };
}

function sizeOf(versions: readonly Version[]): number {
  return versions.reduce((total, { bytes }) => total + bytes.length, 0);
}
