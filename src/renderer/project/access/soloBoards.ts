/**
 * Moves the account's own boards from their rows into shared documents if the server supports it. Nobody else gets
 * access, but several computers of the account can then edit a board at the same time.
 */

import { pause } from '../../../shared/async/pause.ts';
import { createSingleFlight } from '../../../shared/async/singleFlight.ts';
import { resolveBoardAuthority } from '../../../shared/board/access/boardAuthority.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import type { InvokeMain } from '../../bridge/index.ts';
import { type ActionParts, requireUserId } from '../actions/actionParts.ts';
import { isConflict } from '../saving/privateBody.ts';
import type { BoardSession } from '../session/boardSession.ts';
import { findBoard } from '../state/projectsState.ts';
import { decideBoardShareBlocked } from './boardShareGate.ts';
import { recallSoloEligibility, rememberSoloEligibility } from './soloEligibility.ts';

const ASK_AGAIN_MS = 10 * 60_000;
const MOST_SETTLE_REQUESTS = 5;

export function createSoloBoards({
  projects,
  openBoards,
  rows,
  invoke,
  sync,
  changing,
}: Pick<ActionParts, 'projects' | 'openBoards' | 'rows' | 'invoke' | 'sync' | 'changing'>) {
  const flight = createSingleFlight<void>();
  let lastAnswer: { userId: string; eligible: boolean; at: number } | null = null;

  async function isEligible(userId: string): Promise<boolean> {
    if (lastAnswer?.userId === userId && Math.abs(Date.now() - lastAnswer.at) < ASK_AGAIN_MS)
      return lastAnswer.eligible;
    const answer = await invoke('board-share:solo-eligibility', { expectedUserId: userId });
    // The server could not be reached, so use its last known answer.
    if (!answer.success || !answer.answered) return recallSoloEligibility(userId) === true;
    lastAnswer = { userId, eligible: answer.eligible, at: Date.now() };
    rememberSoloEligibility(userId, answer);
    return answer.eligible;
  }

  function isInOwnRow({ boardId, viewOnly, saving }: BoardSession): boolean {
    const place = findBoard(projects.store.getState().projects, boardId);
    if (!place || viewOnly || isConflict(saving.getState())) return false;
    const { blocked, status } = decideBoardShareBlocked(place.board);
    return !blocked && status === 'confirmed' && resolveBoardAuthority(place).ownership === 'owned';
  }

  async function migrate(session: BoardSession): Promise<void> {
    const { boardId, canvasId } = session;
    const expectedUserId = requireUserId();
    if (!isInOwnRow(session) || !(await isEligible(expectedUserId))) return;
    await session.saveNow();
    // Queue this with the writes of the row: a save at the same time would be rejected, or be missing in the document.
    const answer = await changing(() =>
      rows.enqueue(boardId, async () => {
        const boardRevision = rows.revisionOf(boardId);
        if (!isInOwnRow(session) || boardRevision === null) return null;
        return invoke('board-share:solo-migrate', { expectedUserId, boardId, boardRevision, canvasId });
      }),
    );
    if (answer?.success) {
      projects.patchBoard({
        id: boardId,
        collaborationSharingMetadataStatus: 'confirmed',
        collaborationSharingMode: answer.sharingMode,
        collaborationSharingStateVersion: answer.sharingStateVersion,
      });
      rows.noteRevision(boardId, answer.boardRevision);
      await openBoards.followSharing();
    } else if (answer && 'outcome' in answer && answer.outcome === 'unknown') {
      // The server may have moved the board anyway. The list shows whether it did.
      await sync();
    }
  }

  return {
    /** Call it when a board was opened and when the list was read. If it fails, the board simply stays in its row. */
    migrateOpenBoards(): void {
      for (const session of openBoards.all()) {
        if (!isInOwnRow(session)) continue;
        flight
          .run(session.boardId, () => migrate(session))
          .catch((error) => console.warn('[board-share] a board stays in its row:', messageOf(error)));
      }
    },
  };
}

/**
 * Waits until the server has stored the latest edits, so that others see them. If this fails, the server rejects the
 * sharing itself.
 */
export async function flushSoloBoard(boardId: ProjectId, invoke: InvokeMain): Promise<void> {
  for (let request = 1; request <= MOST_SETTLE_REQUESTS; request += 1) {
    const answer = await invoke('board-share:solo-settle', { expectedUserId: requireUserId(), boardId });
    if (!answer.success || answer.outcome !== 'pending') return;
    await pause(answer.retryAfterMs ?? 0);
  }
}
