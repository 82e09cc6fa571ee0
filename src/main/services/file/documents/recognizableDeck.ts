/**
 * The server recognizes a presentation by two file names near its start, but valid presentations can have them
 * anywhere. Such files are uploaded as a copy in which these two come first.
 */
import { tmpdir } from 'node:os';
import { documentKindOf, hasDocumentSignature } from '../../../../shared/board/assets/boardDocuments.ts';
import { codeOf } from '../../../../shared/errors/codedError.ts';
import { moveZipFilesToFront } from '../../../../shared/office/zipOrder.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { type SourceFile, withSourceFile } from './sourceFile.ts';

const KEY_FILES = ['[Content_Types].xml', 'ppt/presentation.xml'];

export async function withRecognizableDeck<Result>(
  filePath: string,
  source: SourceFile,
  use: (source: SourceFile) => Promise<Result>,
): Promise<Result> {
  const { fileName, signature } = source;
  const head = signature.toString('latin1');
  const isDeck = documentKindOf(fileName) === 'pptx' && head.startsWith('PK\u0003\u0004');
  if (!isDeck || hasDocumentSignature('pptx', head)) return use(source);
  const bytes = await files.readFile(filePath);
  await source.requireUnchanged();
  const copy = reordered(bytes);
  if (!copy) return use(source);
  const folder = await files.makeTempDir(files.join(tmpdir(), 'sorn-deck-'));
  try {
    const copyPath = files.join(folder, fileName);
    await files.writeFile(copyPath, copy, { mode: 0o600 });
    return await withSourceFile(copyPath, use);
  } finally {
    await files.removeDir(folder).catch(() => {}); // The system deletes its temporary files later.
  }
}

/** Returns null for a damaged archive, which is then refused like any other file of the wrong type. */
function reordered(bytes: Uint8Array): Uint8Array | null {
  try {
    return moveZipFilesToFront(bytes, KEY_FILES);
  } catch (error) {
    if (codeOf(error)?.startsWith('office_file_')) return null;
    throw error;
  }
}
