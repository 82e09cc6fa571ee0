/**
 * Keeps a copy of each document that was dropped on a board until the board has it. Without it, a document that waits
 * for a connection would be lost if the user deletes the original, for example a download or an item of the library.
 */
import { createKeyedQueue } from '../../../../shared/async/keyedQueue.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { MAX_BOARD_DOCUMENT_BYTES } from '../../../../shared/limits.ts';
import { PATHS } from '../../../utils/appPaths.ts';
import { durableFiles } from '../../../utils/durableFiles.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import { saveAtomically } from '../saveAtomically.ts';

/** Copies that no upload needs any more are deleted after this time, for example if they were locked before. */
const KEPT_MS = 30 * 24 * 60 * 60 * 1000;

interface DroppedDocument {
  userId: string;
  operationKey: string;
  filePath: string;
}

export interface DocumentCopiesOptions {
  now?: () => number;
  /** Returns true while an upload can still continue, even if its board was not opened for months. */
  isNeeded: (operationKey: string) => Promise<boolean>;
}

export function createDocumentCopies({ now = Date.now, isNeeded }: DocumentCopiesOptions) {
  /** Replacing a copy while it is uploaded would count as a changed file. */
  const uploads = createKeyedQueue();
  const cleanedAccounts = new Set<string>();

  /** Folders that are named by an account are deleted together with the account. */
  const accountFolderOf = (userId: string) => files.join(PATHS.DOCUMENT_COPIES_DIR(), userId);
  const folderOf = ({ userId, operationKey }: Omit<DroppedDocument, 'filePath'>) =>
    durableFiles.childPath(accountFolderOf(userId), operationKey, 'board_document_desktop_upload_input_invalid');

  async function deleteOldCopies(userId: string): Promise<void> {
    const root = accountFolderOf(userId);
    const names = await files.readDir(root).catch(() => []); // There is no folder before the first document.
    for (const name of names) {
      const folder = files.join(root, name);
      const status = await files.stat(folder).catch(() => null);
      const isOld = status !== null && status.mtimeMs < now() - KEPT_MS;
      if (isOld && !(await isNeeded(name))) await files.removeDir(folder).catch(() => {});
    }
  }

  /** Returns the path from which the document should be uploaded. */
  async function keep(document: DroppedDocument): Promise<string> {
    const { filePath } = document;
    const copy = files.join(folderOf(document), files.basename(filePath));
    const [original, kept] = await Promise.all([filePath, copy].map((path) => files.lstat(path).catch(() => null)));
    if (!original) return kept ? copy : filePath;
    if (kept?.size === original.size && kept.mtimeMs >= original.mtimeMs) return copy;
    if (!original.isFile() || original.size > MAX_BOARD_DOCUMENT_BYTES) return filePath; // The upload refuses it.
    try {
      await files.ensureDir(folderOf(document));
      await saveAtomically(copy, { copyFrom: filePath });
      const current = await files.lstat(filePath).catch(() => null);
      if (!current || (current.size === original.size && current.mtimeMs === original.mtimeMs)) return copy;
      // Another program is still writing the file, so the copy may mix two versions.
      await files.removeFile(copy);
      return filePath;
    } catch (error) {
      // For example, the disk is full. The original can still be uploaded.
      console.warn('[board-documents] a document was not copied:', codeOf(error) ?? messageOf(error));
      return filePath;
    }
  }

  return {
    async keep(document: DroppedDocument): Promise<string> {
      const { userId, operationKey } = document;
      if (!cleanedAccounts.has(userId)) {
        cleanedAccounts.add(userId);
        await deleteOldCopies(userId);
      }
      return uploads.run(operationKey, () => keep(document));
    },

    async remove(document: Omit<DroppedDocument, 'filePath'>): Promise<void> {
      await files.removeDir(folderOf(document)).catch(() => {}); // It is deleted later, as an old copy.
    },
  };
}
