/** Provides the files of 3D models. They are downloaded once and then read from this computer. */

import { codedError } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { type InvokeMain, invokeMain } from '../../bridge/index.ts';

export interface ModelFile {
  bytes: Uint8Array<ArrayBuffer>;
  path: string;
}

/** Returns the local path of the file. Rejects if it is not available at the moment. */
export async function modelPath(
  assetId: string,
  boardId: ProjectId | null,
  invoke: InvokeMain = invokeMain,
): Promise<string> {
  const own = await invoke('threed:resolve-model-asset', { assetId });
  // The model may belong to another user who shares it on a board.
  const found =
    own.ok || !boardId ? own : await invoke('threed:resolve-model-asset', { assetId, sharedBoardId: boardId });
  if (!found.localPath) throw codedError(found.error ?? found.status);
  return found.localPath;
}

export async function readModel(
  assetId: string,
  boardId: ProjectId | null,
  invoke: InvokeMain = invokeMain,
): Promise<ModelFile> {
  const path = await modelPath(assetId, boardId, invoke);
  const read = await invoke('read-local-file', path);
  if (!read.success) throw codedError(read.error);
  return { bytes: new Uint8Array(read.buffer), path };
}
