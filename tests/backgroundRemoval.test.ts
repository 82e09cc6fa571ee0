/** Removes backgrounds on this computer, with the real model if the package registry is available. */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { beforeAll, expect, test, vi } from 'vitest';
import { type LocalCloud, type Program, signUp } from './support/program.ts';
import { button, openCloud, openProgram } from './support/screens.ts';

/**
 * Passed to vi.waitFor, which repeats a failing check every half second for up to four minutes.
 */
const PATIENCE = { timeout: 240_000, interval: 500 };
const MODEL = '/models/bg-remover/isnet/';
const SERVER = '/api/ai/bg-remove/jobs';

/**
 * The chair covers x 120 to 480 and y 130 to 510, and the rest is plain background. The last test
 * samples fixed points, so changing the shapes means choosing new points.
 */
const ARMCHAIR = `<svg xmlns="http://www.w3.org/2000/svg" width="600" height="600">
  <rect width="600" height="600" fill="#e9e6e0"/>
  <rect x="170" y="130" width="260" height="230" rx="50" fill="#7a3f2a"/>
  <rect x="120" y="270" width="90" height="180" rx="35" fill="#8a4a33"/>
  <rect x="390" y="270" width="90" height="180" rx="35" fill="#8a4a33"/>
  <rect x="180" y="330" width="240" height="110" rx="25" fill="#9a553b"/>
  <path d="M150 450v60M450 450v60" stroke="#2c1c14" stroke-width="16"/>
</svg>`;

let cloud: LocalCloud;
let program: Program;
let page: Page;

interface StoredNode {
  position: { x: number };
  data: { isGhost?: boolean; assetId?: string };
}

beforeAll(async () => {
  cloud = await openCloud({ TARVEXBRD_AI_JOB_SECONDS: '0' });
  [program, page] = await openProgram({ cloud });
  const { userId: expectedUserId } = await signUp(program, { email: 'mina@example.com', password: 'correct horse 1' });
  const base64Data = (await sharp(Buffer.from(ARMCHAIR)).png().toBuffer()).toString('base64');
  const { assetId } = await program.invoke('asset:save', { expectedUserId, base64Data, mimeType: 'image/png' });
  await program.invoke('project:create-catalog', { expectedUserId, projectId: 'proj_house', name: 'House' });
  // Together with x 0, which keeps the photo out of the results that removeBackground counts, this
  // makes it an ordinary finished image.
  const data = { isGhost: false, assetId, mimeType: 'image/png', width: 600, height: 600 };
  const node = { id: 'photo', type: 'mediaNode', position: { x: 0, y: 0 }, style: { width: 300, height: 300 }, data };
  await program.invoke('board:create', {
    expectedUserId,
    projectId: 'proj_house',
    board: { id: 'board_ai', name: 'Living room', nodes: [node] },
  });
  // The project and the board were created by direct calls and not through the page, so the page
  // loads again before their links are used.
  await page.reload();
  await page.getByRole('link', { name: 'Living room', exact: true }).first().click();
  await page.getByRole('heading', { name: '보드', exact: true }).waitFor();
  await page.getByRole('link', { name: 'Living room' }).first().click();
});

/** Returns the ids of the finished results on the board. */
async function removeBackground(count: number): Promise<string[]> {
  await page.locator('.react-flow__node[data-id="photo"]').click({ force: true });
  await button(page, 'AI').click();
  await page.getByRole('menuitem', { name: '배경 제거' }).click();
  // The callback throws while expect fails, which makes waitFor try again. The ids come from the
  // first attempt that passes.
  return vi.waitFor(async () => {
    const boards = await cloud.sql<{ nodes_json: StoredNode[] }>('select nodes_json from board_canvases');
    const results = boards.flatMap(({ nodes_json }) => nodes_json).filter(({ position }) => position.x > 0);
    // A result that is still a ghost, or not there yet, fails the comparison. For a count of 2 the
    // list must be exactly false, false.
    expect(results.map(({ data }) => data.isGhost)).toEqual(Array(count).fill(false));
    return results.map(({ data }) => data.assetId ?? '');
  }, PATIENCE);
}

test('uses the server if the model cannot be downloaded', async () => {
  await program.cloud.fault({ path: MODEL, effect: 'status', status: 404 });
  await removeBackground(1);
  expect(await program.cloud.requests({ path: SERVER, method: 'POST' })).toHaveLength(1);
  // The next test needs the model path to answer normally again.
  await program.cloud.clearFaults();
});

test('removes the background of an armchair in the window', async () => {
  // The result of the first test is still on the board, so two are expected and the second one is
  // taken. The tests must run in this order.
  const [, assetId = ''] = await removeBackground(2);
  const downloads = await program.cloud.requests({ path: MODEL });
  // The first test also left requests with status 404 in this list, so only a model file that
  // arrived with 200 counts.
  const isModelThere = downloads.some(({ path, status }) => path.endsWith('.onnx') && status === 200);
  const asked = await program.cloud.requests({ path: SERVER, method: 'POST' });
  // Without the registry there is no model, so the server is used again.
  expect(asked).toHaveLength(isModelThere ? 1 : 2);
  if (!isModelThere) return;
  const folder = join(program.userData, 'assets', 'images');
  const file = (await readdir(folder, { recursive: true })).find((name) => name.includes(assetId)) ?? '';
  const { data, info } = await sharp(join(folder, file)).raw().toBuffer({ resolveWithObject: true });
  expect(info).toMatchObject({ width: 600, height: 600, channels: 4 });
  // Each pixel has four bytes with opacity last. For the point 20, 20 the index is (20 * 600 + 20)
  // * 4 + 3 = 48083.
  const opacityAt = (x: number, y: number) => data[(y * info.width + x) * 4 + 3];
  // These points lie in the top left corner, right of the chair and below its legs.
  expect([opacityAt(20, 20), opacityAt(580, 300), opacityAt(300, 560)]).toEqual([0, 0, 0]);
  // These points lie on the back, the seat and the left arm. A missing value becomes 0 and fails.
  expect(Math.min(opacityAt(300, 250) ?? 0, opacityAt(300, 390) ?? 0, opacityAt(160, 380) ?? 0)).toBeGreaterThan(240);
});
