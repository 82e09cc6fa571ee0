import { codedError } from '../../../shared/errors/codedError.ts';
import { type InvokeMain, invokeMain } from '../../bridge/index.ts';

/**
 * Returns a stored file unchanged. Rejects if it is not available now. `sharedBoardId` is required for files that only the
 * members of a project may read.
 */
export async function readStoredFile(
  assetId: string,
  sharedBoardId: string | null,
  invoke: InvokeMain = invokeMain,
): Promise<Blob> {
  const loaded = await invoke('asset:load', { assetId, sharedBoardId, asAddress: true });
  const file = 'address' in loaded ? await fetch(loaded.address) : null;
  const failureCode = 'failureCode' in loaded ? loaded.failureCode : null;
  if (!file?.ok) throw codedError('board_document_source_load_failed', { failureCode });
  return file.blob();
}
