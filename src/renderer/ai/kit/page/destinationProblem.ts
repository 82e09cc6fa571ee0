/** Tells why a result can't be added to the chosen board. */
import { namesTeamBoard } from '../../../../shared/teams/teamValues.ts';
import type { ToolSession } from './useTool.ts';

type Destination = Pick<ToolSession, 'boardId'> & {
  tool: Pick<ToolSession['tool'], 'needsBoard'>;
  board: Pick<ToolSession['board'], 'status'> & { session: { viewOnly: string | null } | null };
};

export interface DestinationProblem {
  /** A key of `aiTools:destination`. */
  text: 'readOnly' | 'notOpened' | 'failed';
  /** False if the tool can still run, and its result is only added to the history. */
  isBlocking: boolean;
}

export function destinationProblemOf({ tool, boardId, board }: Destination): DestinationProblem | null {
  // A team pays for the results on its boards. Without the board, the run would use up the user's own quota.
  const isBlocking = Boolean(tool.needsBoard) || namesTeamBoard(boardId);
  if (board.session?.viewOnly) return { text: 'readOnly', isBlocking };
  if (board.status !== 'failed') return null;
  return { text: isBlocking ? 'notOpened' : 'failed', isBlocking };
}
