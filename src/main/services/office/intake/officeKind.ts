/**
 * Determines the type of an office file from its content. By checking only the name, any file could be opened in an
 * editor.
 */
import { codedError } from '../../../../shared/errors/codedError.ts';
import { type OfficeFileKind, officeKindOfName } from '../../../../shared/office/officeFiles.ts';
import { listParts, readPart, readPartStart } from '../zipParts.ts';
import { isCompleteCompoundFile } from './compoundFile.ts';

/** The reason why a file was refused, for the error message. */
export type RefusedReason = 'encrypted' | 'damaged' | 'type';

const ZIP = Buffer.from([0x50, 0x4b, 0x03, 0x04]);
const COMPOUND = Buffer.from([0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1]);
const HWP_3 = Buffer.from('HWP Document File', 'latin1');
const HWP_5_STREAM = Buffer.from('FileHeader', 'utf16le');
const PROTECTED_PACKAGE = Buffer.from('EncryptedPackage', 'utf16le');

const MAIN_PARTS = { docx: 'word/document.xml', xlsx: 'xl/workbook.xml', pptx: 'ppt/presentation.xml' } as const;
const HWPX_TYPE = 'application/hwp+zip';
const MAX_TYPE_BYTES = 64;

export function inspectOfficeFile(
  name: string,
  bytes: Uint8Array,
): { kind: OfficeFileKind } | { refused: RefusedReason } {
  const kind = officeKindOfName(name);
  const content = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (!kind) return { refused: 'type' };
  const isCompound = startsWith(content, COMPOUND);
  if (kind === 'hwp') {
    if (startsWith(content, HWP_3)) return { kind };
    if (!isCompound || !content.includes(HWP_5_STREAM)) return { refused: 'type' };
    return isCompleteCompoundFile(content) ? { kind } : { refused: 'damaged' };
  }
  if (isCompound) {
    const isProtected = content.includes(PROTECTED_PACKAGE);
    if (isProtected && !isCompleteCompoundFile(content)) return { refused: 'damaged' };
    // Word itself asks for the password. None of the other editors can open protected files.
    if (kind === 'docx' && isProtected) return { kind };
    return { refused: isProtected ? 'encrypted' : 'type' };
  }
  if (!startsWith(content, ZIP)) return { refused: 'type' };
  const parts = listParts(bytes);
  if (!parts) return { refused: 'damaged' };
  if (kind === 'hwpx') {
    const mimetype = parts.find((part) => part.name === 'mimetype');
    const type = mimetype && readPart(bytes, mimetype, MAX_TYPE_BYTES);
    return type && Buffer.from(type).toString('utf8').trim() === HWPX_TYPE ? { kind } : { refused: 'type' };
  }
  if (!parts.some((part) => part.name === MAIN_PARTS[kind])) return { refused: 'type' };
  // The formats don't allow document type declarations, which an entity expansion attack needs.
  const hasEntities = parts.some(
    (part) => /\.(xml|rels)$/i.test(part.name) && readPartStart(bytes, part).includes('<!DOCTYPE'),
  );
  return hasEntities ? { refused: 'damaged' } : { kind };
}

/** For files that the server already has. Protected ones are allowed, because the editor asks for the password. */
export function requireEditableKind(name: string, bytes: Uint8Array): OfficeFileKind {
  const inspected = inspectOfficeFile(name, bytes);
  if ('kind' in inspected) return inspected.kind;
  const kind = inspected.refused === 'encrypted' ? officeKindOfName(name) : null;
  if (!kind) throw codedError('office_unsupported_file', { reason: inspected.refused });
  return kind;
}

function startsWith(bytes: Buffer, signature: Buffer): boolean {
  return bytes.subarray(0, signature.length).equals(signature);
}
