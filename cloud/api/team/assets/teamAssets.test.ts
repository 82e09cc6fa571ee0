/*
 * Runs both upload protocols, the read routes and the copy from personal boards against one test
 * cloud. A typical test begins an upload, writes the bytes straight into the object store under
 * the key of the signed URL, verifies, and then saves a board that shows the file. The server, its
 * three accounts and two boards are shared by all tests, and so are stored files, saved nodes and
 * the clock. Tests that withdraw or grant rights must therefore restore them, and each test needs
 * texts whose files are not already stored, unless it wants a known file.
 */
import { createHash, randomUUID } from 'node:crypto';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { validateHttpResponse } from '../../../../src/shared/teamAssets/uploadV2HttpContract.ts';
import type { TeamAssetAuthorityKind } from '../../../../src/shared/teamAssets/uploadV2Messages.ts';
import { preparedReferenceRoutes as routes } from '../../ai/preparedReferences.ts';
import { family as assets } from '../../assets/index.ts';
import { startTestCloud, type TestUser } from '../../testCloud.ts';
import { family as writeLease } from '../../writeLease/index.ts';
import { family } from './index.ts';

let server: Awaited<ReturnType<typeof startTestCloud>>;
let member: TestUser;
let guest: TestUser;
let stranger: TestUser;

/**
 * The member can edit this board through the organization, the guest through an entry as external
 * editor, and the stranger not at all.
 */
const BOARD = 'teamboard_1';
/**
 * Must match the canvas id that beforeAll builds from the board id, because saveBoard writes to
 * this canvas.
 */
const CANVAS = `cv1_${BOARD}`;
/**
 * The server is looked up on each call, so this can be defined before beforeAll has started it.
 */
const sql = (text: string, values: unknown[] = []) => server.cloud.database.sql(text, values);
/**
 * Equal bytes give equal asset ids, whoever uploads them. The tests for known files and proofs
 * depend on that.
 */
const idOf = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex');

beforeAll(async () => {
  // The routes for prepared references are passed as a small family of their own. The first
  // protocol's test needs them to release a draft's reference.
  server = await startTestCloud(family, assets, writeLease, { name: 'prepared references', routes });
  member = await server.signUp('member@example.com');
  guest = await server.signUp('guest@example.com');
  stranger = await server.signUp('stranger@example.com');
  await sql("insert into organizations (id, name) values ('org_1', 'Studio')");
  await sql("insert into organization_members (organization_id, user_id, role) values ('org_1', $1, 'editor')", [
    member.id,
  ]);
  await sql("insert into projects_v2 (id, org_id, scope_type, name) values ('teamproj_1', 'org_1', 'team', 'Work')");
  await sql("insert into board_folders (id, project_id, name) values ('teamfolder_1', 'teamproj_1', 'Main')");
  // Both boards belong to the same team project. In these rows project_id holds the folder, and
  // real_project_id holds the project.
  for (const id of [BOARD, 'teamboard_2']) {
    await sql(
      `insert into boards (id, project_id, board_folder_id, real_project_id, name)
         values ($1, 'teamfolder_1', 'teamfolder_1', 'teamproj_1', 'Lobby')`,
      [id],
    );
    await sql("insert into board_canvases (id, board_id, name, position) values ('cv1_' || $1, $1, 'Lobby', 0)", [id]);
    await sql(
      "insert into board_share_settings (board_id, sharing_mode) values ($1, 'shared') on conflict do nothing",
      [id],
    );
  }
  // The guest is added to the first board only, so a file uploaded to teamboard_2 can serve as one
  // that the guest may not see.
  await sql('insert into board_external_editors (board_id, user_id) values ($1, $2)', [BOARD, guest.id]);
});
afterAll(() => server.stop());

/** Saves an open board in the same way as the collaboration server. */
async function saveBoard(pictures: Record<string, Buffer>): Promise<void> {
  // Each key is a node id and each value the bytes it shows. Every call passes the complete list
  // of nodes for the canvas, so a picture left out is no longer on it.
  const nodes = Object.entries(pictures).map(([id, bytes]) => ({ id, data: { assetId: idOf(bytes) } }));
  await sql('select internal.store_collaboration_document($1, $2, $3, $4, $5, $6)', [
    ...[`board:${BOARD}:canvas:${CANVAS}`, BOARD, CANVAS, `board_collab_${randomUUID()}`, Buffer.from('state')],
    JSON.stringify({ nodes_json: nodes }),
  ]);
}

/**
 * The helpers take user, bytes and nodeId out and spread the remaining fields into the request. A
 * field added here would be sent too, unless it is also taken out there.
 */
interface Upload {
  user: TestUser;
  boardId: string;
  bytes: Buffer;
  operationId: string;
  finalizeRequestId: string;
  nodeId: string;
  expectedAuthorityKind: TeamAssetAuthorityKind;
}

/**
 * Two calls with the same text describe the same file and node but different operations, so they
 * create two uploads. Anyone but the guest claims to be a team member, including the stranger.
 */
const newUpload = (user: TestUser, text: string, boardId = BOARD): Upload => ({
  boardId,
  user,
  bytes: Buffer.from(text),
  operationId: randomUUID(),
  finalizeRequestId: randomUUID(),
  nodeId: `node-${text}`,
  expectedAuthorityKind: user === guest ? 'external_editor' : 'team_member',
});

/**
 * Calling this again with the same object repeats the operation id and so continues the same
 * upload, as a client would after a lost answer.
 */
async function beginV2({ user, bytes, nodeId, ...operation }: Upload) {
  const { boardId } = operation;
  const { body } = await user.post('/api/team/assets/upload-session/v2/begin', {
    protocolVersion: 2,
    ...operation,
    checksumSha256: idOf(bytes),
    sizeBytes: bytes.length,
    mimeType: 'image/png',
    fileExt: 'png',
    reference: { refType: 'board_node', refId: `board:${boardId}:node:${nodeId}`, nodeId },
  });
  return validateHttpResponse('begin', body);
}

async function askV2(
  route: 'verify' | 'status',
  { user, bytes, nodeId: _node, ...operation }: Upload,
  uploadId: string,
) {
  const body = { protocolVersion: 2, uploadId, ...operation };
  // Only status is sent the asset id, which that route echoes when it doesn't know the upload.
  const answer = await user.post(`/api/team/assets/upload-session/v2/${route}`, {
    ...body,
    ...(route === 'status' && { assetId: idOf(bytes) }),
  });
  // The body is spread last, so its terminal replaces the undefined one. The default lets tests
  // read terminal on answers that have none.
  return { status: answer.status, terminal: undefined, ...answer.body };
}

/** Does what the object store does after a signed upload. */
async function put({ bytes }: Upload, answer: Awaited<ReturnType<typeof beginV2>>): Promise<string> {
  // Besides failing early with the whole answer, this narrows the type, so that action and
  // uploadId can be read below.
  if (!answer.success || answer.state !== 'prepared') throw new Error(`Not prepared: ${JSON.stringify(answer)}`);
  if (answer.action.kind !== 'skip_put') {
    // Taking the key from the URL makes this work for team files and proofs alike, without
    // repeating where either is stored.
    const key = new URL(answer.action.target.url).pathname.slice(1);
    await server.cloud.objects.write('tarvexboard-assets', key, bytes, 'image/png');
  }
  return answer.uploadId;
}

describe('the second protocol', () => {
  test('finalizes a picture when a saved board shows it, before or after the verification', async () => {
    const upload = newUpload(member, 'sofa');
    const begun = await beginV2(upload);
    expect(begun).toMatchObject({ state: 'prepared', organizationId: 'org_1', action: { kind: 'put_canonical' } });
    const uploadId = await put(upload, begun);
    // The bytes are found in the store, so no second transfer is asked for, but only verify moves
    // the upload out of prepared.
    expect(await askV2('status', upload, uploadId)).toMatchObject({ state: 'prepared', action: { kind: 'skip_put' } });
    const pending = { state: 'verified_pending_snapshot', terminal: null };
    expect(await askV2('verify', upload, uploadId)).toMatchObject({ ...pending, replayed: false });
    // The same file on another node must not finalize this upload, because its reference names one
    // particular node.
    await saveBoard({ other: upload.bytes });
    expect(await askV2('status', upload, uploadId)).toMatchObject(pending);
    // Now the right node shows the file. The save itself finalizes the verified upload, and status
    // only reads the result.
    await saveBoard({ [upload.nodeId]: upload.bytes });
    const ended = await askV2('status', upload, uploadId);
    expect(ended).toMatchObject({
      state: 'finalized',
      terminal: { stateRevision: 2, reference: { nodeId: upload.nodeId, assetId: idOf(upload.bytes) } },
    });
    // The operation id leads back to the finished row, so the client gets the same outcome instead
    // of a new upload.
    expect(await beginV2(upload), 'a lost answer').toMatchObject({ state: 'finalized', terminal: ended.terminal });

    // This is the reverse order: the node is saved before the upload begins. verifyUpload then has
    // to finalize by itself, since no later save would do it.
    const early = newUpload(member, 'lamp');
    await saveBoard({ [early.nodeId]: early.bytes });
    const earlyId = await put(early, await beginV2(early));
    expect(await askV2('verify', early, earlyId)).toMatchObject({ state: 'finalized' });
  });

  test('skips uploads of known files, but requires external editors to prove that they have the file', async () => {
    const upload = newUpload(member, 'plan');
    await askV2('verify', upload, await put(upload, await beginV2(upload)));
    // This is a new operation with the same bytes. The team's key for the file already exists, so
    // nothing has to be sent.
    expect(await beginV2(newUpload(member, 'plan'))).toMatchObject({ action: { kind: 'skip_put' } });

    const proof = newUpload(guest, 'plan');
    const begun = await beginV2(proof);
    // The guest's key contains the upload id, so the copy that the team has isn't found there and
    // can't reveal or replace the proof.
    expect(begun).toMatchObject({ action: { kind: 'put_proof' } });
    if (!begun.success) throw new Error('refused');
    // Knowing the checksum isn't enough: without the guest's own bytes, verification is refused
    // although the team has the file.
    expect(await askV2('verify', proof, begun.uploadId)).toMatchObject({ status: 409 });
    expect(await askV2('verify', proof, await put(proof, begun))).toMatchObject({ state: 'verified_pending_snapshot' });

    // The team gets this file only after the external editor has begun the upload.
    const early = newUpload(guest, 'secret');
    // At this point nobody has uploaded these bytes. The need for a proof is stored with the row
    // now and doesn't depend on what the team has.
    const earlyBegun = await beginV2(early);
    if (!earlyBegun.success) throw new Error('refused');
    const later = newUpload(member, 'secret');
    await askV2('verify', later, await put(later, await beginV2(later)));
    // The member's copy has arrived in the meantime, yet the guest's upload still lacks its own
    // proof.
    expect(await askV2('verify', early, earlyBegun.uploadId)).toMatchObject({ status: 409 });

    // Here the proof is also the team's first copy. Verifying copies it to the team's key, and so
    // the member's upload below can be skipped.
    const first = newUpload(guest, 'new to the team');
    expect(await askV2('verify', first, await put(first, await beginV2(first)))).toMatchObject({ status: 200 });
    expect(await beginV2(newUpload(member, 'new to the team'))).toMatchObject({ action: { kind: 'skip_put' } });
  });

  // Each case has a reason, a title and a function. They are functions because the accounts exist
  // only after beforeAll has run.
  test.for([
    ['access_revoked', 'nobody on the board', async () => beginV2(newUpload(stranger, 'chair'))],
    [
      'access_revoked',
      'a member who claims to be from outside',
      async () => beginV2({ ...newUpload(member, 'chair'), expectedAuthorityKind: 'external_editor' }),
    ],
    [
      'access_revoked',
      'an editor who lost the board',
      async () => {
        const upload = newUpload(guest, 'chair');
        // The bytes are in place before the right is lost, so the refusal can't come from a
        // missing file.
        const uploadId = await put(upload, await beginV2(upload));
        // Rights are read again on every request, so the upload ends at the next verify. The entry
        // is put back afterwards because later tests need the guest on the board.
        await sql('delete from board_external_editors');
        const answer = await askV2('verify', upload, uploadId);
        await sql('insert into board_external_editors (board_id, user_id) values ($1, $2)', [BOARD, guest.id]);
        return answer;
      },
    ],
    [
      'expired',
      'an external editor who has joined the team',
      async () => {
        const upload = newUpload(guest, 'lamp');
        const uploadId = await put(upload, await beginV2(upload));
        // The guest may still edit, but now as a team member, which no longer matches the upload's
        // authority kind. The reason is therefore expired rather than access_revoked, and the
        // membership is removed again below.
        await sql(`insert into organization_members (organization_id, user_id, role) values ('org_1', $1, 'editor')`, [
          guest.id,
        ]);
        const answer = await askV2('status', upload, uploadId);
        await sql('delete from organization_members where user_id = $1', [guest.id]);
        return answer;
      },
    ],
    [
      'operation_tombstoned',
      'an upload that is unknown',
      async () => askV2('status', newUpload(member, 'chair'), randomUUID()),
    ],
    [
      'expired',
      'a picture that never came to the board',
      async () => {
        const upload = newUpload(member, 'table');
        const uploadId = await put(upload, await beginV2(upload));
        await askV2('verify', upload, uploadId);
        // An upload lives for 24 hours by default, which is 86,400 seconds. Moving the clock by 25
        // hours, or 90,000 seconds, passes that limit even though the bytes were verified. The
        // clock isn't set back, but later uploads take their start from the new time.
        server.clock.time += 25 * 60 * 60 * 1000;
        return askV2('status', upload, uploadId);
      },
    ],
  ] as const)('ends with "%s" for %s', async ([reasonCode, , run]) => {
    expect(await run()).toMatchObject({ state: 'abandoned', terminal: { outcome: 'abandoned', reasonCode } });
  });
});

describe('the first protocol', () => {
  const begin = (user: TestUser, operationId: string, bytes: Buffer, reference: object) =>
    user.post('/api/team/assets/upload-session/begin', {
      boardId: BOARD,
      operationId,
      checksumSha256: idOf(bytes),
      sizeBytes: bytes.length,
      mimeType: 'application/pdf',
      fileExt: 'pdf',
      reference,
    });
  // The node id has to equal the key given to saveBoard further down, or the upload would stay
  // pending.
  const onNode = { refType: 'board_node', refId: `board:${BOARD}:node:pdf`, nodeId: 'pdf' };
  // Always asks as the member, and reuses the operation id as the finalize request id, which the
  // final outcome is then checked for.
  const ask = (route: string, uploadId: unknown, operationId: string) =>
    member.post(`/api/team/assets/upload-session/${route}`, {
      boardId: BOARD,
      uploadId,
      operationId,
      finalizeRequestId: operationId,
    });

  test('continues the same operation until a saved board shows the file', async () => {
    const [bytes, operationId] = [Buffer.from('a document'), randomUUID()];
    const { body } = await begin(member, operationId, bytes, onNode);
    expect(body).toMatchObject({ success: true, uploadRequired: true, expiresInSeconds: 300 });
    const { uploadId } = body;
    expect((await begin(member, operationId, bytes, onNode)).body.uploadId).toBe(uploadId);
    // The operation id is known but the checksum and size differ from the stored row, so this is a
    // conflict rather than a continuation.
    expect(await begin(member, operationId, Buffer.from('another'), onNode)).toMatchObject({ status: 409 });
    // Nothing has been written to the store yet. The same call succeeds after the write below.
    expect(await ask('verify', uploadId, operationId)).toMatchObject({ status: 409 });
    await server.cloud.objects.write(
      'tarvexboard-assets',
      `organizations/org_1/${idOf(bytes)}.pdf`,
      bytes,
      'application/pdf',
    );
    const pending = { state: 'verified_pending_snapshot', assetObjectId: null, referenceId: null };
    expect((await ask('verify', uploadId, operationId)).body).toMatchObject({ ...pending, idempotent: false });
    expect((await begin(member, operationId, bytes, onNode)).body).toMatchObject({ uploadRequired: false, url: null });
    // Repeating verify leaves the state as it is and only reports that the work was already done.
    expect((await ask('verify', uploadId, operationId)).body).toMatchObject({ ...pending, idempotent: true });
    await saveBoard({ pdf: bytes });
    const outcome = (await ask('status', uploadId, operationId)).body;
    expect(outcome).toMatchObject({
      state: 'finalized',
      assetObjectId: expect.any(String),
      finalizeRequestId: operationId,
    });

    // A draft isn't shown on a board, so its upload is finalized by verify alone. The bytes are
    // known from above, and no write is needed.
    const draft = { refType: 'pre_submit_prepared_reference', feature: 'tile_manager', marker: 'tile' };
    const prepared = randomUUID();
    const again = (await begin(member, prepared, bytes, draft)).body;
    const { assetObjectId, ...final } = (await ask('verify', again.uploadId, prepared)).body;
    expect(final).toMatchObject({ state: 'finalized' });
    // The reference was stored with the file's object id in its key, so the release names
    // assetObjectId as well as the asset id. A count of 1 shows that it was found.
    const release = await member.post('/api/ai/gemini-image/prepared-references', {
      action: 'release',
      feature: 'tile_manager',
      marker: 'tile',
      ownerScope: 'organization',
      boardId: BOARD,
      candidates: [{ assetId: idOf(bytes), assetObjectId }],
    });
    expect(release.body).toMatchObject({ ok: true, count: 1 });
    // The first protocol answers missing rights with a plain 403, where the second returns an
    // abandoned upload.
    expect(await begin(stranger, randomUUID(), bytes, draft)).toMatchObject({ status: 403 });
  });
});

test("gives read access to people who see the file's board", async () => {
  const upload = newUpload(member, 'read me');
  await askV2('verify', upload, await put(upload, await beginV2(upload)));
  // This file belongs to the same organization but was uploaded for the board that the guest can't
  // open.
  const hidden = newUpload(member, 'elsewhere', 'teamboard_2');
  await askV2('verify', hidden, await put(hidden, await beginV2(hidden)));
  // Always asks through the first board. A refusal of the whole request has no results, so its
  // body is returned instead.
  const read = async (user: TestUser, { bytes }: Upload) => {
    const { body } = await user.post('/api/team/assets/read-presign/batch', {
      boardId: BOARD,
      assetIds: [idOf(bytes)],
    });
    return (body.results as object[] | undefined)?.[0] ?? body;
  };
  const granted = { success: true, url: expect.stringContaining(`/organizations/org_1/${idOf(upload.bytes)}.png?`) };
  for (const user of [member, guest]) expect(await read(user, upload)).toMatchObject(granted);
  expect(await read(stranger, upload)).toEqual({ error: 'team_asset_access_denied' });
  // Puts the id of the hidden file on a board that the guest can see. If that were enough, anyone
  // who knew an id could read the file by placing it on a board.
  await saveBoard({ taken: hidden.bytes });
  expect(await read(guest, hidden), 'its id alone opens no file').toMatchObject({ error: 'team_asset_not_found' });

  // The general route for pictures on boards also returns those of teams.
  const shown = await guest.post('/api/assets/read-presign', { assetId: idOf(upload.bytes), boardId: BOARD });
  expect(shown.body).toMatchObject({ ...granted, assetOwnerUserId: null, assetOwnerOrganizationId: 'org_1' });

  const { body } = await guest.post('/api/team/assets/read-presign/v2', {
    protocolVersion: 2,
    boardId: BOARD,
    assetId: idOf(upload.bytes),
    expectedAuthorityKind: 'external_editor',
  });
  expect(validateHttpResponse('read', body)).toMatchObject({ success: true, sizeBytes: upload.bytes.length });
});

// The leading bytes show the real type. The second PNG has an extra zero byte, which gives it
// another asset id than the first, so the two cases don't share a file.
test.for([
  { wrong: 'video/mp4', right: 'image/png', head: '\x89PNG\r\n\x1a\n' },
  { wrong: 'image/webp', right: 'image/png', head: '\x89PNG\r\n\x1a\n\0' },
  { wrong: 'image/png', right: 'application/pdf', head: '%PDF-1.7' },
  { wrong: 'application/pdf', right: 'video/mp4', head: '\0\0\0\x18ftypmp42' },
])('keeps a file as $right if somebody else uploads it as $wrong', async ({ wrong, right, head }) => {
  // With latin1 each character becomes one byte. In UTF-8, \x89 would become two bytes and the PNG
  // signature would be broken.
  const bytes = Buffer.from(head, 'latin1');
  const upload = async (user: TestUser, boardId: string, mimeType: string) => {
    const operation = { boardId, operationId: randomUUID() };
    // The extension follows the claimed type, for example webp for image/webp, so a wrong and a
    // right upload of the same bytes get different keys.
    const fileExt = mimeType.split('/')[1] ?? '';
    const reference = { refType: 'board_node', refId: `board:${boardId}:node:n`, nodeId: 'n' };
    const file = { checksumSha256: idOf(bytes), sizeBytes: bytes.length, mimeType, fileExt, reference };
    const { body } = await user.post('/api/team/assets/upload-session/begin', { ...operation, ...file });
    // A URL is present each time: the guest's proofs have a key per upload, and the member is the
    // first to send the file with the right extension.
    const key = new URL(String(body.url)).pathname.slice(1);
    await server.cloud.objects.write('tarvexboard-assets', key, bytes, mimeType);
    const sent = { ...operation, uploadId: body.uploadId, finalizeRequestId: randomUUID() };
    expect(await user.post('/api/team/assets/upload-session/verify', sent)).toMatchObject({ status: 200 });
  };
  const typeOfFile = async () => {
    const [file] = await sql('select mime_type from api.asset_objects where asset_id = $1', [idOf(bytes)]);
    return file?.mime_type;
  };
  // The order matters. The wrong type comes first and must be corrected by the right one, and a
  // second wrong upload must not undo that.
  await upload(guest, BOARD, wrong);
  await upload(member, 'teamboard_2', right);
  expect(await typeOfFile()).toBe(right);
  await upload(guest, BOARD, wrong);
  expect(await typeOfFile()).toBe(right);
});

test('copies a picture from a personal board to the team when it is pasted there', async () => {
  const bytes = Buffer.from('mine');
  const key = `users/${member.id}/assets/${idOf(bytes)}.png`;
  // A personal file needs both the object under the user's key and the row that names its owner,
  // since no upload route is used here.
  await server.cloud.objects.write('tarvexboard-assets', key, bytes, 'image/png');
  await sql(
    `insert into api.asset_objects (asset_id, owner_user_id, object_key, file_ext, mime_type, size_bytes)
       values ($1, $2, $3, 'png', 'image/png', $4)`,
    [idOf(bytes), member.id, key, bytes.length],
  );
  // The paste below has to present the releaseCapability of this lease.
  const { body: lease } = await member.post('/api/account/write-lease/acquire', {
    operation: 'asset_upload',
    writeId: randomUUID(),
  });
  const paste = await member.post('/api/assets/board-materialize', {
    operationId: randomUUID(),
    sourceBoardId: 'board_mine',
    targetBoardId: BOARD,
    assetIds: [idOf(bytes)],
    releaseCapability: lease.releaseCapability,
  });
  expect(paste.body).toMatchObject({ success: true, assets: [{ assetId: idOf(bytes), createdRemoteAsset: true }] });
  // The guest has no access to the member's personal files through the team, so a URL under org_1
  // shows that the team got its own copy.
  const { body } = await guest.post('/api/team/assets/read-presign/batch', { boardId: BOARD, assetIds: [idOf(bytes)] });
  expect(body.results).toMatchObject([{ url: expect.stringContaining('/organizations/org_1/') }]);
});

test('saves an edit without reading the pictures of all boards of the project again', async () => {
  // Creates 10 canvases with 1,500 nodes each. Hashing canvas and node number gives 15,000
  // different asset ids, and each prompt is 50 times 15 characters, so the board holds over 11
  // million characters of prompts.
  await sql(
    `insert into board_canvases (id, board_id, name, position, nodes_json)
     select 'cv_large_' || c, $1, 'Large', c, (
       select json_agg(json_build_object('id', c || '_' || n, 'data', json_build_object(
         'assetId', encode(sha256((c || ' ' || n)::bytea), 'hex'), 'prompt', repeat('A bright room. ', 50))))
       from generate_series(1, 1500) n)
     from generate_series(1, 10) c`,
    [BOARD],
  );
  const pictures = { chair: Buffer.from('chair') };
  // The first save after the bulk insert is left out of the measurement. Only the repeated save,
  // which changes no picture, has to be cheap.
  await saveBoard(pictures);
  const start = process.cpuUsage();
  await saveBoard(pictures);
  // This is the processor time used since start, so waiting doesn't count. The limit of 500,000
  // microseconds is half a second.
  expect(process.cpuUsage(start).user, 'microseconds').toBeLessThan(500_000);

  // The query selects no columns, so each row comes back empty and only the number of rows is
  // used.
  const countReferences = async () =>
    (await sql(`select from api.asset_references where board_id = $1 and ref_type = 'board_node'`, [BOARD])).length;
  // The sum is 15,000 pictures on the large canvases plus the chair. Nodes from earlier tests no
  // longer count, because later saves of the canvas left them out.
  expect(await countReferences()).toBe(15_001);
  await sql(`delete from board_canvases where id like 'cv_large_%'`);
  // After the large canvases are gone, the next save must leave only the references for the chair
  // and the table.
  await saveBoard({ ...pictures, table: Buffer.from('table') });
  expect(await countReferences()).toBe(2);
});
