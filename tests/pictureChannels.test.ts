/** Images and files through the channels of the real windows. */
import fs from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { AssetLocalFirstStartResult } from '../src/shared/channels/assetLocalFirst.ts';
import { type Program, signUp, startProgram } from './support/program.ts';

/**
 * Calls the channels of a running program as its windows do, and checks what comes back, what
 * reaches the server and what lands on the disk. One program and one account serve all the tests.
 * `place` puts a generated picture on the board from inside the main page and collects later
 * upload results there, and `results` reads them. The other calls go through `program.invoke`,
 * often with the ids that `place` returned.
 */
const BOARD = 'board_1';
let program: Program;
let userId: string;

beforeAll(async () => {
  program = await startProgram();
  ({ userId } = await signUp(program, { email: 'mina@example.com', password: 'correct horse 1' }));
});
afterAll(() => program?.kill());

const picture = (color: string) =>
  sharp({ create: { width: 60, height: 40, channels: 3, background: color } })
    .png()
    .toBuffer();

/** Resolves when the image is on the board. Later results are counted in the page. */
async function place(color: string): Promise<AssetLocalFirstStartResult> {
  const page = await program.page('main');
  // Base64 carries the bytes into the page as plain text, where they are decoded again.
  const bytes = (await picture(color)).toString('base64');
  return page.evaluate(
    async ([base64, expectedUserId, boardId, id]) => {
      const bridge = globalThis.tarvexbrdBridge;
      const seen = globalThis as unknown as { results?: unknown[] };
      // Listens once for each loaded page, and before the upload starts. A second listener would
      // count every result twice, and a later one could miss a result. A reload clears the list
      // and the listener, so the next call sets them up again.
      if (!seen.results) {
        const results: unknown[] = [];
        seen.results = results;
        bridge?.on('asset:local-first-result', (_event, result) => results.push(result));
      }
      // The ids come from the color, so each test uses a color of its own.
      const request = { transferId: id, nodeId: id, boardId, geometry: { x: 0, y: 0, width: 60, height: 48 } };
      const bytes = Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0));
      const answer = await bridge?.invoke('asset:save-local-first-start', {
        ...request,
        expectedUserId,
        bytes,
        mimeType: 'image/png',
      });
      return answer as AssetLocalFirstStartResult;
    },
    [bytes, userId, BOARD, `transfer-${color}`] as [string, string, string, string],
  );
}
const results = async () =>
  (await program.page('main')).evaluate(() => (globalThis as unknown as { results?: object[] }).results ?? []);

test('sends a result only to the page that waits for it, and lets a reloaded page resume the upload', async () => {
  await place('red');
  // The list must have exactly one entry, so a result that is delivered twice fails here too.
  await vi.waitFor(async () => expect(await results()).toMatchObject([{ status: 'succeeded' }]), 240_000);

  // Holds the upload at its first step, so that the page is reloaded while the blue picture is
  // still on its way.
  await program.cloud.fault({ path: '/api/assets/upload-session/begin', effect: 'delay', ms: 240_000 });
  const { operationId, transferId, assetId } = await place('blue');
  const page = await program.page('main');
  await page.reload();
  const operation = { expectedUserId: userId, boardId: BOARD, operationId, transferId };
  const resumed = await program.invoke('asset:local-first-resume', operation);
  expect(resumed).toMatchObject({ assetId, recovered: true });
  // `Object.values` gives the bytes in order, whether they arrive as a typed array or as a plain
  // object with numbered keys.
  expect(Buffer.from(Object.values(resumed.bytes ?? {}))).toEqual(await picture('blue'));
  await program.cloud.clearFaults();

  const uploaded = async () => {
    const { records } = await program.invoke('asset:local-first-list', operation);
    // Throws while the record is missing or in another state, which makes `waitFor` try again.
    expect(records.find((record) => record.assetId === assetId)).toMatchObject({ state: 'succeeded_unacked' });
  };
  await vi.waitFor(uploaded, { timeout: 240_000, interval: 200 });
  // The order matters: the upload is finished, the intent is announced, and only then is the
  // result acknowledged. `duplicate: false` shows that no earlier acknowledgment was counted.
  await program.invoke('asset:local-first-promotion-intent', operation);
  const acknowledged = await program.invoke('asset:local-first-ack', { ...operation, decision: 'committed' });
  expect(acknowledged).toMatchObject({ ok: true, duplicate: false });
});

test('tells the server which images a new board contains, or leaves that for later', async () => {
  const { assetId, operationId } = await place('orange');
  // Found by its operation, because results of other uploads may be in the same list.
  const object = () =>
    results().then((all) => all.find((result) => Reflect.get(result, 'operationId') === operationId));
  await vi.waitFor(async () => expect(await object()).toBeDefined(), 240_000);
  const { assetObjectId } = (await object()) as { assetObjectId: string };
  // Points at the place in the board below that holds the image: node `n1`, field `data.assetId`.
  // The ids and the path have to match that node.
  const claim = { assetId, assetObjectId, nodeId: 'n1', path: 'data.assetId' };
  const house = { expectedUserId: userId, projectId: 'proj_house', name: 'House' };
  await program.invoke('project:create-catalog', house);
  // An empty list is sent as null, which means that the board makes no claims yet.
  const create = (id: string, claims: object[]) =>
    program.invoke('board:create', {
      expectedUserId: userId,
      projectId: 'proj_house',
      board: { id, name: id, nodes: [{ id: 'n1', type: 'mediaNode', position: { x: 0, y: 0 }, data: { assetId } }] },
      assetReferenceClaims: claims.length > 0 ? { boardId: id, claims } : null,
    });
  // With a claim, the references are in step with revision 0, the new board. Without one, null
  // leaves them open.
  expect(await create('board_claimed', [claim])).toMatchObject({ success: true, referencesSyncedRevision: 0 });
  expect(await create('board_unclaimed', [])).toMatchObject({ success: true, referencesSyncedRevision: null });
  const written = await program.cloud.requests({ path: '/api/assets/board-reference-writer-v2' });
  // Exactly one request is expected, so the board without claims must not have sent any.
  expect(written).toMatchObject([{ status: 200, body: { boardId: 'board_claimed', referenceClaims: [claim] } }]);
});

test('refuses calls for another account, and tells windows no file paths', async () => {
  const other = '11111111-1111-4111-8111-111111111111';
  const request = { expectedUserId: other, boardId: BOARD };
  // The board is the same in both calls; only the account differs, so the refusal must come from
  // the account.
  await expect(program.invoke('asset:local-first-list', request)).rejects.toThrow('asset_write_account_changed');
  const listed = await program.invoke('asset:local-first-list', { ...request, expectedUserId: userId });
  expect(JSON.stringify(listed)).not.toContain(program.userData);
  // Here the refusal is an ordinary answer and not a rejected call, unlike the one for another
  // account.
  expect(await program.invoke('read-local-file', join(program.userData, 'tarvexboard', 'session.enc'))).toEqual({
    success: false,
    error: 'local_file_access_denied',
  });
});

test('saves files with the save dialog, and documents as PDF', async () => {
  const target = join(program.userData, '..', 'sofa.png');
  // The answer has to be ready before the call that opens the dialog. The default name has no
  // extension, so `sofa.png` is the name of this target.
  program.dialogs.answer('save', target);
  const { assetId } = await place('green');
  const saved = await program.invoke('export:save-download-interactive', { source: { assetId }, defaultName: 'sofa' });
  expect(saved).toMatchObject({ success: true, fileName: 'sofa.png' });
  // Compared byte for byte with a freshly made picture: the saved file must not be encoded again.
  expect(fs.readFileSync(target)).toEqual(await picture('green'));

  const html = '<style>@page{size:A5}</style><h1>Plan</h1>';
  const printed = await program.invoke('export:page-print-to-pdf', { html, defaultName: 'plan' });
  if (!printed.success) throw new Error(printed.error);
  // The text length is that of "Plan", 4 letters. The style rules do not count.
  expect(printed).toMatchObject({ defaultName: 'plan', readiness: { timedOut: false, textLength: 4 } });
  expect(Buffer.from(printed.base64, 'base64').subarray(0, 5).toString()).toBe('%PDF-');
  expect(await program.invoke('export:page-print', { html })).toEqual({ success: true });
});
