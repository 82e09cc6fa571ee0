/** Changes individual parts of an office package. */
import { strFromU8, strToU8, zipSync } from 'fflate';
import { codedError, codeOf } from '../../../../../shared/errors/codedError.ts';
import { MAX_OFFICE_FILE_BYTES } from '../../../../../shared/limits.ts';
import { readZipArchive } from '../../../../../shared/office/zipArchive.ts';

/**
 * Unpacks a whole office package into a map from part name to bytes, lets callers read or replace
 * single parts as text, and zips the map again. The map is changed in place, so the same map has
 * to go to closePackage for a change to reach the output.
 */
const LIMITS = { maxParts: 20_000, maxPartBytes: 256 * 1024 * 1024, maxTotalBytes: 256 * 1024 * 1024 };
const MAX_PART_XML_BYTES = 4 * 1024 * 1024;

export type PackageFiles = Map<string, Uint8Array>;

const REASONS = { office_file_encrypted: 'encrypted', office_file_damaged: 'damaged' } as const;

/** Counts the sizes while unpacking, because a ZIP bomb declares wrong ones. */
export function openPackage(bytes: Uint8Array): PackageFiles {
  try {
    return new Map(readZipArchive(bytes, LIMITS));
  } catch (cause) {
    // A code without an entry in REASONS is reported as a file that is too large, with an
    // undefined reason.
    const reason = REASONS[codeOf(cause) as keyof typeof REASONS];
    throw codedError(reason ? 'office_unsupported_file' : 'office_file_too_large', { reason, cause });
  }
}

export function textPart(files: PackageFiles, name: string): string | null {
  const data = files.get(name);
  // Null stands for a missing part as well as for one above 4 MiB. An empty part gives an empty
  // text.
  return data && data.length <= MAX_PART_XML_BYTES ? strFromU8(data) : null;
}

export function writeTextPart(files: PackageFiles, name: string, text: string): void {
  files.set(name, strToU8(text));
}

export function closePackage(files: PackageFiles): Uint8Array {
  const bytes = zipSync(Object.fromEntries(files), { level: 9 });
  if (bytes.length > MAX_OFFICE_FILE_BYTES) throw codedError('office_file_too_large');
  return bytes;
}
