/** AI tools for an image on a board. */
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { signUp } from './support/program.ts';
import { button, openCloud, openProgram } from './support/screens.ts';

const PATIENCE = { timeout: 240_000 };

interface StoredNode {
  type: string;
  position: { x: number; y: number };
  data: { isGhost?: boolean; width: number; height: number };
}

test('applies two styles to a rotated image over a slow connection, with the orientation that the board shows', async () => {
  const cloud = await openCloud();
  const [program, page] = await openProgram({ cloud });
  const { userId: expectedUserId } = await signUp(program, { email: 'mina@example.com', password: 'correct horse 1' });
  const photo = sharp({ create: { width: 900, height: 600, channels: 3, background: '#b0a090' } });
  const base64Data = (await photo.png().toBuffer()).toString('base64');
  const { assetId } = await program.invoke('asset:save', { expectedUserId, base64Data, mimeType: 'image/png' });
  await program.invoke('project:create-catalog', { expectedUserId, projectId: 'proj_house', name: 'House' });
  // The width and height here are those of the unrotated pixels, 900 by 600. With the rotation of
  // 90 degrees the board shows the image upright, which is why the node style is 200 by 300.
  const data = { isGhost: false, assetId, mimeType: 'image/png', width: 900, height: 600, rotation: 90 };
  const node = { id: 'photo', type: 'mediaNode', position: { x: 0, y: 0 }, style: { width: 200, height: 300 }, data };
  await program.invoke('board:create', {
    expectedUserId,
    projectId: 'proj_house',
    board: { id: 'board_ai', name: 'Living room', nodes: [node] },
  });
  // The board was created by direct calls and not through the page, so the page is loaded again
  // before its link is used.
  await page.reload();
  await page.getByRole('link', { name: 'Living room', exact: true }).first().click();
  await page.getByRole('heading', { name: '보드', exact: true }).waitFor();
  await page.getByRole('link', { name: 'Living room' }).first().click();
  await page.locator('.react-flow__node').first().click({ force: true });
  await button(page, 'AI').click();
  await page.getByRole('menuitem', { name: '스타일 변경' }).click();

  // The delay begins only after the setup, so it holds up the matching PUT requests that follow
  // from the two edits.
  await program.cloud.fault({ path: '/users/', method: 'PUT', effect: 'delay', ms: 3_000 });
  // The loop does not wait for a result, so the second style is requested while the first may
  // still be in progress.
  for (const style of ['아침 햇살', '연필 스케치']) {
    await button(page, style).click();
    await button(page, '적용').click();
  }
  // The source node lies at x = 0, so the filter drops it and keeps the nodes placed to its right.
  // Reading the database shows what was stored, not just what the page displays.
  const results = async () => {
    const boards = await cloud.sql<{ nodes_json: StoredNode[] }>('select nodes_json from board_canvases');
    return boards.flatMap(({ nodes_json }) => nodes_json).filter(({ position }) => position.x > 0);
  };
  // The exact array demands two results that are both finished. A single node, or one that is
  // still a ghost, fails the comparison and causes another try.
  await vi.waitFor(async () => {
    const stored = await results();
    expect(stored.map(({ data: { isGhost } }) => isGhost)).toEqual([false, false]);
  }, PATIENCE);
  // Turned by 90 degrees, 900 by 600 becomes 600 by 900, so a result in the shown orientation is
  // higher than wide. An edit of the unrotated pixels would fail here.
  for (const { data: result } of await results()) expect(result.height).toBeGreaterThan(result.width);
});
