/**
 * Moves the account's own boards from their rows into shared documents, where the server offers that. Nobody else can open
 * them, but several computers of the account can then edit them at once.
 */
import { pause } from '../../../shared/async/pause.ts';
import { createSingleFlight } from '../../../shared/async/singleFlight.ts';
import { resolveBoardAuthority } from '../../../shared/board/access/boardAuthority.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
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
    if (lastAnswer?.userId === userId && Date.now() - lastAnswer.at < ASK_AGAIN_MS) return lastAnswer.eligible;
    const answer = await invoke('board-share:solo-eligibility', { expectedUserId: userId });
    // A server that can't be reached has not said no.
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
    // In the queue of the row: a save at the same time would be refused, or be missing in the document.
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
      // The server may have moved the board all the same; the list says so.
      await sync();
    }
  }

  return {
    /** Call it when a board has opened, and when the list has been read. Failures only mean that a board stays in its row. */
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

/** Others must find the newest edits. If the server can't say that it has them, it refuses the sharing itself. */
export async function settleSoloBoard(boardId: string, invoke: InvokeMain): Promise<void> {
  for (let request = 1; request <= MOST_SETTLE_REQUESTS; request += 1) {
    const answer = await invoke('board-share:solo-settle', { expectedUserId: requireUserId(), boardId });
    if (!answer.success || answer.outcome !== 'pending') return;
    await pause(answer.retryAfterMs ?? 0);
  }
}
