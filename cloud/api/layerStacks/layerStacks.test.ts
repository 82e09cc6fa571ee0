/*
 * Sends the layer stack operations to a test cloud as signed-up users, and checks the answers as
 * well as rows in the database. All tests share one server, which starts once and stops after the
 * last test, and each test signs up its own accounts. Requests go through one helper, which also
 * validates each stack that comes back. Steps that these operations don't offer, such as building
 * a team board or deleting an account, are done with SQL.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Layer, LayerStack } from '../../../src/shared/layers/layerStack.ts';
import { isValidLayerStack } from '../../../src/shared/layers/layerStack.ts';
import { startTestCloud, type TestUser } from '../testCloud.ts';
import { family } from './index.ts';

let server: Awaited<ReturnType<typeof startTestCloud>>;
let people = 0;

beforeAll(async () => {
  server = await startTestCloud(family);
});
afterAll(() => server.stop());

/**
 * The letters rise in the order in which a test expects sorted asset ids: photo, result, mask, and
 * then a view made of "d".
 */
const PHOTO = 'a'.repeat(64);
const RESULT = 'b'.repeat(64);
const MASK = 'c'.repeat(64);
const size = { width: 800, height: 600 };

const sql = (text: string, values: unknown[] = []) => server.cloud.database.sql<Record<string, unknown>>(text, values);

async function signUp(): Promise<TestUser> {
  people += 1;
  return server.signUp(`person${people}@example.com`);
}

/**
 * A null stack has two meanings: the request was refused, or it succeeded and found nothing. Check
 * the error to tell them apart, because it is null only after status 200.
 */
async function ask(user: TestUser, operation: string, body: object) {
  const { status, body: answer } = await user.post('/api/layers/stacks', { operation, ...body });
  if (status !== 200) return { status, error: answer.error, stack: null };
  expect(answer).toMatchObject({ success: true, operation });
  const stack = answer.result as LayerStack | null;
  if (stack && !Array.isArray(stack)) expect(isValidLayerStack(stack)).toBe(true);
  return { status, error: null, stack };
}

/**
 * Fields in `more` are added last, so they can also replace the defaults.
 */
const create = (user: TestUser, stackId: string, more = {}) =>
  ask(user, 'create', { stackId, sourceAssetId: PHOTO, base: size, frame: size, ...more });

/**
 * Without `mergedLayerIds`, the stack stores this layer with the kind "result".
 */
function layer(layerId: string): Layer {
  return {
    layerId,
    createdAt: '2030-01-01T00:00:00.000Z',
    name: null,
    promptSummary: 'oak floor',
    resultAssetId: RESULT,
    maskAssetId: MASK,
    align: { sx: 1, sy: 1, tx: 0, ty: 0 },
    sizeRule: 'same',
    opacity: 1,
    boardId: null,
    nodeId: null,
  };
}

/**
 * Gives undefined for a missing stack, so a comparison fails with a readable difference instead of
 * a thrown error.
 */
const idsOf = (stack: LayerStack | null) => stack?.layers.map(({ layer: { layerId } }) => layerId);

test('merges the first layers of two computers into one stack', async () => {
  const user = await signUp();
  expect((await ask(user, 'open', { sourceAssetId: PHOTO })).stack).toBeNull();
  const answers = await Promise.all([create(user, 'stack_one'), create(user, 'stack_two')]);
  // Either request may win. Sorting compares null as the text "null", which puts it after the
  // error code.
  expect(answers.map(({ error }) => error).toSorted()).toEqual(['layer_stack_default_conflict', null]);

  const { stack } = await ask(user, 'open', { sourceAssetId: PHOTO });
  // The id comes from the answer because the winner can be either of the two stacks.
  const { stackId = '' } = stack ?? {};
  await Promise.all(['layer_one', 'layer_two'].map((id) => ask(user, 'addLayer', { stackId, layer: layer(id) })));
  const both = (await ask(user, 'get', { stackId })).stack;
  expect(idsOf(both)?.toSorted()).toEqual(['layer_one', 'layer_two']);
  // One creation and two added layers make revision 3. The refused creation doesn't count.
  expect(both).toMatchObject({ isDefault: true, revision: 3 });
  // Repeating a request after a lost response changes nothing.
  expect((await ask(user, 'addLayer', { stackId, layer: layer('layer_one') })).stack).toEqual(both);
});

test('increases revisions with each edit, and restores a removed layer only on request', async () => {
  const user = await signUp();
  await create(user, 'stack_one');
  for (const id of ['layer_one', 'layer_two']) await ask(user, 'addLayer', { stackId: 'stack_one', layer: layer(id) });
  const edit = (edits: object) => ask(user, 'editLayers', { stackId: 'stack_one', edits });

  // Moving a layer doesn't raise its revision, but editing it does. The order gives layer_two
  // place 0 and layer_one place 1, yet only layer_one goes from revision 1 to 2.
  const { stack } = await edit({ layers: [{ layerId: 'layer_one', opacity: 0.5 }], order: ['layer_two', 'layer_one'] });
  expect(stack?.layers).toMatchObject([
    { layer: { layerId: 'layer_two', opacity: 1 }, revision: 1 },
    { layer: { layerId: 'layer_one', opacity: 0.5 }, revision: 2 },
  ]);
  expect(idsOf((await edit({ layers: [{ layerId: 'layer_one', isRemoved: true }] })).stack)).toEqual(['layer_two']);
  // The removed layer is still stored, so its id is recognized and the repeated request leaves it
  // removed.
  const repeated = await ask(user, 'addLayer', { stackId: 'stack_one', layer: layer('layer_one') });
  expect(idsOf(repeated.stack)).toEqual(['layer_two']);
  const restored = await edit({ layers: [{ layerId: 'layer_one', isRemoved: false }] });
  // The opacity is still 0.5, although the repeated request carried 1. The empty object accepts
  // whatever the first layer contains.
  expect(restored.stack?.layers).toMatchObject([{}, { layer: { layerId: 'layer_one', opacity: 0.5 } }]);
});

test('keeps the pictures of a stack until the stack is deleted with the account', async () => {
  const user = await signUp();
  const uses = async () =>
    (await sql(`select asset_id from api.asset_references where user_id = $1 order by 1`, [user.id])).map(
      (row) => row.asset_id,
    );
  await create(user, 'stack_one');
  await ask(user, 'addLayer', { stackId: 'stack_one', layer: layer('layer_one') });
  const version = { stackId: 'stack_one', versionLayerId: 'layer_one', visibleLayerIds: ['layer_one'] };
  const saved = await ask(user, 'addVersion', { ...version, viewAssetId: 'd'.repeat(64), nodeId: 'node' });
  expect(saved.stack?.version).toMatchObject({ visibleLayerIds: ['layer_one'], nodeId: 'node' });
  // The photo comes from the stack, the result and mask from the layer, and the last picture from
  // the saved version. The list must match exactly, so a picture used twice may appear only once.
  expect(await uses()).toEqual([PHOTO, RESULT, MASK, 'd'.repeat(64)]);
  await sql('delete from auth.users where id = $1', [user.id]);
  expect(await sql(`select 1 from api.layer_stacks where user_id = $1`, [user.id])).toEqual([]);
  expect(await uses()).toEqual([]);
});

test('shares the stacks of a team board with everybody who sees the board', async () => {
  const [owner, viewer, stranger] = [await signUp(), await signUp(), await signUp()];
  const board = `teamboard_${randomUUID()}`;
  await sql(`insert into organizations (id, name) values ('org_1', 'Studio')`);
  await sql(`insert into organization_members (organization_id, user_id, role) values ('org_1', $1, 'owner')`, [
    owner.id,
  ]);
  await sql(`insert into projects_v2 (id, org_id, scope_type, name) values ('teamproj_1', 'org_1', 'team', 'Studio')`);
  await sql(`insert into board_folders (id, project_id, name) values ('teamfolder_1', 'teamproj_1', 'Lobby')`);
  // Here `project_id` holds the id of the folder, and `real_project_id` that of the project.
  await sql(
    `insert into boards (id, project_id, board_folder_id, real_project_id, name)
     values ($1, 'teamfolder_1', 'teamfolder_1', 'teamproj_1', 'Lobby')`,
    [board],
  );
  await sql('insert into board_external_editors (board_id, user_id, read_only) values ($1, $2, true)', [
    board,
    viewer.id,
  ]);

  const onBoard = { teamBoardId: board };
  await create(owner, 'stack_one', onBoard);
  const found = { sourceAssetId: PHOTO, ...onBoard };
  expect((await ask(viewer, 'open', found)).stack?.stackId).toBe('stack_one');
  // The viewer may see the board but not change it, hence 403. The stranger gets 404, the same
  // answer as for a deleted board.
  expect(await create(viewer, 'stack_two', onBoard)).toMatchObject({ status: 403 });
  expect(await ask(stranger, 'open', found)).toMatchObject({ status: 404 });
  // The same picture on a private board has a separate stack.
  expect((await ask(owner, 'open', { sourceAssetId: PHOTO })).stack).toBeNull();

  // Marking the board as deleted hides its stack but must not remove it, because the board can
  // come back.
  await sql('update boards set deleted_at = now() where id = $1', [board]);
  expect(await ask(owner, 'open', found)).toMatchObject({ status: 404 });
  await sql('update boards set deleted_at = null where id = $1', [board]);
  expect((await ask(owner, 'open', found)).stack?.stackId).toBe('stack_one');
});
