/** Decides which version of a board opens: the server's, or the local copy if that has unsynced edits. */

import type { RowEdits } from '../../../shared/board/collaboration/collaborationCommits.ts';
import { isBoardSchemaFromFuture } from '../../../shared/board/content/boardSnapshotSchema.ts';
import { isSameValue } from '../../../shared/board/content/plainValues.ts';
import { toBoardContent } from '../../../shared/board/content/storedForm.ts';
import type { BoardContent } from '../../../shared/board/model.ts';
import type { BoardCanvasEntry, BoardRecord } from '../../../shared/board/records.ts';
import { openBoardCanvasId } from '../../../shared/board/rows/boardCanvasIds.ts';
import { fingerprintOf, reconcileBody } from '../saving/bodyFingerprints.ts';
import type { LocalBody } from '../saving/localBodies.ts';
import type { OpenedBody } from '../saving/privateBody.ts';

/** The row with its content, or "gone" if it doesn't exist, or "unreachable" if the server did not answer. */
export type ServerAnswer = { kind: 'board'; board: BoardRecord } | { kind: 'gone' } | { kind: 'unreachable' };

export type Opening =
  | { kind: 'edit'; body: OpenedBody }
  | { kind: 'view'; content: BoardContent; reason: 'shared' | 'newer-format' }
  | { kind: 'closed'; reason: 'gone' | 'unreachable' };

export function planOpening({
  answer,
  localCopy,
  isOwn,
  isOnlyHere,
}: {
  answer: ServerAnswer;
  localCopy: LocalBody | null;
  isOwn: boolean;
  /** The server doesn't have the row; it is listed because this computer has a copy. */
  isOnlyHere: boolean;
}): Opening {
  const isUnsynced = localCopy?.copy.unsaved || (isOnlyHere && answer.kind === 'gone');
  if (isOwn && localCopy && isUnsynced) {
    return { kind: 'edit', body: { ...unsyncedBodyOf(localCopy), unsaved: true } };
  }
  if (answer.kind === 'board') return openServerBoard(answer.board, isOwn);
  // Offline, the local copy can be edited. If the server has a newer version, the next save detects it.
  if (isOwn && localCopy && answer.kind === 'unreachable') {
    return { kind: 'edit', body: { ...localCopy.copy, content: toBoardContent(localCopy.content) } };
  }
  return { kind: 'closed', reason: answer.kind };
}

export function unsyncedBodyOf({ copy, content, base }: LocalBody) {
  return { ...copy, content: toBoardContent(content), base: base && toBoardContent(base) };
}

/**
 * Returns the unsynced edits of the schedule. Returns null if there are none, or if the other board shows another change of
 * the same task: then the user has to choose a version.
 */
export function scheduleEditsOf({ copy, content, base }: LocalBody, shown: BoardContent): RowEdits | null {
  if (!base || isSameValue(content.planning, base.planning)) return null;
  const { boardId } = copy;
  const [mine, stored, theirs] = [content, base, shown].map(({ planning }) => toBoardContent({ planning }));
  if (!mine || !stored || !theirs) return null;
  const ancestors = [fingerprintOf(boardId, stored)];
  const isConflict = reconcileBody({ boardId, mine, theirs, ancestors, base: stored }).kind === 'conflict';
  return isConflict ? null : { mine, base: stored };
}

export function withoutScheduleEdits({ copy, content, base }: LocalBody): Pick<LocalBody, 'copy' | 'content'> {
  const [stored] = copy.ancestors;
  const ancestors = copy.ancestors.map((ancestor) => ({ ...ancestor, ...(stored && { planning: stored.planning }) }));
  return { copy: { ...copy, ancestors }, content: { ...content, planning: base?.planning ?? content.planning } };
}

export function contentOf(opening: Exclude<Opening, { kind: 'closed' }>): BoardContent {
  return opening.kind === 'edit' ? opening.body.content : opening.content;
}

function openServerBoard(board: BoardRecord, isOwn: boolean): Opening {
  const content = toBoardContent(board);
  if (!isOwn) return { kind: 'view', content, reason: 'shared' };
  if (isBoardSchemaFromFuture(board)) return { kind: 'view', content, reason: 'newer-format' };
  const { revision = null, lifecycleVersion = null, updatedAt: savedAt } = board;
  const ancestors = [fingerprintOf(board.id, content)];
  return { kind: 'edit', body: { content, revision, lifecycleVersion, ancestors, savedAt, unsaved: false } };
}

export function canvasesOf(board: BoardRecord): readonly BoardCanvasEntry[] {
  const alone = { id: openBoardCanvasId(board), name: board.name, position: 0, backupOfCanvasId: null };
  return board.canvases?.length ? board.canvases : [alone];
}
