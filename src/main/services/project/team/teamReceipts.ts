/** Validates the server's rows about team boards. Rows with a missing or additional column are left out of lists. */

import { z } from 'zod';
import { isCanvasIdOfBoard } from '../../../../shared/board/rows/boardCanvasIds.ts';
import { isRecord, type LooseRecord } from '../../../../shared/records/looseValues.ts';
import { anyValue, readableTime, sha256Hex } from '../../../../shared/records/shapes.ts';
import { listOfValid } from '../../../../shared/records/validEntries.ts';
import { organizationId, teamBoardId, teamFolderId, teamProjectId } from '../../../../shared/teams/teamValues.ts';

/**
 * Names are checked and never repaired: ' Plan' is refused and not trimmed. Control characters and
 * empty names are refused too.
 */
const name = z
  .string()
  .min(1)
  .max(120)
  .regex(/^[^\u0000-\u001f\u007f]*$/)
  .refine((text) => text.trim() === text);
/**
 * Accepts a number or a string of digits and gives a number, so '12' becomes 12. The range is
 * checked after the conversion: '9007199254740993' has only digits but exceeds the largest safe
 * integer, and is refused before a rounded value can be used.
 */
const whole = z
  .union([z.number(), z.string().regex(/^\d+$/).transform(Number)])
  .refine((value) => Number.isSafeInteger(value) && value >= 0);
const documentId = z
  .string()
  .regex(/^board_collab_[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/);
/**
 * Checks only that the value is an array. Its entries pass through unread, so code that uses them
 * must not rely on their type.
 */
const list = z.custom<unknown[]>(Array.isArray);
const record = z.custom<LooseRecord>(isRecord);

const times = { board_created_at: readableTime, board_updated_at: readableTime };
/**
 * The id and the state revision of a document are either both null or both set. A row with just
 * one of them fits neither this shape nor the next.
 */
const noDocument = { collaboration_document_id: z.null(), collaboration_state_revision: z.null() };
const document = { collaboration_document_id: documentId, collaboration_state_revision: whole };
const board = { board_id: teamBoardId, board_name: name, board_node_count: whole, board_revision: whole, ...times };
const noBoard = {
  board_id: z.null(),
  board_name: z.null(),
  board_node_count: z.null(),
  board_revision: z.null(),
  ...times,
  ...noDocument,
};

const member = {
  organization_id: organizationId,
  organization_name: name,
  project_id: teamProjectId,
  project_name: name,
  folder_id: teamFolderId,
  folder_name: name,
  access_role: z.enum(['owner', 'admin', 'editor']),
  scope_type: z.literal('team'),
  access_mode: z.literal('team-collaboration'),
  // The role decides who may edit. This field only keeps the row separate from the account's own boards.
  read_only: z.literal(true),
};
/**
 * A guest's row names no team, project or folder, and `read_only` may have either value here,
 * whereas a member's row must have true.
 */
const external = {
  access_id: z.string().regex(/^[0-9a-f-]{36}$/),
  access_state_version: whole.refine((version) => version >= 1),
  access_role: z.literal('external_editor'),
  authority_kind: z.literal('team-external-collaboration'),
  access_mode: z.literal('team-external-collaboration'),
  read_only: z.boolean(),
};

/**
 * Strict, so a body with an unknown key is refused and cannot lose that key unnoticed. The same
 * holds for a body with another schema version.
 */
const snapshot = z.strictObject({
  schemaVersion: z.literal(1),
  nodes: list,
  edges: list,
  drawStrokesMap: record,
  flowStrokes: list,
  globalReferences: list,
  objectAnalysis: record,
  planning: record,
});
const detail = { board_starred: z.boolean(), references_synced_revision: whole, snapshot };
const canvasEntry = z.strictObject({
  id: z.string(),
  name: z.string(),
  position: z.int(),
  backupOfCanvasId: z.string().nullable(),
});
const canvases = { canvas_id: z.string(), canvases: z.array(canvasEntry).min(1) };

/**
 * The source and the document columns must tell the same story. A row that claims to be a
 * bootstrap but has a document id, or the reverse, fits neither of these two shapes.
 */
const bootstrapped = {
  ...noDocument,
  collaboration_document_schema_version: z.null(),
  collaboration_snapshot_schema_version: z.null(),
  collaboration_materialized_state_revision: z.null(),
  collaboration_source: z.literal('team-collaboration-bootstrap'),
};
const documented = {
  ...document,
  collaboration_document_schema_version: z.literal(1),
  collaboration_snapshot_schema_version: z.literal(1),
  collaboration_materialized_state_revision: whole,
  collaboration_source: z.literal('team-collaboration-document'),
};
/**
 * Guests' rows are held to less. An invalid materialized revision becomes null through `catch` and
 * does not make the row invalid.
 */
const externalFacts = {
  collaboration_document_schema_version: anyValue,
  collaboration_snapshot_schema_version: anyValue,
  collaboration_materialized_state_revision: whole.nullable().catch(null),
  collaboration_source: anyValue,
};

const memberDetail = { ...member, ...board, ...detail };
const externalDetail = { ...external, ...board, ...detail, ...externalFacts };
const folderRow = { ...member, folder_is_default: z.boolean() };

/**
 * The three variants are a board with a document, a board without one, and a folder without a
 * board. Each shape is strict, so a row must have exactly the columns of its variant.
 */
export const memberCatalogRows = listOfValid(
  z.union([
    z.strictObject({ ...folderRow, ...board, ...document }),
    z.strictObject({ ...folderRow, ...board, ...noDocument }),
    z.strictObject({ ...folderRow, ...noBoard }),
  ]),
);
/**
 * There is no variant for an empty folder, because a guest's row has no folder columns.
 */
export const externalCatalogRows = listOfValid(
  z.union([
    z.strictObject({ ...external, ...board, ...document }),
    z.strictObject({ ...external, ...board, ...noDocument }),
  ]),
);

export type MemberCatalogRow = z.output<typeof memberCatalogRows>[number];
/**
 * Selects the variants in which `board_id` is a string, so code with this type needs no null check
 * for the board's columns.
 */
export type MemberBoardRow = Extract<MemberCatalogRow, { board_id: string }>;
export type ExternalBoardRow = z.output<typeof externalCatalogRows>[number];

/**
 * Rows without a list of canvases. The node count must equal the number of nodes in the body: a
 * count of 12 with 11 nodes is refused. A member's row must also be in step, and without a
 * document its revision must still be 0, since a higher one would mean changes that no document
 * holds.
 */
const firstBoardRow = {
  member: z
    .union([z.strictObject({ ...memberDetail, ...bootstrapped }), z.strictObject({ ...memberDetail, ...documented })])
    .refine((row) => row.board_node_count === row.snapshot.nodes.length)
    .refine((row) => isInStep(row) && (row.collaboration_document_id !== null || row.board_revision === 0)),
  external: z
    .union([z.strictObject({ ...externalDetail, ...document }), z.strictObject({ ...externalDetail, ...noDocument })])
    .refine((row) => row.board_node_count === row.snapshot.nodes.length),
};

/** These values belong to the first canvas, so they don't apply to the body of another one. */
const canvasRow = {
  member: z
    .union([
      z.strictObject({ ...memberDetail, ...canvases, ...bootstrapped }),
      z.strictObject({ ...memberDetail, ...canvases, ...documented }),
    ])
    .refine((row) => isInStep(row) && hasOpenCanvas(row) && isEmptyUntilWritten(row)),
  external: z
    .union([
      z.strictObject({ ...externalDetail, ...canvases, ...document }),
      z.strictObject({ ...externalDetail, ...canvases, ...noDocument }),
    ])
    .refine((row) => hasOpenCanvas(row) && isEmptyUntilWritten(row)),
};

export const detailRows = { firstBoard: firstBoardRow, canvas: canvasRow };

/**
 * Covers rows with and without canvases. Code must check for `canvases` before it uses the canvas
 * columns.
 */
export type MemberDetailRow = z.output<typeof firstBoardRow.member | typeof canvasRow.member>;
export type ExternalDetailRow = z.output<typeof firstBoardRow.external | typeof canvasRow.external>;

export const thumbnailRows = listOfValid(z.strictObject({ board_id: teamBoardId, asset_id: sha256Hex }));

/**
 * The columns that the checks below read, common to members' and guests' rows. The source is
 * unknown because a guest's row accepts any value there.
 */
interface DetailFacts {
  board_id: string;
  board_revision: number;
  references_synced_revision: number;
  collaboration_source: unknown;
  collaboration_state_revision: number | null;
  collaboration_materialized_state_revision: number | null;
  snapshot: z.output<typeof snapshot>;
}

/**
 * Checks that the parts of a row come from the same state. Board revision 3 with references synced
 * at 3 passes; a document at 5 with a body materialized at 4 does not. Without a document both
 * state values are null and therefore equal.
 */
function isInStep(row: DetailFacts): boolean {
  return (
    row.references_synced_revision === row.board_revision &&
    row.collaboration_materialized_state_revision === row.collaboration_state_revision
  );
}

/**
 * Every listed canvas must belong to this board, no id may occur twice, and the opened canvas must
 * be in the list. A repeated id shows up because the set is then smaller than the list: two equal
 * ids give 1 and 2.
 */
function hasOpenCanvas(row: DetailFacts & { canvas_id: string; canvases: { id: string }[] }): boolean {
  const ids = row.canvases.map(({ id }) => id);
  return (
    ids.every((id) => isCanvasIdOfBoard(row.board_id, id)) &&
    new Set(ids).size === ids.length &&
    ids.includes(row.canvas_id)
  );
}

/** Checks that a board is empty if its collaboration document does not exist yet. */
function isEmptyUntilWritten({ collaboration_source: source, snapshot: body }: DetailFacts): boolean {
  // Any other source passes without a look at the body, including unexpected values in guests'
  // rows.
  if (source !== 'team-collaboration-bootstrap') return true;
  const { nodes, edges, flowStrokes, globalReferences, drawStrokesMap, objectAnalysis } = body;
  // Turns the two records into lists of their keys, so that one check of `length` works for
  // records and arrays alike. A single stroke under one key is enough to make the board count as
  // written.
  const records = [drawStrokesMap, objectAnalysis].map((value) => Object.keys(value));
  return [nodes, edges, flowStrokes, globalReferences, ...records].every(({ length }) => length === 0);
}
