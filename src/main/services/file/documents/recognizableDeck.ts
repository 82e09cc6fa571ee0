/**
 * The server recognizes a presentation by two file names near its start, but valid presentations can have them
 * anywhere. Such files are uploaded as a copy in which these two come first.
 */
import { privateTempFolder } from '../../../../desktop/application/privateFolder.ts';
import { documentKindOf, hasDocumentSignature } from '../../../../shared/board/assets/boardDocuments.ts';
import { codeOf } from '../../../../shared/errors/codedError.ts';
import { moveZipFilesToFront } from '../../../../shared/office/zipOrder.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { createJobFolder, removeLeftovers } from '../presentations/jobFolders.ts';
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
  const root = privateTempFolder('sorn-deck');
  // A quit during an upload leaves the copy, and not every system deletes its temporary files.
  void removeLeftovers(root);
  const folder = await createJobFolder(root);
  try {
    const copyPath = files.join(folder.path, fileName);
    await files.writeFile(copyPath, copy, { mode: 0o600 });
    return await withSourceFile(copyPath, use);
  } finally {
    await folder.dispose().catch(() => {}); // A later upload deletes it.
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
