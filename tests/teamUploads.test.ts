/**
 * Images on a team board: whenever the program is killed, each image is stored once, visible to all members, and no
 * upload stays open.
 */
import { createHash, randomUUID } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Fault } from '../cloud/contract.ts';
import { makeTestFolder } from '../src/desktop/testFolders.ts';
import type { Calls } from '../src/shared/channels/index.ts';
import { openLiveBoard } from './support/liveBoard.ts';
import { type LocalCloud, type Program, signUp, startLocalCloud, startProgram } from './support/program.ts';
import { connectToCloud, signInAs, TEST_PASSWORD } from './support/signedInAccount.ts';

/**
 * The routes of the first protocol lie directly below this path, those of the second below its
 * `v2` part. Both send the bytes to `STORE`, so that path occurs twice in `steps`.
 */
const ROUTES = '/api/team/assets/upload-session';
const STORE = '/organizations/';
const MINA = 'mina@example.com';
const JUN = 'jun@example.com';
/**
 * `uploadUntil` holds requests for 600 s, longer than these 240 s, so a wait that depends on a
 * held request fails before it is let go.
 */
const PATIENCE = { timeout: 240_000, interval: 200 };

let cloud: LocalCloud;
/**
 * The first test replaces this with the restarted program, and the later tests go on with that
 * one.
 */
let program: Program;
let userId: string;
let boardId: string;

beforeAll(async () => {
  cloud = await startLocalCloud();
  connectToCloud(cloud, makeTestFolder('tarvexbrd-data'));
  program = await startProgram({ cloud });
  ({ userId } = await signUp(program, { email: MINA, password: TEST_PASSWORD }));
  const account = { expectedUserId: userId, expectedAccountScope: { userId, generation: 1 } };
  const team = await program.invoke('team-organization:create-organization', {
    ...account,
    requestId: randomUUID(),
    name: 'Studio',
  });
  if (!team.success) throw new Error(team.error);
  const { organizationId, membership } = team;
  // The board needs a folder, and its id is read from the database. The newest folder is taken, so
  // nothing else may create one between these calls.
  const [folder] = await cloud.sql<{ id: string }>('select id from board_folders order by created_at desc limit 1');
  const board = await program.invoke('team-organization:create-board', {
    ...account,
    requestId: randomUUID(),
    organizationId,
    projectId: membership.organizations[0]?.projectId,
    folderId: folder?.id,
    name: 'Lobby',
  });
  if (!board.success) throw new Error(board.error);
  boardId = board.receipt.boardId;
});
afterAll(async () => {
  // If `beforeAll` fails early, one or both of these were never assigned.
  await program?.kill();
  await cloud?.stop();
});

interface Image {
  bytes: Uint8Array;
  assetId: string;
  nodeId: string;
  operationId: string;
  finalizeRequestId: string;
}

/**
 * Numbers the images of this file. The number becomes the red value, so images 1 and 2 differ in
 * their bytes and thus in their hash. Equal images would share an asset id, and the queries by
 * asset id couldn't tell them apart. A color value ends at 255.
 */
let images = 0;

async function newImage(): Promise<Image> {
  images += 1;
  const background = { r: images, g: 90, b: 200 };
  const bytes = new Uint8Array(
    await sharp({ create: { width: 40, height: 30, channels: 3, background } })
      .png()
      .toBuffer(),
  );
  // The tests compare this hash with the ids that the program returns and the server stores, so it
  // must be taken from exactly the bytes that are uploaded.
  const assetId = createHash('sha256').update(bytes).digest('hex');
  const ids = { operationId: randomUUID(), finalizeRequestId: randomUUID() };
  return { bytes, assetId, nodeId: `image-${images}`, ...ids };
}

const media = { mimeType: 'image/png', fileExt: 'png' };
const geometry = { x: 0, y: 0, width: 200, height: 150 };
const authority = { expectedAuthorityKind: 'team_member' };

/** Runs the steps of the board page for a new image, until the image is on the board. */
const pages = {
  // Saves a record without an upload id, starts the upload, saves the record again with the ids
  // from the answer, and asks for the status. A kill during the start therefore leaves a record
  // whose `uploadId` is null, a later kill one with the id. `isVerified` is for resuming the
  // second kind.
  async first({ bytes, nodeId, operationId, finalizeRequestId }: Omit<Image, 'assetId'>, isVerified = false) {
    const card = { expectedUserId: userId, boardId, nodeId, operationId, finalizeRequestId };
    const pending = { ...card, transferId: `image_transfer_${operationId}`, bytes, ...media, geometry };
    const unsent = { ...pending, uploadId: null, assetId: null };
    // Skipped if the record already has an upload id, because this call would send null for it.
    if (!isVerified) await program.invoke('asset:team-pending-checkpoint', unsent);
    const { uploadId, assetId } = await program.invoke('asset:team-upload-start', { ...card, bytes, ...media });
    await program.invoke('asset:team-pending-checkpoint', { ...pending, uploadId, assetId });
    const status = () => program.invoke('asset:team-upload-status', { ...card, uploadId, assetId });
    // One status request belongs to the run itself, since `steps` also stops uploads at the status
    // route. Callers can repeat it with the same ids through the returned function.
    await status();
    return { uploadId, assetId, status };
  },
  // Unlike in `first`, the page saves no record, and the `finalizeRequestId` comes from the answer
  // instead of the image.
  async second({ bytes, nodeId, operationId }: Image) {
    const start = { expectedUserId: userId, boardId, nodeId, operationId, ...authority, bytes, ...media, geometry };
    const { uploadId, finalizeRequestId, assetId } = await program.invoke('asset:team-upload-v2-start', start);
    const ids = { uploadId, operationId, finalizeRequestId, assetId };
    await program.invoke('asset:team-upload-v2-status', {
      expectedUserId: userId,
      boardId,
      nodeId,
      ...ids,
      ...authority,
    });
  },
};

/** Starts an upload that stops at the given request, either before or right after the server handles it. */
async function uploadUntil(protocol: keyof typeof pages, fault: Omit<Fault, 'times'>): Promise<Image> {
  const image = await newImage();
  const reached = async () => (await cloud.requests({ path: fault.path })).length;
  // Earlier uploads may have used the same path, so only an increase shows that this one got
  // there. `STORE`, for example, is the stop of four uploads.
  const before = await reached();
  // With `times: 1`, the next upload isn't caught by this fault too.
  await cloud.fault({ ...fault, times: 1, ms: 600_000 });
  // Not awaited, since the upload is meant to hang until the kill. The call may then reject, which
  // would be an unhandled error without the `catch`.
  void pages[protocol](image).catch(() => {});
  // The next upload may start only when this fault has caught its request. Otherwise two uploads
  // could compete for it.
  await vi.waitFor(async () => expect(await reached()).toBeGreaterThan(before), PATIENCE);
  return image;
}

const effects = ['delay', 'drop-answer'] as const;
/**
 * Four stops for each of two protocols, times two effects, make 16 uploads. That is 8 per
 * protocol, the length expected of both lists below.
 */
const steps = [
  ...[`${ROUTES}/begin`, STORE, `${ROUTES}/verify`, `${ROUTES}/status`].map((path) => ['first', path] as const),
  ...[`${ROUTES}/v2/begin`, STORE, `${ROUTES}/v2/verify`, `${ROUTES}/v2/status`].map(
    (path) => ['second', path] as const,
  ),
];

test('finishes an upload after a restart, wherever the program was killed', async () => {
  const uploads: Image[] = [];
  for (const [protocol, path] of steps) {
    for (const effect of effects) uploads.push(await uploadUntil(protocol, { path, effect }));
  }
  await program.kill();
  // Must come before the start, or the new program could run into a fault that is still set.
  await cloud.clearFaults();
  // The old profile carries over what the killed program had saved. The next check expects the
  // session to return without a new sign-in.
  program = await startProgram({ cloud, profile: program.profile });
  await vi.waitFor(async () => {
    expect(await program.invoke('auth:get-session')).toMatchObject({ session: { user: { id: userId } } });
  }, PATIENCE);

  const live = await openLiveBoard(await signInAs(cloud, MINA), boardId);
  // Both functions below place the node before they wait for `finalized`, because a verified
  // upload is finished only once something refers to its image.
  const place = ({ nodeId, assetId }: { nodeId: string; assetId: string }) => {
    const node = { id: nodeId, type: 'referenceNode', position: { x: 0, y: 0 }, data: { assetId, boardId } };
    live.edit({ type: 'nodes.add', nodes: [node] });
  };
  const onBoard = { expectedUserId: userId, boardId };

  const { records: pending } = await program.invoke('asset:team-pending-list', onBoard);
  expect(pending).toHaveLength(8);
  // Resumes from the record alone, including the bytes, and keeps the old operation ids. A null
  // `uploadId` means that the first checkpoint is sent again.
  const finishFirst = async ({ nodeId, transferId, replay, bytes }: (typeof pending)[number]) => {
    const { operationId, finalizeRequestId } = replay;
    const image = { bytes, nodeId, operationId, finalizeRequestId };
    const { status, uploadId, assetId } = await pages.first(image, replay.uploadId !== null);
    place({ nodeId, assetId });
    await vi.waitFor(async () => expect(await status()).toMatchObject({ state: 'finalized' }), PATIENCE);
    const ended = { ...onBoard, nodeId, transferId, operationId, finalizeRequestId, uploadId, assetId };
    await program.invoke('asset:team-pending-remove', { ...ended, terminal: 'finalized' });
  };

  const listed = () => program.invoke('asset:team-upload-v2-recovery-list', { ...onBoard, ...authority });
  const { records } = await listed();
  expect(records).toHaveLength(8);
  const finishSecond = async (record: (typeof records)[number]) => {
    const { nodeId, operationId, finalizeRequestId, assetId, uploadId } = record;
    const ids = { ...onBoard, nodeId, operationId, finalizeRequestId, assetId };
    const status = (id: string | null) =>
      program.invoke('asset:team-upload-v2-status', { ...ids, ...authority, uploadId: id });
    // The recorded upload id can be null. This first answer supplies the id for the later calls.
    const { uploadId: known } = await status(uploadId);
    place({ nodeId, assetId });
    // `waitFor` returns what its callback returns, so `terminal` comes from the first answer that
    // is `finalized`.
    const { terminal } = await vi.waitFor(async () => {
      const answer = await status(known);
      expect(answer.state).toBe('finalized');
      return answer;
    }, PATIENCE);
    const outcome = { wireProtocolVersion: 2, terminal, rendererResult: 'finalized_node_committed' };
    await program.invoke('asset:team-upload-v2-renderer-ack', { ...ids, uploadId: known, ...outcome });
  };
  await Promise.all([...pending.map(finishFirst), ...records.map(finishSecond)]);

  expect(await program.invoke('asset:team-pending-list', onBoard)).toEqual({ records: [] });
  expect(await listed()).toEqual({ protocolVersion: 2, records: [] });
  const stored = await cloud.sql<{ asset_id: string }>('select asset_id from api.asset_objects order by asset_id');
  // Equal lists mean that no image is missing and none is stored twice. Both sides must be sorted,
  // as the uploads finish in no fixed order.
  expect(stored.map(({ asset_id }) => asset_id)).toEqual(uploads.map(({ assetId }) => assetId).sort());
  expect(await cloud.sql("select 1 from api.team_asset_uploads where state <> 'finalized'")).toEqual([]);
  await live.leave();
});

test('assigns an image on a team page to the team when the page is saved', async () => {
  const { bytes, assetId } = await newImage();
  const created = await program.invoke('pages:create', { boardId, title: 'Notes' });
  if (!created.success) throw new Error(created.error);
  const { id: pageId, revision } = created.page;
  const upload = (change = {}) =>
    program.invoke('pages:upload-image', { pageId, bytes, mimeType: 'image/png', expectedUserId: userId, ...change });
  // The bytes are a PNG, so calling them a JPEG is refused. The same bytes must still be accepted
  // afterwards with the right type.
  expect(await upload({ mimeType: 'image/jpeg' })).toEqual({
    success: false,
    error: 'team_asset_desktop_media_invalid',
  });
  expect(await upload()).toEqual({ success: true, assetId });
  const state = () => cloud.sql('select state from api.team_asset_uploads where asset_id = $1', [assetId]);
  // The upload alone gets as far as `verified`. Saving content whose `url` names the asset moves
  // it to `finalized`.
  expect(await state()).toEqual([{ state: 'verified' }]);
  const content = [{ id: 'image', type: 'image', props: { url: `tarvexbrd-asset:${assetId}` }, children: [] }];
  expect(await program.invoke('pages:update-content', { pageId, content, revision })).toMatchObject({ success: true });
  expect(await state()).toEqual([{ state: 'finalized' }]);
});

test('asks for a new URL when the one for the bytes has expired', async () => {
  const created = await program.invoke('pages:create', { boardId, title: 'Photos' });
  const pageId = created.success ? created.page.id : '';
  const uploads = {
    ...pages,
    page: ({ bytes }: Image) =>
      program.invoke('pages:upload-image', { pageId, bytes, mimeType: 'image/png', expectedUserId: userId }),
  };
  for (const upload of Object.values(uploads)) {
    const image = await newImage();
    // The store refuses one PUT, as it would for an expired URL. The fault is then used up, so a
    // second PUT gets through.
    await cloud.fault({ path: STORE, method: 'PUT', effect: 'status', status: 403, times: 1 });
    await upload(image);
    const states = await cloud.sql('select state from api.team_asset_uploads where asset_id = $1', [image.assetId]);
    // A single row shows that the second try didn't leave another upload behind. Nothing refers to
    // the image yet, so it isn't `finalized`.
    expect(states).toEqual([{ state: 'verified' }]);
  }
});

test('assigns an image of an AI draft to the team, and releases it with the draft', async () => {
  const { bytes, assetId } = await newImage();
  const draft = { ownerScope: 'organization', boardId, draftId: 'draft-1', feature: 'imgEdit' };
  const saved = await program.invoke('asset:save', {
    expectedUserId: userId,
    base64Data: Buffer.from(bytes).toString('base64'),
    mimeType: 'image/png',
    draftReferenceMarker: draft,
  });
  expect(saved).toMatchObject({ assetId, assetObjectId: expect.any(String) });
  const [stored] = await cloud.sql('select id, object_key from api.asset_objects where asset_id = $1', [assetId]);
  expect(stored).toEqual({ id: saved.assetObjectId, object_key: expect.stringMatching(/^organizations\/org_/) });
  const release = { ...draft, expectedUserId: userId, candidates: [saved] };
  const released = await program.invoke('asset:release-draft-normalized-references', release);
  expect(released).toEqual({ ok: true, count: 1 });
});

test('uploads images although the folder of unfinished uploads contains unknown and damaged files', async () => {
  const image = await newImage();
  // Both accounts send the same image, node and operation, so only the user differs between the
  // two starts.
  const start = (expectedUserId: string): Promise<Calls['asset:team-upload-v2-start']['answer']> => {
    const { bytes, nodeId, operationId } = image;
    const upload = { expectedUserId, boardId, nodeId, operationId, ...authority, bytes, ...media, geometry };
    return program.invoke('asset:team-upload-v2-start', upload);
  };
  // The folder belongs to one user. The odd entries, a directory with a random name and an empty
  // file, must be there before Mina's upload starts.
  const folder = join(program.userData, 'team-pending-image-replay-v3', userId);
  mkdirSync(join(folder, randomUUID()), { recursive: true });
  writeFileSync(join(folder, '.DS_Store'), '');
  expect(await start(userId)).toMatchObject({ state: 'verified_pending_snapshot' });

  const { id: jun } = (await signInAs(cloud, JUN)).user;
  // Makes Jun an editor directly in the database, without an invitation. The statement covers each
  // organization, and this file creates one.
  await cloud.sql("insert into organization_members select id, $1, 'editor' from organizations", [jun]);
  await program.invoke('auth:signout');
  // The window reloads for the next account.
  await (await program.page('main')).locator('input[type=password]').waitFor();
  const signedIn = await program.invoke('auth:signin', { email: JUN, password: TEST_PASSWORD });
  expect(signedIn).toMatchObject({ ok: true });
  expect(await start(jun)).toMatchObject({ state: 'verified_pending_snapshot' });

  // Images of other members are available to the whole team.
  const [first] = await cloud.sql<{ asset_id: string }>(
    'select asset_id from api.asset_objects order by created_at limit 1',
  );
  // The oldest stored image was uploaded by Mina, as Jun's first upload came just before. Jun
  // reads it in two ways, as bytes and as a data URL.
  const read = { expectedUserId: jun, boardId, assetId: first?.asset_id };
  const answer = await program.invoke('asset:team-read', read);
  expect(answer).toMatchObject({ assetId: first?.asset_id, mimeType: 'image/png', bytes: expect.anything() });
  const loaded = await program.invoke('asset:load', { assetId: first?.asset_id, sharedBoardId: boardId });
  expect(loaded).toMatchObject({ dataUrl: expect.stringMatching(/^data:image\/png;base64,/) });
});
