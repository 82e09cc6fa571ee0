/**
 * Finds out what guests don't know yet about the documents of cards. Guests see the titles that are stored in the cards, and
 * programs update them only on the board that is open: other boards could still show a former title, for example the name of
 * another client.
 */
import * as Y from 'yjs';
import { splitAssetIds } from '../../../src/shared/board/assets/splitAssetIds.ts';
import { documentTypes } from '../../../src/shared/board/collaboration/documentLayout.ts';
import { documentOfCard } from '../../../src/shared/board/collaboration/documentTrial.ts';
import { writeChangeSet } from '../../../src/shared/board/collaboration/documentWriting.ts';
import { recordOf, textOf } from '../../../src/shared/records/looseValues.ts';
import type { Database } from '../../contract.ts';
import type { Place } from './places.ts';

export interface CardState {
  /** The missing changes as an update of the board, or null if all titles are current. */
  titleUpdate: Uint8Array | null;
  /** By the id of the document. It changes whenever the document is saved, deleted or restored. */
  versions: ReadonlyMap<string, string>;
}

export async function readCardState(
  { sql }: Pick<Database, 'sql'>,
  { boardId }: Place,
  document: Y.Doc,
): Promise<CardState> {
  const cards = [...documentTypes(document).collections.nodes.records].flatMap(([id, node]) => {
    const card = documentOfCard(node);
    if (!card) return [];
    const data = recordOf(node.toJSON().data);
    const isFile = card.type === 'fileLinkNode';
    const titleField = isFile ? 'fileName' : 'title';
    const stored = textOf(data[titleField]);
    // The card of a file can have a label of its own.
    const hasOwnLabel = isFile && data.label !== stored;
    return [{ id, documentId: card.id, titleField, stored, hasOwnLabel }];
  });
  if (!cards.length) return { titleUpdate: null, versions: new Map() };
  // Not the titles of other projects: people on this board may have no access to them.
  // Postgres changes `xmin` with every write to a row. `updated_at` stays the same for some of them.
  const rows = await sql<{ id: string; title: string; version: string }>(
    `select id, title, version::text from (
       select id, title, board_id, xmin as version from pages
       union all select id, title, board_id, xmin from api.sheets
       union all select id, title, board_id, xmin from api.drawing_documents
       union all select id, title, board_id, xmin from api.office_files
       union all select id::text, name, board_id, xmin from api.file_library_files
     ) as documents where id = any($1) and board_id = $2 and title is not null`,
    [cards.map(({ documentId }) => documentId), boardId],
  );
  const versions = new Map(rows.map(({ id, version }) => [id, version]));
  const titles = new Map(rows.map(({ id, title }) => [id, splitAssetIds(title)]));
  const patches = cards.flatMap(({ id, documentId, titleField, stored, hasOwnLabel }) => {
    const title = titles.get(documentId) ?? stored;
    if (title === stored) return [];
    return [{ id, patch: { data: { [titleField]: title, ...(!hasOwnLabel && { label: title }) } } }];
  });
  if (!patches.length) return { titleUpdate: null, versions };

  const copy = new Y.Doc();
  Y.applyUpdate(copy, Y.encodeStateAsUpdate(document));
  const before = Y.encodeStateVector(copy);
  copy.transact(() => writeChangeSet(documentTypes(copy).collections.nodes, { upsert: [], patches, deleteIds: [] }));
  const titleUpdate = Y.encodeStateAsUpdate(copy, before);
  copy.destroy();
  return { titleUpdate, versions };
}
