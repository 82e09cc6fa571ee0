/** Materials and 3D models from an image: whatever fails, each result is on its board exactly once, with its file. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { type LocalCloud, signUp } from './support/program.ts';
import { button, openCloud, openProgram } from './support/screens.ts';

const PATIENCE = { timeout: 240_000 };
let cloud: LocalCloud;

interface StoredNode {
  data: { isGhost?: boolean; assetId?: string; thumbnailAssetId?: string; generation?: { tool: string } };
}

/**
 * Joins the nodes of all boards into one list of their data. A node counts only if isGhost is
 * exactly false: one without that field is dropped just like one where it is true, because an
 * empty array adds nothing to flatMap.
 */
async function finishedNodes(): Promise<StoredNode['data'][]> {
  const boards = await cloud.sql<{ nodes_json: StoredNode[] }>('select nodes_json from board_canvases');
  return boards.flatMap(({ nodes_json }) => nodes_json.flatMap(({ data }) => (data.isGhost === false ? data : [])));
}

/**
 * Repeated tools stay in the list, so a result that was added twice appears as two equal entries
 * and fails the exact comparisons below.
 */
const finishedTools = async () => (await finishedNodes()).map(({ generation }) => generation?.tool);

test('adds a texture after a lost response and a model after a kill exactly once, and opens and saves the model', async () => {
  cloud = await openCloud();
  const [first, page] = await openProgram({ cloud });
  await signUp(first, { email: 'mina@example.com', password: 'correct horse 1' });
  await button(page, '새 프로젝트').first().click();
  await page.locator('[data-board-canvas]').waitFor();
  const words = page.getByLabel('장면 설명');
  // isVisible answers at once instead of waiting. The button is clicked only while the field is
  // hidden.
  if (!(await words.isVisible())) await button(page, 'AI 생성').click();
  await words.fill('초록 소파가 있는 거실');
  await words.press('Enter');
  await vi.waitFor(async () => expect(await finishedTools()).toEqual(['create']), PATIENCE);
  await words.press('Escape');
  const picture = page.locator('.react-flow__node img:not([alt=""])').first();

  await picture.click({ force: true });
  await button(page, 'AI').click();
  await page.getByRole('menuitem', { name: '텍스처 만들기' }).click();
  // Must be set before the click that sends the request. It applies once, so a repeated request
  // gets through. If that request led to a second texture, the list below would be too long.
  await first.cloud.fault({ path: '/api/ai/texture/jobs', method: 'POST', effect: 'drop-answer', times: 1 });
  await button(page, '이 부분으로 만들기').click();
  await vi.waitFor(async () => expect(await finishedTools()).toEqual(['create', 'texture']), PATIENCE);
  await button(page, '보드에서 보기').click();

  await picture.click({ force: true });
  await button(page, 'AI').click();
  await page.getByRole('menuitem', { name: '3D 모델 만들기' }).click();
  await button(page, '만들기').click();
  // The three rows are the jobs of the picture, the texture and the model. A kill before the third
  // row exists could leave no model job to finish after the restart.
  await vi.waitFor(async () => expect(await cloud.sql('select id from jobs')).toHaveLength(3), PATIENCE);
  await first.kill();

  // Simulates a busy computer, where the first requests after the start are slow or fail.
  await first.cloud.fault({ path: '/auth/v1/', effect: 'delay', ms: 8_000, times: 1 });
  await first.cloud.fault({ path: '/rest/v1/jobs', effect: 'status', status: 503, times: 10 });
  // Both faults are set before this start, so that they meet its first requests. The profile of
  // the killed program is used again, so no new sign-up is needed.
  const [second, again] = await openProgram({ cloud, profile: first.profile });
  const openJobs = () => cloud.sql('select type, status, error from jobs where not ack');
  // Cuts the query off the address: '#/board?id=7' becomes '#/board'.
  const shownPage = () => again.evaluate(() => location.hash.replace(/\?.*/, ''));
  // Compares everything in one step, so that a failure shows where the result got stuck.
  await vi.waitFor(async () => {
    const state = { tools: await finishedTools(), openJobs: await openJobs(), page: await shownPage() };
    expect(state).toEqual({ tools: ['create', 'texture', 'model'], openJobs: [], page: '#/board' });
  }, PATIENCE);
  const model = (await finishedNodes()).find(({ generation }) => generation?.tool === 'model');
  expect(model?.thumbnailAssetId).toMatch(/^[0-9a-f]{64}$/);

  // From here on, the model file is cached on this computer.
  await second.cloud.fault({ path: '/api/assets/', effect: 'refuse' });
  await again.getByRole('img', { name: '3D 모델 만들기', exact: true }).dblclick({ force: true });
  const target = join(second.userData, 'sofa.glb');
  // The answer is registered before the click that opens the save dialog.
  second.dialogs.answer('save', target);
  const viewer = again.getByRole('region', { name: '3D 모델 만들기', exact: true });
  await viewer.getByRole('button', { name: '모델 다운로드' }).click();
  await again.getByRole('menuitem', { name: 'GLB로 저장' }).click();
  // readFileSync throws until the file exists, and vi.waitFor then tries again. A binary glTF file
  // begins with the characters 'glTF'.
  await vi.waitFor(() => expect(readFileSync(target).toString('latin1', 0, 4)).toBe('glTF'), PATIENCE);
  expect(readFileSync(target)).toEqual(
    readFileSync(join(second.userData, 'models', 'by-asset', `${model?.assetId}.glb`)),
  );
});
