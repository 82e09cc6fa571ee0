/** Changes the fields of a board row apart from its content: name, star, last opening and folder. */

import { pause } from '../../../shared/async/pause.ts';
import { normalizeBoardRevision } from '../../../shared/board/rows/boardRevision.ts';
import type { BoardMetadataChange, ProjectCalls } from '../../../shared/channels/project.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { isRecord } from '../../../shared/records/looseValues.ts';
import { findBoard } from '../state/projectsState.ts';
import { planBoardMoveTabs } from '../state/tabPlans.ts';
import { type ActionParts, confirmed, requireUserId } from './actionParts.ts';

/**
 * The folder is not among these fields, because a move must also adjust the open tabs and so goes
 * through `moveProject`.
 */
export type RowPatch = Pick<BoardMetadataChange, 'name' | 'starred' | 'thumbnailAssetId' | 'lastOpenedAt'>;
type Change = Omit<BoardMetadataChange, 'expectedUserId' | 'expectedRevision' | 'boardId'>;
type Changed = Extract<ProjectCalls['project:update-board-metadata']['answer'], { success: true }>;

/**
 * Only these codes let `write` send a change a second time.
 */
const STALE = ['board_save_stale', 'board_move_stale'];
const SAVING_TIMEOUT_MS = 5_000;

export function createRowChanges({ projects, openBoards, rows, invoke, changing }: ActionParts) {
  const { store } = projects;

  function placeOf(boardId: ProjectId) {
    const place = findBoard(store.getState().projects, boardId);
    if (!place) throw codedError('board_not_found');
    return place;
  }

  /**
   * Updates the row, and retries once if its revision is outdated: a name or a star doesn't depend on the content. Open
   * boards keep their base revision, so they still detect content that others have saved.
   */
  function write(boardId: ProjectId, change: Change): Promise<Changed> {
    const expectedUserId = requireUserId();
    // The revision is looked up inside the queued task, so it is as recent as possible when the
    // request leaves. A row that has left the list by then ends with `board_not_found`.
    return rows.enqueue(boardId, async () => {
      const listed = normalizeBoardRevision(placeOf(boardId).board.revision);
      const send = (expectedRevision: number) =>
        invoke('project:update-board-metadata', { ...change, boardId, expectedUserId, expectedRevision });
      let revision = rows.revisionOf(boardId) ?? listed ?? 0;
      let answer = await send(revision);
      const serverRevision = isRecord(answer) ? normalizeBoardRevision(answer.serverRevision) : null;
      // Without a revision from the server there is nothing to retry with, so the first failure
      // stands. Example: 7 is sent, the server answers stale with `serverRevision` 9, and the
      // change is sent again with 9. If that is stale too, `confirmed` throws.
      if (!answer.success && STALE.includes(answer.code ?? answer.error) && serverRevision !== null) {
        revision = serverRevision;
        answer = await send(revision);
      }
      const changed = confirmed(answer);
      const next = normalizeBoardRevision(changed.revision);
      // `revision` is the one that the accepted request was based on, 9 in the example, not the 7
      // that was tried first. If the answer has no usable revision, the known one stays.
      if (next !== null) rows.advanceRevision(boardId, revision, next);
      return changed;
    });
  }

  async function changeRow(boardId: ProjectId, patch: RowPatch): Promise<void> {
    const { project } = placeOf(boardId);
    // The list is patched only after the server has accepted the change, so a failure leaves the
    // row as it was.
    const { revision, updatedAt } = await changing(() => write(boardId, { ...patch, projectId: project.id }));
    projects.patchBoard({ ...patch, id: boardId, revision: revision ?? null, ...(updatedAt && { updatedAt }) });
  }

  return {
    renameProject: (boardId: ProjectId, name: string) => changeRow(boardId, { name: name.trim() }),
    starProject: (boardId: ProjectId, starred: boolean) => changeRow(boardId, { starred }),
    noteOpened: (boardId: ProjectId) => changeRow(boardId, { lastOpenedAt: new Date().toISOString() }),

    /** Saves the content first, because the server only moves a row at its latest revision. */
    async moveProject(boardId: ProjectId, toProjectId: string): Promise<void> {
      const { project } = placeOf(boardId);
      if (project.id === toProjectId) return;
      const session = openBoards.get(boardId);
      // While offline, saving a shared board never ends, so limit the wait.
      await Promise.race([session?.saveNow(), pause(SAVING_TIMEOUT_MS)]);
      if (session && session.saving.getState().status !== 'saved') throw codedError('board_move_body_not_saved');
      await changing(async () => {
        const { revision } = await write(boardId, { fromProjectId: project.id, toProjectId });
        // Read after the request, so that tabs opened or closed meanwhile count, but before
        // `moveBoard`, so that the plan still sees the board in its old folder.
        const state = store.getState();
        const plan = planBoardMoveTabs({ ...state, boardId, fromProjId: project.id, toProjId: toProjectId });
        projects.moveBoard(boardId, toProjectId);
        projects.patchBoard({ id: boardId, revision: revision ?? null });
        // The row has already moved in the list at this point. Only the tab state is left alone if
        // there is no valid plan or the board has no tab.
        if (!plan.ok || !state.openTabs.some((tab) => tab.boardId === boardId)) return;
        projects.commitProjectState(
          {
            openTabs: plan.nextOpenTabs,
            currentProjectId: plan.nextCurrentProjectId,
            currentBoardId: plan.nextCurrentBoardId,
          },
          { scheduleSupabaseMirror: false },
        );
      });
    },
  };
}
