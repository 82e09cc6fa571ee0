/** Connects the saving of a private board with the project list, the server and the copies on this computer. */

import { isBoardSchemaFromFuture } from '../../../shared/board/content/boardSnapshotSchema.ts';
import { toBoardContent } from '../../../shared/board/content/storedForm.ts';
import { openBoardCanvasId } from '../../../shared/board/rows/boardCanvasIds.ts';
import type { BoardDataClient } from '../../../shared/board/saving/boardDataClient.ts';
import type { BoardId, ProjectId } from '../../../shared/ids.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { type AccountScope, type InvokeMain, isAccountScopeCurrent } from '../../bridge/index.ts';
import { decideBoardShareBlocked } from '../access/boardShareGate.ts';
import type { BoardRows } from '../saving/boardRows.ts';
import { saveBody } from '../saving/bodySave.ts';
import type { BodyKey, LocalBodies, LocalBodyInfo } from '../saving/localBodies.ts';
import type { Conflict, PrivateBodyOptions } from '../saving/privateBody.ts';
import { canvasLists } from '../state/canvasLists.ts';
import type { ProjectStore } from '../state/projectStore.ts';
import { findBoard } from '../state/projectsState.ts';
import { readServerBoard } from './readServerBoard.ts';

/** A board that is not saved until the user has resolved a conflict. */
export interface BoardConflict extends Pick<LocalBodyInfo, 'boardId' | 'canvasId' | 'name' | 'revision'> {
  status: Conflict['status'];
}

export interface RowSavingOptions {
  projects: ProjectStore;
  rows: BoardRows;
  localBodies: LocalBodies;
  client: BoardDataClient;
  /** Reads the project list again, which says whether a row is shared. */
  readListAgain: () => void;
  onConflict: (conflict: BoardConflict) => void;
  /** The board has no conflict any more, for example because its project was restored from the trash. */
  onSaved: (canvasId: BoardId) => void;
}

interface RowSavingPorts extends RowSavingOptions {
  invoke: InvokeMain;
  isOpen: (place: BodyKey) => boolean;
  /** The row was saved by a newer release, so this one can only show it. */
  onNewerFormat: (place: BodyKey) => void;
}

export type RowSaving = Omit<PrivateBodyOptions, 'opened' | 'onForeignContent'>;

/** Returns a function that creates the options for saving one board. `copy` is its copy on this computer. */
export function createRowSaving({ projects, rows, localBodies, client, invoke, ...ports }: RowSavingPorts) {
  const placeOf = (boardId: ProjectId) => findBoard(projects.store.getState().projects, boardId);

  return (scope: AccountScope, canvasId: BoardId, boardId: ProjectId, copy?: LocalBodyInfo): RowSaving => {
    const place = { userId: scope.userId ?? '', boardId, canvasId };
    const { name = '', projectId: folderId = '', canvasName } = copy ?? {};
    let row: ReturnType<PrivateBodyOptions['row']> = { name, projectId: folderId, ...(canvasName && { canvasName }) };
    /** Remembers the name, because a deleted row is no longer in the list. */
    const rowNow = () => {
      const listed = placeOf(boardId);
      const canvasName =
        memberOf(canvasLists.getState(), boardId)?.find(({ id }) => id === canvasId)?.name ?? row.canvasName;
      if (listed) row = { name: listed.board.name, projectId: listed.project.id, ...(canvasName && { canvasName }) };
      return row;
    };
    rowNow();
    return {
      place,
      rows,
      localBodies,
      row: rowNow,
      isListed: () => {
        const listed = placeOf(boardId);
        return listed !== null && listed.board.isOnlyHere !== true;
      },
      mayWrite: () => {
        const row = placeOf(boardId);
        return isAccountScopeCurrent(scope) && row !== null && !decideBoardShareBlocked(row.board).blocked;
      },
      onSharingUnknown: ports.readListAgain,
      save: (body) => saveBody(client, { ...place, projectId: rowNow().projectId }, body),
      async read() {
        const answer = await readServerBoard(invoke, boardId, { scope, canvasId });
        if (answer.kind !== 'board') return answer;
        // If this board is deleted, the server returns the first board of the project.
        if (openBoardCanvasId(answer.board) !== canvasId) return { kind: 'gone' };
        const { revision = null, lifecycleVersion = null } = answer.board;
        if (revision === null) return { kind: 'unreachable' };
        const isNewerFormat = isBoardSchemaFromFuture(answer.board);
        return {
          kind: 'body',
          body: { content: toBoardContent(answer.board), revision, lifecycleVersion, isNewerFormat },
        };
      },
      onMoved: (folderId) => projects.moveBoard(boardId, folderId),
      onSaved: ({ content, revision, updatedAt }) => {
        // The list has only the content of the open board. Another one would replace the thumbnail of the project.
        if (ports.isOpen(place)) projects.takeBody(boardId, content);
        projects.patchBoard({ id: boardId, revision, updatedAt, nodeCount: content.nodes.length });
        ports.onSaved(canvasId);
      },
      onConflict(status, revision) {
        if (!isAccountScopeCurrent(scope) || (copy?.isTrashed && status === 'deleted-elsewhere')) return;
        const { name } = rowNow();
        ports.onConflict({ boardId, canvasId, name, status, revision });
      },
      onNewerFormat: () => ports.onNewerFormat(place),
    };
  };
}
