import type { ProjectId } from '../../../shared/ids.ts';
import { type InvokeMain, invokeMain } from '../../bridge/index.ts';

/** Returns whether the server has the file and lets the account read it on this board. */
export async function isReadableOnBoard(
  { assetId, boardId }: { assetId: string; boardId: ProjectId },
  invoke: InvokeMain = invokeMain,
): Promise<boolean> {
  const answer = await invoke('asset:load', { assetId, sharedBoardId: boardId, authorizeOnly: true });
  return 'ok' in answer && answer.ok;
}
