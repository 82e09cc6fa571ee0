/** A video from its start frame to the board, with a kill, without a connection, and on a second computer. */
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { type Program, signIn, signUp } from './support/program.ts';
import { button, openCloud, openProgram } from './support/screens.ts';

/**
 * Four minutes for each wait that uses it, not for the whole test.
 */
const PATIENCE = { timeout: 240_000 };
/**
 * Signed up in the first program and used again by `signIn` on the second computer, so both reach
 * the same board in the cloud.
 */
const ACCOUNT = { email: 'mina@example.com', password: 'correct horse 1' };

/**
 * Just the fields of a board node that the checks below read from `nodes_json`.
 */
interface StoredNode {
  data: { isGhost?: boolean; assetId?: string; mimeType?: string; thumbnailAssetId?: string };
}

test('adds a video exactly once after a kill, and streams it on another computer', async () => {
  const cloud = await openCloud();
  const [first, page] = await openProgram({ cloud });
  const { userId: expectedUserId } = await signUp(first, ACCOUNT);
  await createBoard(first, expectedUserId);
  // The board was made by calls to the program and not in this page, so the page loads afresh
  // before it goes to the board.
  await page.reload();
  await page.evaluate(() => location.assign('#/board?id=board_video'));
  await page.locator('.react-flow__node').first().click({ force: true });
  await button(page, 'AI').click();
  await page.getByRole('menuitem', { name: '영상 만들기' }).click();
  await button(page, '물러나기').click();
  await page.locator('form').getByRole('button', { name: '영상 만들기' }).last().click();
  // The kill must come after the job is stored in the cloud. Earlier, there would be no job to
  // carry on with after the restart.
  await vi.waitFor(async () => expect(await cloud.sql('select id from jobs')).toHaveLength(1), PATIENCE);
  await first.kill();

  // Set before the restart, so that the program starts without a connection. It gets the profile
  // of the killed one, and the connection returns only after the board's address is set.
  await cloud.fault({ path: '/', effect: 'refuse' });
  const [again, offline] = await openProgram({ cloud, profile: first.profile });
  await offline.getByRole('heading', { name: '로그인' }).waitFor();
  await offline.evaluate(() => location.assign('#/board?id=board_video'));
  await cloud.clearFaults();
  const videos = async () => {
    const boards = await cloud.sql<{ nodes_json: StoredNode[] }>('select nodes_json from board_canvases');
    // Removes the start photo, which is a PNG. A node without a `mimeType` stays in the list, so a
    // leftover placeholder makes the check below fail.
    return boards.flatMap(({ nodes_json }) => nodes_json).filter(({ data }) => data.mimeType !== 'image/png');
  };
  await vi.waitFor(async () => {
    // An array in `toMatchObject` must also have the same length, so a second video node fails
    // here.
    expect(await videos()).toMatchObject([{ data: { isGhost: false, mimeType: 'video/mp4' } }]);
    expect(await cloud.sql('select id from jobs where not ack')).toEqual([]);
  }, PATIENCE);
  expect(await cloud.sql('select type from history')).toEqual([{ type: 'VIDEO' }]);
  const [video] = await videos();
  // The preview picture must be an asset of its own, not the video again.
  expect(video?.data.thumbnailAssetId).not.toBe(video?.data.assetId);
  await again.quit();

  const [second, other] = await openProgram({ cloud });
  await signIn(second, ACCOUNT);
  await other.evaluate(() => location.assign('#/board?id=board_video'));
  await button(other, '재생').first().click();
  const player = other.locator('video');
  // A time above 0.2 seconds shows that the video is really playing, not merely loaded.
  const state = () =>
    player.evaluate((element: HTMLVideoElement) => ({ muted: element.muted, isOn: element.currentTime > 0.2 }));
  await vi.waitFor(async () => expect(await state()).toEqual({ muted: true, isOn: true }), PATIENCE);
  const requests = await second.cloud.requests({ method: 'GET' });
  // A request for the video without a `Range` header gives undefined here. One request with the
  // header is enough for the check.
  const ranges = requests.flatMap(({ path, headers }) =>
    path.includes(String(video?.data.assetId)) ? [headers.range] : [],
  );
  expect(ranges).toContainEqual(expect.stringMatching(/^bytes=/));
});

/**
 * The order matters: the node needs the `assetId` of the saved photo, and the board needs the id
 * of the project.
 */
async function createBoard(program: Program, expectedUserId: string): Promise<void> {
  const photo = sharp({ create: { width: 900, height: 600, channels: 3, background: '#b0a090' } });
  const base64Data = (await photo.png().toBuffer()).toString('base64');
  const { assetId } = await program.invoke('asset:save', { expectedUserId, base64Data, mimeType: 'image/png' });
  await program.invoke('project:create-catalog', { expectedUserId, projectId: 'proj_house', name: 'House' });
  const data = { isGhost: false, assetId, mimeType: 'image/png', width: 900, height: 600 };
  const node = { id: 'photo', type: 'mediaNode', position: { x: 0, y: 0 }, style: { width: 300, height: 200 }, data };
  const board = { id: 'board_video', name: 'Living room', nodes: [node] };
  await program.invoke('board:create', { expectedUserId, projectId: 'proj_house', board });
}
