/** Converts team boards to the records that lists and boards use. They are never stored as the account's own boards. */

import { TEAM_EXTERNAL_PROJECT_ID } from '../../../../shared/board/access/boardAccessMode.ts';
import type { BoardRecord, ProjectRecord } from '../../../../shared/board/records.ts';
import type { FolderId } from '../../../../shared/ids.ts';
import type {
  ExternalBoardRow,
  ExternalDetailRow,
  MemberBoardRow,
  MemberCatalogRow,
  MemberDetailRow,
} from './teamReceipts.ts';

/**
 * The member and external variants, both from the catalogs and from the details, share the board
 * columns that boardOf reads.
 */
type BoardRow = MemberBoardRow | ExternalBoardRow | MemberDetailRow | ExternalDetailRow;

/** Returns null if the rows contradict each other, because an incomplete list must not be shown. */
export function composeTeamProjects(rows: readonly MemberCatalogRow[]): ProjectRecord[] | null {
  // Rows that repeat a board are refused before grouping, because the same board could otherwise
  // appear in two folders or be counted twice.
  if (repeatsBoard(rows)) return null;
  // The key contains the organization as well, so equal folder ids in two organizations give two
  // groups. A Map keeps insertion order, so the folders appear in the order of their first rows.
  const folders = Map.groupBy(rows, (row) => `${row.organization_id}/${row.folder_id}`);
  const projects: ProjectRecord[] = [];
  for (const [first, ...others] of folders.values()) {
    // The folder's record is filled from the first row, so the other rows must agree with it. A
    // single deviating row, such as one with another folder name, makes the whole result null and
    // not just this folder.
    if (!first || !others.every((row) => isOfSameFolder(first, row))) return null;
    // A row without a board id stands for the folder alone. It yields no board, so a folder with
    // just such a row is still listed, with boardCount 0, and its dates come from that row.
    const boardRows = [first, ...others].filter((row): row is MemberBoardRow => row.board_id !== null);
    projects.push({
      id: first.folder_id,
      name: first.folder_name,
      isDefault: first.folder_is_default,
      ...contentsOf([first, ...others], boardRows.map(memberBoard)),
      scopeType: 'team',
      organizationId: first.organization_id,
      organizationName: first.organization_name,
      accessRole: first.access_role,
      accessMode: first.access_mode,
      authorityKind: 'team-member',
      readOnly: true,
      realProjectId: first.project_id,
      teamProjectName: first.project_name,
      teamFolderName: first.folder_name,
    });
  }
  return projects;
}

/** Returns one folder for all boards of other teams, or an empty list if there are none. */
export function composeExternalProject(rows: readonly ExternalBoardRow[]): ProjectRecord[] | null {
  // This comes before the check for no rows, but an empty list repeats nothing, so it still gives
  // an empty list and not null. Null means contradictory rows.
  if (repeatsBoard(rows)) return null;
  if (!rows.length) return [];
  // The folder counts as read-only if all its boards are. With read_only values of true and false
  // it is false, and the single boards keep their own value.
  return [
    {
      id: TEAM_EXTERNAL_PROJECT_ID,
      name: '초대된 보드',
      isDefault: false,
      ...contentsOf(rows, rows.map(externalBoard)),
      ...EXTERNAL_ACCESS,
      readOnly: rows.every((row) => row.read_only),
      realProjectId: null,
    },
  ];
}

/**
 * The spread order matters: detailOf comes last, so its star, synced revision and bodyLoaded: true
 * replace the placeholders that boardOf sets for list entries.
 */
export function memberBoardDetail(row: MemberDetailRow): BoardRecord {
  return { ...openCanvasOf(row), ...memberBoard(row), ...detailOf(row) };
}

export function externalBoardDetail(row: ExternalDetailRow): BoardRecord {
  return { ...openCanvasOf(row), ...externalBoard(row), ...detailOf(row) };
}

/**
 * Shared by the external folder and its boards, so that both carry the same access fields. The
 * organization fields are null here, unlike in the records for members.
 */
const EXTERNAL_ACCESS = {
  scopeType: 'team',
  organizationId: null,
  organizationName: null,
  orgRole: null,
  accessRole: 'external_editor',
  accessMode: 'team-external-collaboration',
  authorityKind: 'team-external-collaboration',
} as const;

/**
 * Serves catalog rows and detail rows alike, so a board has the same access fields in the list and
 * when opened. Boards of members are read-only here regardless of the row, whereas externalBoard
 * takes the value from its row.
 */
function memberBoard(row: MemberBoardRow | MemberDetailRow): BoardRecord {
  return {
    ...boardOf(row, row.folder_id),
    realProjectId: row.project_id,
    scopeType: 'team',
    organizationId: row.organization_id,
    organizationName: row.organization_name,
    accessRole: row.access_role,
    accessMode: row.access_mode,
    authorityKind: 'team-member',
    readOnly: true,
    teamFolderName: row.folder_name,
  };
}

function externalBoard(row: ExternalBoardRow | ExternalDetailRow): BoardRecord {
  return {
    ...boardOf(row, TEAM_EXTERNAL_PROJECT_ID),
    realProjectId: null,
    ...EXTERNAL_ACCESS,
    readOnly: row.read_only,
    externalAccessId: row.access_id,
    externalAccessStateVersion: row.access_state_version,
  };
}

/**
 * Contains the fields that don't depend on the kind of access. Star, thumbnail and synced revision
 * are placeholders: withOwnFacts fills in stars and thumbnails for lists, and detailOf the star
 * and synced revision for details.
 */
function boardOf(row: BoardRow, folderId: FolderId) {
  return {
    id: row.board_id,
    projectId: folderId,
    boardFolderId: folderId,
    name: row.board_name,
    starred: false,
    unsaved: false,
    thumbnailAssetId: null,
    thumbnail: null,
    nodeCount: row.board_node_count,
    createdAt: row.board_created_at,
    updatedAt: row.board_updated_at,
    lastOpenedAt: null,
    revision: row.board_revision,
    referencesSyncedRevision: null,
    references_synced_revision: null,
    bodyLoaded: false,
    collaborationDocumentId: row.collaboration_document_id,
    collaborationStateRevision: row.collaboration_state_revision,
  };
}

/**
 * The position of the snapshot decides which value wins. A snapshot key with the same name
 * replaces the star or synced revisions above it, but cannot replace bodyLoaded or the
 * collaboration fields below it.
 */
function detailOf(row: MemberDetailRow | ExternalDetailRow) {
  return {
    starred: row.board_starred,
    referencesSyncedRevision: row.references_synced_revision,
    references_synced_revision: row.references_synced_revision,
    ...row.snapshot,
    bodyLoaded: true,
    collaborationSource: row.collaboration_source,
    collaborationDocumentSchemaVersion: row.collaboration_document_schema_version,
    collaborationSnapshotSchemaVersion: row.collaboration_snapshot_schema_version,
    collaborationMaterializedStateRevision: row.collaboration_materialized_state_revision,
  };
}

/**
 * Just the rows of the canvas form have these columns. For other rows the result is empty, so the
 * keys are absent from the record and not undefined.
 */
function openCanvasOf(row: MemberDetailRow | ExternalDetailRow) {
  return 'canvas_id' in row ? { canvasId: row.canvas_id, canvases: row.canvases } : {};
}

/**
 * Counts come from the boards, but dates come from the rows, because a folder without boards still
 * has a row with dates. For no rows at all, both dates would be undefined; the callers pass at
 * least one.
 */
function contentsOf(
  rows: readonly { board_created_at: string; board_updated_at: string }[],
  boards: readonly BoardRecord[],
) {
  return {
    boardCount: boards.length,
    nodeCount: boards.reduce((sum, { nodeCount = 0 }) => sum + nodeCount, 0),
    thumbnailAssetId: null,
    createdAt: rows
      .map((row) => row.board_created_at)
      .sort()
      .at(0),
    updatedAt: rows
      .map((row) => row.board_updated_at)
      .sort()
      .at(-1),
    lastOpenedAt: null,
    boards,
  };
}

function isOfSameFolder(first: MemberCatalogRow, row: MemberCatalogRow): boolean {
  return (
    row.project_name === first.project_name &&
    row.folder_name === first.folder_name &&
    row.folder_is_default === first.folder_is_default &&
    row.organization_name === first.organization_name &&
    row.access_role === first.access_role
  );
}

/**
 * Null ids are left out first, because several empty folders may each have a row without a board.
 * The ids a, null, null, b repeat nothing, while a, b, a give a set of 2 for 3 ids and therefore
 * true.
 */
function repeatsBoard(rows: readonly { board_id: string | null }[]): boolean {
  const ids = rows.map((row) => row.board_id).filter((id) => id !== null);
  return new Set(ids).size !== ids.length;
}
