/**
 * Saves a run in the board item that it will change, for example in the picture for a new layer. Every computer of the
 * account then finds the run, and it stays with the item if the user cuts and pastes it.
 */

import { cloneBoardRecord } from '../../../shared/board/content/plainValues.ts';
import type { BoardNode } from '../../../shared/board/model.ts';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { BoardId } from '../../../shared/ids.ts';
import { recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { currentExpectedUserId } from '../../bridge/index.ts';
import { openBoards } from '../../project/index.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { editAutomatically, waitUntilSaved } from './openSessions.ts';
import { readSavedRun, type SavedRun } from './savedRuns.ts';

/** Each run has its own field, so that two users can add theirs at the same time. */
const FIELD = 'aiRun_';

interface ItemRun extends SavedRun {
  ownerUserId: string;
  /** The board with the original item. */
  canvasId: BoardId;
}

/** Boards look for runs after every edit. */
const runsByNode = new WeakMap<BoardNode, readonly ItemRun[]>();

/** Runs that this window has saved in an item and not removed yet. */
const waiting = new Set<string>();

/** Runs whose item was removed from its board in this window. If the item was cut, another board may have it now. */
const removed = new Set<string>();

export interface RunItem {
  session: BoardSession;
  node: BoardNode;
  run: ItemRun;
}

/** Resolves once the run is saved in its item. If the board is closed or read-only, only this computer knows the run. */
export async function saveRunInItem(run: SavedRun): Promise<void> {
  const { destination } = run;
  const session = destination.kind === 'feature' && destination.boardId ? openBoards.get(destination.boardId) : null;
  const receipt = session && addToItem(session, run);
  if (!receipt) return;
  waiting.add(run.jobId);
  void keepInItem(session, run);
  await Promise.race([receipt.savedLocally, receipt.savedRemotely]).catch((error) => {
    console.warn('[ai] the run is not saved on the board yet:', messageOf(error));
  });
}

/** If another computer saves a private board at the same time, its version replaces this one. The run is then added again. */
async function keepInItem(session: BoardSession, run: SavedRun): Promise<void> {
  while (await waitUntilSaved(session)) {
    const isKept = !waiting.has(run.jobId) || itemOfRun(run.jobId) !== null;
    if (isKept || !addToItem(session, run)) return;
  }
}

/** Returns null if the item is gone or can't be changed. */
function addToItem(session: BoardSession, run: SavedRun) {
  const nodeId = itemIdOf(run);
  const { board, canvasId } = session;
  const ownerUserId = currentExpectedUserId();
  if (!nodeId || !ownerUserId || !nodesOf(session).some(({ id }) => id === nodeId)) return null;
  const data = { [FIELD + run.jobId]: cloneBoardRecord({ ...run, ownerUserId, canvasId }) };
  const patches = [{ id: nodeId, set: { data } }];
  const added = editAutomatically(session, () => board.edit([{ type: 'nodes.patch', patches }], 'with-addition'));
  return added.ok ? added.receipt : null;
}

/**
 * Returns the runs of this account that wait for their results on an open board. A read-only board has none: it can
 * neither show a result nor forget its run, so the same runs would be handled endlessly.
 */
export function itemRunsOf(session: BoardSession): readonly SavedRun[] {
  if (!isEditable(session)) return [];
  const nodes = nodesOf(session);
  return nodes.flatMap((node) => runsOfItem(session, node, nodes));
}

/**
 * Returns the item that gets the result of the job: the original, or the pasted one if the original was cut. That can be
 * on another open board. Read-only boards are skipped.
 */
export function itemOfRun(jobId: string): RunItem | null {
  const boards = openBoards.all().filter(isEditable);
  const items = boards.flatMap((session) => {
    const nodes = nodesOf(session);
    return nodes.flatMap((node) => {
      const run = runsOfAccount(node).find((each) => each.jobId === jobId);
      return run ? [{ session, node, run, isAtHome: runsOfItem(session, node, nodes).includes(run) }] : [];
    });
  });
  return items.find(({ isAtHome }) => isAtHome) ?? items.find(({ run }) => isOriginalGone(run)) ?? null;
}

/** Call it when the items of a board have changed. Returns true if items with runs were added or removed. */
export function noteItemChanges(
  { canvasId }: Pick<BoardSession, 'canvasId'>,
  nodes: readonly BoardNode[],
  before: readonly BoardNode[],
): boolean {
  const [present, earlier] = [nodes.flatMap(runsOfAccount), before.flatMap(runsOfAccount)];
  const isIn = (runs: readonly ItemRun[], { jobId }: ItemRun) => runs.some((run) => run.jobId === jobId);
  for (const run of earlier) if (run.canvasId === canvasId && !isIn(present, run)) removed.add(run.jobId);
  for (const run of present) if (run.canvasId === canvasId) removed.delete(run.jobId);
  return present.some((run) => !isIn(earlier, run)) || earlier.some((run) => !isIn(present, run));
}

/**
 * Saves in each item that was cut and pasted on another board that it is the original now. Otherwise, only this window
 * would know, and a result that arrives after the next start would only be added to the history.
 */
export function keepMovedRuns(): void {
  for (const session of openBoards.all()) {
    for (const { jobId } of nodesOf(session).flatMap(runsOfAccount)) {
      const item = itemOfRun(jobId);
      if (item?.session !== session || item.run.canvasId === session.canvasId) continue;
      const { destination } = item.run;
      if (destination.kind === 'feature') {
        addToItem(session, { ...item.run, destination: { ...destination, nodeId: item.node.id } });
      }
    }
  }
}

export function findItemRun(jobId: string): SavedRun | null {
  return itemOfRun(jobId)?.run ?? null;
}

/** Call it when the result was placed or the job has failed. */
export function removeItemRun(jobId: string): void {
  const field = FIELD + jobId;
  waiting.delete(jobId);
  removed.delete(jobId);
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

/**
 * A copied item also contains the runs, but their results belong to the original. Only if the original is gone from its
 * board, the item was cut and gets the result.
 */
function runsOfItem({ canvasId }: BoardSession, node: BoardNode, nodes: readonly BoardNode[]): readonly ItemRun[] {
  return runsOfAccount(node).filter((run) => {
    const nodeId = itemIdOf(run);
    return run.canvasId === canvasId && (nodeId === node.id || !nodes.some(({ id }) => id === nodeId));
  });
}

function isOriginalGone(run: ItemRun): boolean {
  const home = openBoards.all().find(({ canvasId }) => canvasId === run.canvasId);
  return home ? !nodesOf(home).some(({ id }) => id === itemIdOf(run)) : removed.has(run.jobId);
}

function runsOfAccount(node: BoardNode): readonly ItemRun[] {
  const runs = readRuns(node);
  const userId = runs.length > 0 ? currentExpectedUserId() : null;
  return runs.filter(({ ownerUserId }) => ownerUserId === userId);
}

export function isEditable({ board }: BoardSession): boolean {
  return board.store.getState().editable;
}

function nodesOf({ board }: BoardSession): readonly BoardNode[] {
  return board.store.getState().content.nodes;
}

function itemIdOf({ destination }: SavedRun): string | null {
  return (destination.kind === 'feature' && destination.nodeId) || null;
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
