/*
 * Feeds rows in the server's format to the two reads of team boards and checks what they return or
 * refuse. The constants build on each other: a member's columns, then a row with a board, a row
 * without one, and finally the longer row of an opened board. Most cases change a single value of
 * a valid row, so a change to these constants affects many cases at once. `testParts` supplies an
 * account whose client gives the chosen rows and records the calls.
 */
import { expect, it } from 'vitest';
import { testParts } from '../testClient.ts';
import { listInternalTeamBoardCatalog, readInternalTeamBoardCanvasDetail } from './teamWorkspaceReads.ts';

const TIME = '2026-01-01T00:00:00+00:00';
const documentId = 'board_collab_11111111-1111-4111-8111-111111111111';
const member = {
  organization_id: 'org_1',
  organization_name: 'Studio',
  project_id: 'teamproj_1',
  project_name: 'Team',
  folder_id: 'teamfolder_1',
  folder_name: 'Lobby',
  access_role: 'editor',
  scope_type: 'team',
  access_mode: 'team-collaboration',
  read_only: true,
  board_created_at: TIME,
  board_updated_at: TIME,
};
/**
 * The node count is text and the revisions are numbers, because the row shapes accept whole
 * numbers in either form.
 */
const board = {
  ...member,
  folder_is_default: false,
  board_id: 'teamboard_1',
  board_name: 'Plan',
  board_node_count: '12',
  board_revision: 3,
  collaboration_document_id: documentId,
  collaboration_state_revision: 5,
};
/**
 * The row of an empty folder. The board's columns are all present but null, while the two times
 * keep their values.
 */
const noBoard = {
  ...board,
  board_id: null,
  board_name: null,
  board_node_count: null,
  board_revision: null,
  collaboration_document_id: null,
  collaboration_state_revision: null,
};

/**
 * Answers by the name of the database function: the rows for the list of boards, the thumbnails
 * for anything else. Outside boards are switched off, so only the team's own rows matter.
 */
function listing(rows: object[], thumbnails: object[] = []) {
  const { account } = testParts(({ name }) => (name === 'list_internal_team_board_metadata' ? rows : thumbnails));
  return listInternalTeamBoardCatalog(account.getUserReadContext()!.client, { externalEnabled: false });
}

it("builds the team's folders, including empty ones, with the images of their boards", async () => {
  const picture = 'a'.repeat(64);
  // Two boards of 12 nodes share the first folder, which gives the `nodeCount` of 24 below. The
  // third row has no board and only makes its folder appear.
  const rows = [board, { ...board, board_id: 'teamboard_2' }, { ...noBoard, folder_id: 'teamfolder_2' }];
  expect(await listing(rows, [{ board_id: 'teamboard_1', asset_id: picture }])).toMatchObject([
    { id: 'teamfolder_1', nodeCount: 24, boards: [{ thumbnailAssetId: picture }, { thumbnailAssetId: null }] },
    { id: 'teamfolder_2', boardCount: 0, createdAt: TIME, boards: [] },
  ]);
  // The same board occurs twice among the images. It then gets no image at all, even though both
  // rows name the same one.
  const twice = [1, 2].map(() => ({ board_id: 'teamboard_1', asset_id: picture }));
  expect((await listing(rows, twice))[0]?.boards[0]).toMatchObject({ thumbnailAssetId: null });
});

// The count '1e3' would be 1000 for `Number`, but only digits are accepted. The last two cases
// consist of rows that are valid alone and contradict each other: one board in two folders, and
// one folder with two names.
it.each([
  ['another column', [{ ...board, extra: null }]],
  ['an owner who may write the row', [{ ...board, access_role: 'owner', read_only: false }]],
  ['the role of a guest', [{ ...board, access_role: 'external_editor' }]],
  ['an invalid count', [{ ...board, board_node_count: '1e3' }]],
  ['a document without its revision', [{ ...board, collaboration_state_revision: null }]],
  ['a duplicated board', [board, { ...board, folder_id: 'teamfolder_2' }]],
  ['two names of one folder', [board, { ...board, board_id: 'teamboard_2', folder_name: 'x' }]],
])('rejects the whole list for %s', async (_name, rows) => {
  await expect(listing(rows)).rejects.toMatchObject({ code: 'team_plan_catalog_receipt_invalid' });
});

const snapshot = {
  schemaVersion: 1,
  nodes: [] as object[],
  edges: [],
  drawStrokesMap: {},
  flowStrokes: [],
  globalReferences: [],
  objectAnalysis: {},
  planning: {},
};
/**
 * The rows of an opened board lack this column. Their shapes are strict, so leaving it in would
 * make every case below fail.
 */
const { folder_is_default: _onlyInLists, ...row } = board;
/**
 * The revisions must agree in pairs: the synced references with the board, 3 and 3, and the
 * materialized state with the document, 5 and 5. The node count of 12 does not match the single
 * node, which is allowed because a row with canvases is not compared with that count.
 */
const detail = {
  ...row,
  board_starred: true,
  references_synced_revision: 3,
  collaboration_document_schema_version: 1,
  collaboration_snapshot_schema_version: 1,
  collaboration_materialized_state_revision: 5,
  collaboration_source: 'team-collaboration-document',
  snapshot: { ...snapshot, nodes: [{ id: 'n' }] },
  canvas_id: 'cv1_teamboard_1',
  canvases: [{ id: 'cv1_teamboard_1', name: 'Plan', position: 0, backupOfCanvasId: null }],
};
/**
 * Has no document, yet still contains the node from `detail`. That makes it invalid until a case
 * replaces the snapshot with the empty one.
 */
const unwritten = {
  ...detail,
  collaboration_document_id: null,
  collaboration_state_revision: null,
  collaboration_document_schema_version: null,
  collaboration_snapshot_schema_version: null,
  collaboration_materialized_state_revision: null,
  collaboration_source: 'team-collaboration-bootstrap',
};

// The third value sets what is expected: an object is matched in part, a string is an error code,
// and null means that no board was found.
it.each<[string, object[], object | string | null]>([
  ['a document', [detail], { starred: true, nodes: [{ id: 'n' }], canvasId: 'cv1_teamboard_1', bodyLoaded: true }],
  ['a board without a document', [{ ...unwritten, snapshot }], { nodes: [] }],
  ['a body that no document has written', [unwritten], 'team_plan_detail_receipt_invalid'],
  ['an older body', [{ ...detail, collaboration_materialized_state_revision: 4 }], 'team_plan_detail_receipt_invalid'],
  ['another board', [{ ...detail, board_id: 'teamboard_2' }], 'team_plan_detail_receipt_invalid'],
  ['two boards', [detail, detail], 'team_plan_detail_receipt_invalid'],
  ['nothing', [], null],
])('opens %s', async (_name, rows, expected) => {
  const { account, calls } = testParts(() => rows);
  const { client } = account.getUserReadContext()!;
  const options = { canvasId: 'cv1_teamboard_9', externalEnabled: false };
  // A rejection is replaced by its code, so that results and errors can be compared in the same
  // way.
  const opened = await readInternalTeamBoardCanvasDetail(client, 'teamboard_1', options).catch(({ code }) => code);
  // `typeof null` is 'object' too. The first condition sends null to the exact comparison below.
  if (expected && typeof expected === 'object') expect(opened).toMatchObject(expected);
  else expect(opened).toBe(expected);
  // The requested canvas id belongs to `teamboard_9`'s naming, not to the opened board, so the
  // call must ask for null instead of passing it on.
  expect(calls[0]?.body, 'the first canvas of another row').toEqual({ p_board_id: 'teamboard_1', p_canvas_id: null });
});
