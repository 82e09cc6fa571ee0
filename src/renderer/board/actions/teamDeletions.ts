/** The server decides who may delete which items of a team's board, such as an item that waits for an AI result. */
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { namesTeamBoard } from '../../../shared/teams/teamValues.ts';
import { currentExpectedUserId, type InvokeMain, invokeMain } from '../../bridge/index.ts';

/** The server accepts no more in one request. */
const MOST_NODES = 10_000;

/**
 * Returns false only if the server forbids it. Users can also delete items while they are offline: the server checks
 * these edits when it receives them.
 */
export async function canDeleteNodes(
  boardId: ProjectId,
  nodeIds: readonly string[],
  invoke: InvokeMain = invokeMain,
): Promise<boolean> {
  if (!namesTeamBoard(boardId)) return true;
  const expectedUserId = currentExpectedUserId() ?? '';
  for (let start = 0; start < nodeIds.length; start += MOST_NODES) {
    const request = { expectedUserId, boardId, nodeIds: nodeIds.slice(start, start + MOST_NODES) };
    try {
      const answer = await invoke('board-share:check-team-node-delete', request);
      if (answer.success && !answer.allowed) return false;
    } catch (error) {
      console.warn('[board] the right to delete items was not checked:', messageOf(error));
    }
  }
  return true;
}
