/** A PPTX file as its parts. Nothing is read from the archive after opening; the writer changes `entries` in place. */
import { parseXml } from '../../../../shared/office/xmlElements.ts';
import { readZipArchive, type ZipLimits } from '../../../../shared/office/zipArchive.ts';
import { type Relationships, readRelationships, relationshipsPathOf } from './relationships.ts';

export interface PptxPackage {
  /** Part path ("ppt/presentation.xml") to bytes, in the order of the file. */
  entries: Map<string, Uint8Array<ArrayBuffer>>;
  /** SHA-256 of the whole file as it was opened. */
  originalHash: string;
}

/** A document upload has at most 50 MiB, and sound decks grow little when they are unpacked. */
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
