/** Generating images from text: whatever fails, each result is on its board once and in the history once. */
import type { Page } from 'playwright-core';
import { expect, test, vi } from 'vitest';
import { type LocalCloud, signUp } from './support/program.ts';
import { button, openCloud, openProgram } from './support/screens.ts';

const PATIENCE = { timeout: 240_000 };
/**
 * Shared with serverState, which reads from it; the test has to set it first.
 */
let cloud: LocalCloud;

async function generate(page: Page, prompt: string): Promise<void> {
  const field = page.getByLabel('장면 설명');
  // The panel may still be open from the previous image, so the button is clicked only if the
  // field isn't visible.
  if (!(await field.isVisible())) await button(page, 'AI 생성').click();
  await field.fill(prompt);
  await field.press('Enter');
}

/**
 * Lists only the fields that the test reads. All are optional, because nodes without an image lack
 * some of them.
 */
interface StoredNode {
  data: { isGhost?: boolean; assetId?: string; generation?: { settings: { prompt: string } } };
}

/** Returns the prompts of the finished images on all boards and in the history, and the number of open jobs. */
async function serverState() {
  const boards = await cloud.sql<{ nodes_json: StoredNode[] }>('select nodes_json from board_canvases');
  const nodes = boards.flatMap(({ nodes_json }) => nodes_json);
  // A node is finished only if it is explicitly no placeholder and has an image. Every other node
  // counts as waiting, so a placeholder left behind shows up in the result.
  const finished = nodes.filter(({ data }) => data.isGhost === false && data.assetId);
  const [left] = await cloud.sql<{ count: number }>('select count(*)::int as count from jobs where not ack');
  const [history] = await cloud.sql<{ count: number }>('select count(*)::int as count from history');
  return {
    pictures: finished.map(({ data }) => data.generation?.settings.prompt),
    waiting: nodes.length - finished.length,
    openJobs: left?.count,
    history: history?.count,
  };
}

test('adds an image exactly once after a kill, a lost response or a closed board', async () => {
  cloud = await openCloud();
  const [first, page] = await openProgram({ cloud });
  await signUp(first, { email: 'mina@example.com', password: 'correct horse 1' });
  await button(page, '새 프로젝트').first().click();
  await page.locator('[data-board-canvas]').waitFor();
  await generate(page, '참나무 바닥의 거실');
  // The kill has to come after the job has reached the server. Otherwise there would be no result
  // for the second run to collect.
  await vi.waitFor(async () => expect(await cloud.sql('select id from jobs')).toHaveLength(1), PATIENCE);
  await first.kill();

  const [second, again] = await openProgram({ cloud, profile: first.profile });
  // One picture and one history entry: a result that is added again after the restart would make
  // either of them two.
  const once = { pictures: ['참나무 바닥의 거실'], waiting: 0, openJobs: 0, history: 1 };
  await vi.waitFor(async () => expect(await serverState()).toEqual(once), PATIENCE);

  // The server handles one request, but its answer gets lost, so the program can't know whether
  // the job exists. The count of three jobs after the next image shows that no second job was
  // created for this one.
  await second.cloud.fault({ path: '/api/ai/', method: 'POST', effect: 'drop-answer', times: 1 });
  await generate(again, '아침 햇살이 드는 침실');
  await vi.waitFor(async () => expect((await serverState()).pictures).toHaveLength(2), PATIENCE);

  await generate(again, '대리석 욕실');
  await vi.waitFor(async () => expect(await cloud.sql('select id from jobs')).toHaveLength(3), PATIENCE);
  await again.getByRole('button', { name: '새 프로젝트 닫기' }).click();
  await again.getByRole('heading', { name: '모든 프로젝트' }).waitFor();
  // All three jobs are completed while the board is closed, so the third result has to be added
  // when the board is opened again.
  await vi.waitFor(
    async () => expect(await cloud.sql("select id from jobs where status = 'completed'")).toHaveLength(3),
    PATIENCE,
  );
  await again.getByRole('link', { name: '새 프로젝트', exact: true }).click();
  await again.getByRole('link', { name: '보드 1' }).click();
  await vi.waitFor(
    async () =>
      expect(await serverState()).toEqual({
        pictures: ['참나무 바닥의 거실', '아침 햇살이 드는 침실', '대리석 욕실'],
        waiting: 0,
        openJobs: 0,
        history: 3,
      }),
    PATIENCE,
  );

  // If the placeholder is deleted, the result is still added to the history, and the job is closed.
  await generate(again, '지워질 서재');
  // A run that wasn't sent yet is discarded with its placeholder.
  await vi.waitFor(async () => expect(await cloud.sql('select id from jobs')).toHaveLength(4), PATIENCE);
  // The placeholder shows its prompt, which tells it apart from the three finished images.
  const card = again.locator('.react-flow__node').filter({ hasText: '지워질 서재' });
  // Clicks near the left edge to select the card. The force option skips the checks that an
  // element is stable and not covered.
  await card.click({ position: { x: 20, y: 150 }, force: true });
  await again.keyboard.press('Delete');
  await vi.waitFor(async () => expect(await serverState()).toMatchObject({ history: 4, openJobs: 0 }), PATIENCE);
  // The deleted placeholder must not come back as a picture, although its result is in the
  // history.
  expect((await serverState()).pictures).toHaveLength(3);
});
