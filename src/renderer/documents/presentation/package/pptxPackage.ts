/** An opened PPTX file. The writer changes `entries` in place. */
import { parseXml } from '../../../../shared/office/xmlElements.ts';
import { readZipArchive, type ZipLimits } from '../../../../shared/office/zipArchive.ts';
import { type Relationships, readRelationships, relationshipsPathOf } from './relationships.ts';

export interface PptxPackage {
  /** Maps part paths such as "ppt/presentation.xml" to their bytes, in the order of the file. */
  entries: Map<string, Uint8Array<ArrayBuffer>>;
  /** The SHA-256 hash of the opened file. */
  originalHash: string;
}

/** Uploads are limited to 50 MiB, and real presentations grow little when unpacked. */
const LIMITS: ZipLimits = { maxParts: 20_000, maxPartBytes: 256 * 1024 ** 2, maxTotalBytes: 512 * 1024 ** 2 };

export async function openPptxPackage(bytes: Uint8Array): Promise<PptxPackage> {
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes as Uint8Array<ArrayBuffer>));
  const originalHash = Array.from(digest, (byte) => byte.toString(16).padStart(2, '0')).join('');
  return { entries: readZipArchive(bytes, LIMITS), originalHash };
}

export function readText({ entries }: PptxPackage, path: string): string | null {
  const bytes = entries.get(path);
  return bytes ? new TextDecoder().decode(bytes) : null;
}

export function writeText({ entries }: PptxPackage, path: string, text: string): void {
  entries.set(path, new TextEncoder().encode(text));
}

export function readRels(archive: PptxPackage, path: string): Relationships {
  const text = readText(archive, relationshipsPathOf(path));
  return text === null ? new Map() : readRelationships(parseXml(text));
}
