/**
 * Saves a run in the board item that it will change, for example in the picture for a new layer. Every computer of the
 * account then finds the run.
 */

import { cloneBoardRecord } from '../../../shared/board/content/plainValues.ts';
import type { BoardNode } from '../../../shared/board/model.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardId } from '../../../shared/ids.ts';
import { recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { currentExpectedUserId } from '../../bridge/index.ts';
import { openBoards } from '../../project/index.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { editAutomatically } from './openSessions.ts';
import { readSavedRun, type SavedRun } from './savedRuns.ts';

/** Each run has its own field, so that two users can add theirs at the same time. */
const FIELD = 'aiRun_';

interface ItemRun extends SavedRun {
  ownerUserId: string;
  /** The board with the original item. Copies of the board have items with the same ids. */
  canvasId: BoardId;
}

/** Boards look for runs after every edit. */
const runsByNode = new WeakMap<BoardNode, readonly ItemRun[]>();

export interface RunItem {
  session: BoardSession;
  node: BoardNode;
  run: SavedRun;
}

/** Resolves once the run is saved in its item. If the board is closed or read-only, only this computer knows the run. */
export async function saveRunInItem(run: SavedRun): Promise<void> {
  const { jobId, destination } = run;
  const ownerUserId = currentExpectedUserId();
  if (destination.kind !== 'feature' || !destination.boardId || !ownerUserId) return;
  const { boardId, nodeId } = destination;
  const session = openBoards.get(boardId);
  if (!session || !nodesOf(session).some(({ id }) => id === nodeId)) return;
  const data = { [FIELD + jobId]: cloneBoardRecord({ ...run, ownerUserId, canvasId: session.canvasId }) };
  const patches = [{ id: String(nodeId), set: { data } }];
  const added = editAutomatically(session, () =>
    session.board.edit([{ type: 'nodes.patch', patches }], 'with-addition'),
  );
  if (!added.ok) return;
  await Promise.race([added.receipt.savedLocally, added.receipt.savedRemotely]).catch((error) => {
    console.warn('[ai] the run is not saved on the board yet:', messageOf(error));
  });
}

/**
 * Returns the runs of this account that wait for their results on an open board. A read-only board has none: it can
 * neither show a result nor forget its run, so the same runs would be handled endlessly.
 */
export function itemRunsOf(session: BoardSession): readonly SavedRun[] {
  return runItemsOf(session).map(({ run }) => run);
}

/** Returns the item that gets the result of the job, if its board is open. */
export function itemOfRun(jobId: string): RunItem | null {
  return (
    openBoards
      .all()
      .flatMap(runItemsOf)
      .find(({ run }) => run.jobId === jobId) ?? null
  );
}

export function findItemRun(jobId: string): SavedRun | null {
  return itemOfRun(jobId)?.run ?? null;
}

export const isRunInItem = (nodes: readonly BoardNode[], jobId: string) =>
  nodes.some(({ data }) => FIELD + jobId in data);

/** Call it when the result was placed or the job has failed. */
export function removeItemRun(jobId: string): void {
  const field = FIELD + jobId;
  for (const session of openBoards.all()) {
    const patches = nodesOf(session).flatMap(({ id, data }) =>
      field in data ? [{ id, remove: [`data.${field}`] }] : [],
    );
    if (patches.length > 0) {
      // Copies that were made during the run also have the field. With "none", undo could no longer remove them.
      editAutomatically(session, () => session.board.edit([{ type: 'nodes.patch', patches }], 'with-addition'));
    }
  }
}

/** A copied item also contains the runs, but their results belong to the original. */
function runItemsOf(session: BoardSession): readonly RunItem[] {
  const userId = currentExpectedUserId();
  if (!isEditable(session)) return [];
  return nodesOf(session).flatMap((node) =>
    readRuns(node)
      .filter(({ ownerUserId, canvasId, destination }) => {
        const isOriginal = destination.kind === 'feature' && destination.nodeId === node.id;
        return isOriginal && canvasId === session.canvasId && ownerUserId === userId;
      })
      .map((run) => ({ session, node, run })),
  );
}

export function isEditable({ board }: BoardSession): boolean {
  return board.store.getState().editable;
}

function nodesOf({ board }: BoardSession): readonly BoardNode[] {
  return board.store.getState().content.nodes;
}

function readRuns(node: BoardNode): readonly ItemRun[] {
  const known = runsByNode.get(node);
  if (known) return known;
  const runs = Object.entries(node.data).flatMap(([field, record]): ItemRun[] => {
    const run = field.startsWith(FIELD) ? readSavedRun(record) : null;
    const { ownerUserId, canvasId } = recordOf(record);
    return run ? [{ ...run, ownerUserId: textOf(ownerUserId), canvasId: textOf(canvasId) }] : [];
  });
  runsByNode.set(node, runs);
  return runs;
}
