/**
 * Writes an asset's file to the asset folder only after it is complete and verified. If that fails, the folder is
 * unchanged.
 */
import { randomBytes } from 'node:crypto';
import { createKeyedQueue } from '../../../../../shared/async/keyedQueue.ts';
import { codedError, codeOf } from '../../../../../shared/errors/codedError.ts';
import { isFileContent, sha256Of } from '../../../../utils/contentHash.ts';
import { durableFiles } from '../../../../utils/durableFiles.ts';
import { localFileStorageService as files } from '../../../storage/localFileStorageService.ts';

export interface LocalAssetPublication {
  filePath: string;
  buffer: Uint8Array;
  expectedAssetId: string;
  expectedParentPath: string;
}

const QUARANTINE_FOLDER = '.corrupt';
const MAX_QUARANTINED = 128;

/** The same asset may be saved several times at once. The first save writes the file, and the others find it. */
const publications = createKeyedQueue();

export async function publishLocalAssetAtomically(publication: LocalAssetPublication): Promise<void> {
  const { filePath, buffer, expectedAssetId, expectedParentPath } = publication;
  if (!(buffer instanceof Uint8Array) || (await sha256Of(buffer)) !== expectedAssetId) {
    throw codedError('asset_local_publish_checksum_invalid');
  }
  await requireSafeParent(filePath, expectedParentPath);
  await publications.run(durableFiles.pathKey(filePath), () => publish(publication));
}

async function publish({ filePath, buffer }: LocalAssetPublication): Promise<void> {
  const status = await durableFiles.statusOf(filePath);
  if (status && !status.isFile()) throw codedError('asset_local_publish_target_unsafe');
  if (status?.size === buffer.length && (await isFileContent(filePath, buffer))) return;
  if (status) await quarantine(filePath);
  await durableFiles.replace(filePath, buffer);
  if (!(await isFileContent(filePath, buffer))) throw codedError('asset_local_publish_verify_failed');
}

async function requireSafeParent(filePath: string, expectedParentPath: string): Promise<void> {
  const parent = files.resolve(files.dirname(filePath));
  const isExpected = durableFiles.pathKey(parent) === durableFiles.pathKey(files.resolve(expectedParentPath));
  if (!isExpected || !(await durableFiles.statusOf(parent))?.isDirectory()) {
    throw codedError('asset_local_publish_parent_unsafe');
  }
}

/**
 * Renames a file whose content does not match its name instead of deleting it, because it may be the last copy of an
 * image.
 */
async function quarantine(filePath: string): Promise<void> {
  const folder = files.join(files.dirname(filePath), QUARANTINE_FOLDER);
  await durableFiles.openFolder(folder, { create: true, unsafe: 'asset_local_publish_quarantine_unsafe' });
  if ((await files.readDir(folder)).length >= MAX_QUARANTINED) {
    throw codedError('asset_local_publish_quarantine_backpressure');
  }
  const name = `${files.basename(filePath)}.${randomBytes(12).toString('hex')}.corrupt`;
  try {
    await files.chmod(filePath, 0o600);
    await files.rename(filePath, files.join(folder, name));
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') throw error; // The file was deleted meanwhile.
  }
}
