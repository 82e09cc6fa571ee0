/** Returns whether the bytes of a library file are of the type that an import expects. */
import type { LibraryImportKind } from '../../../../shared/channels/fileLibrary.ts';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';

const MIB = 1024 * 1024;
const COMPOUND_DOCUMENT = Buffer.from('d0cf11e0a1b11ae1', 'hex');
const PRESENTATION_STREAM = Buffer.from('PowerPoint Document\0', 'utf16le');

const IMPORTS: Readonly<
  Record<
    LibraryImportKind,
    { maxBytes: number; mismatch: string; matches: (bytes: Buffer) => boolean | Promise<boolean> }
  >
> = {
  pdf: {
    maxBytes: 100 * MIB,
    mismatch: 'file_library_import_not_pdf',
    matches: (bytes) => bytes.subarray(0, 1024).includes('%PDF-'),
  },
  ppt: {
    maxBytes: 100 * MIB,
    mismatch: 'file_library_import_not_ppt',
    matches: (bytes) => bytes.subarray(0, 8).equals(COMPOUND_DOCUMENT) && bytes.includes(PRESENTATION_STREAM),
  },
  pptx: {
    maxBytes: 100 * MIB,
    mismatch: 'file_library_import_not_ppt',
    matches: (bytes) => isPackage(bytes, 'ppt/presentation.xml'),
  },
  xlsx: {
    maxBytes: 10 * MIB,
    mismatch: 'file_library_import_not_xlsx',
    matches: (bytes) => isPackage(bytes, 'xl/workbook.xml'),
  },
  xlsm: {
    maxBytes: 10 * MIB,
    mismatch: 'file_library_import_not_xlsx',
    matches: (bytes) => isPackage(bytes, 'xl/workbook.xml'),
  },
};

export function importRuleOf(kind: string) {
  const rule = Object.entries(IMPORTS).find(([name]) => name === kind)?.[1];
  if (!rule) throw codedError('file_library_format_unsupported');
  return rule;
}

async function isPackage(bytes: Buffer, mainPart: string): Promise<boolean> {
  const archive = await files.loadZipArchive(bytes).catch(() => null);
  return Boolean(archive?.entry('[Content_Types].xml') && archive.entry(mainPart));
}
