/**
 * Keeps the placeholders of AI results that other people are waiting for: the results would be paid for, but never appear
 * on the board. Programs ask before they delete one, but not while they are offline.
 */
import * as Y from 'yjs';
import { documentTypes } from '../../../src/shared/board/collaboration/documentLayout.ts';
import { repairMergedDocument } from '../../../src/shared/board/collaboration/documentRepair.ts';
import { writeChangeSet } from '../../../src/shared/board/collaboration/documentWriting.ts';
import type { BoardNode } from '../../../src/shared/board/model.ts';
import { recordOf, textOf } from '../../../src/shared/records/looseValues.ts';
import { namesTeamBoard } from '../../../src/shared/teams/teamValues.ts';
import type { Database } from '../../contract.ts';
import type { Place } from './places.ts';

/**
 * Returns the update with the deleted placeholders put back. Don't reject the update instead: the program would lose all
 * edits that it contains. `document` is the board before the update.
 */
export async function keepPlaceholders(
  { sql }: Pick<Database, 'sql'>,
  document: Y.Doc,
  { place, userId, update, removedNodeIds }: Deletion,
): Promise<Uint8Array> {
  if (!removedNodeIds.length || !namesTeamBoard(place.boardId)) return update;
  const { records, order } = documentTypes(document).collections.nodes;
  const placeholders = removedNodeIds.flatMap((id) => {
    const node = records.get(id)?.toJSON() as BoardNode | undefined;
    const { isGhost, jobId } = recordOf(node?.data);
    return node && isGhost === true && textOf(jobId) ? [{ node, jobId: textOf(jobId) }] : [];
  });
  if (!placeholders.length) return update;
  const awaited = await sql<{ id: string }>(
    'select id from unnest($1::text[]) as id where internal.is_awaited_by_others($2, id, $3)',
    [placeholders.map(({ jobId }) => jobId), place.boardId, userId],
  );
  const jobIds = new Set(awaited.map(({ id }) => id));
  const kept = placeholders.flatMap(({ node, jobId }) => (jobIds.has(jobId) ? [node] : []));
  if (!kept.length) return update;

  const copy = new Y.Doc();
  for (const part of [Y.encodeStateAsUpdate(document), update]) Y.applyUpdate(copy, part);
  const edited = Y.encodeStateVector(copy);
  const ids = order.toArray();
  const placeAfter = new Map(kept.map(({ id }) => [id, ids[ids.indexOf(id) - 1] ?? null]));
  copy.transact(() => {
    const types = documentTypes(copy);
    writeChangeSet(types.collections.nodes, { upsert: kept, patches: [], deleteIds: [], placeAfter });
    // The frame around a placeholder may have been deleted with it.
    repairMergedDocument(types);
  });
  const restored = Y.encodeStateAsUpdate(copy, edited);
  copy.destroy();
  return Y.mergeUpdates([update, restored]);
}

interface Deletion {
  place: Place;
  /** Null for guests. */
  userId: string | null;
  update: Uint8Array;
  removedNodeIds: readonly string[];
}
