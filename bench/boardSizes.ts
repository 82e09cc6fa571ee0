/** Compares an edit on a large board with the same edit on a small one: the work in the page and in the cloud. */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import type { Page } from 'playwright-core';
import { connectCloud } from '../cloud/control.ts';
import { makeTestFolder } from '../src/desktop/testFolders.ts';
import { type Program, signUp, startProgram } from '../tests/support/program.ts';
import { shareNewBoard } from '../tests/support/sharedBoard.ts';
import { connectToCloud, signInAs, TEST_PASSWORD } from '../tests/support/signedInAccount.ts';
import { textNodes } from './board/textNodes.ts';
import { measurePageWork } from './pageWork.ts';
import { type Measured, median } from './table.ts';

const SIZES = { small: 100, large: 4_000 } as const;
type Size = keyof typeof SIZES;
const ROUNDS = 3;
const NUDGES = 4;
/** Longer than the delay after which the program saves an edit. */
const SAVED_MS = 4_000;
const LONGEST_WAIT_MS = 180_000;

export async function measureBoardSizes(): Promise<Measured[]> {
  const cloudProcess = fork(new URL('./cloudProcess.ts', import.meta.url));
  const ask = async <Answer>() => ((await once(cloudProcess, 'message')) as [Answer])[0];
  const cloud = await connectCloud(await ask<string>());
  const measureCloud = () => {
    cloudProcess.send('');
    return ask<number>();
  };
  const program = await startProgram({ cloud });
  const account = { email: 'bench@example.com', password: TEST_PASSWORD };
  const { userId } = await signUp(program, account);
  const page = await program.page('main');
  await page.setViewportSize({ width: 1400, height: 900 });
  // On a busy computer, a large board may take longer than the 30 seconds that Playwright waits by itself.
  page.setDefaultTimeout(LONGEST_WAIT_MS);
  await program.invoke('project:create-catalog', {
    expectedUserId: userId,
    projectId: 'proj_default',
    name: '__default__',
  });
  connectToCloud(cloud, makeTestFolder('tarvexbrd-bench'));
  const session = await signInAs(cloud, account.email);
  for (const size of Object.keys(SIZES) as Size[]) {
    await createBoard(program, userId, size);
    await shareNewBoard(cloud, session, `board_shared_${size}`, textNodes(SIZES[size]));
  }
  await page.reload();

  const opening = { small: [] as number[], large: [] as number[] };
  const nudge = { small: [] as number[], large: [] as number[] };
  const sharedNudge = { small: [] as number[], large: [] as number[] };
  const cloudWork = { small: [] as number[], large: [] as number[] };
  for (let round = 0; round < ROUNDS; round += 1) {
    for (const size of Object.keys(SIZES) as Size[]) {
      opening[size].push(await openBoard(page, `board_${size}`));
      const costs = await nudgeNode(page, measureCloud);
      nudge[size].push(costs.page);
      cloudWork[size].push(costs.cloud);
      await page.reload();
      await openBoard(page, `board_shared_${size}`);
      sharedNudge[size].push((await nudgeNode(page, measureCloud)).page);
      await page.reload();
    }
  }
  await program.quit();
  await cloud.stop();
  cloudProcess.kill();
  const row = (what: string, unit: string, times: Record<Size, number[]>, goal: number): Measured => ({
    what,
    unit,
    ours: median(times.large),
    bare: median(times.small),
    goal,
  });
  return [
    row('opening a board', 'ms', opening, 2.5),
    row('moving one node, in the page', 'ms', nudge, 1.5),
    row('the same on a shared board', 'ms', sharedNudge, 1.5),
    row('moving one node, in the cloud', 'ms', cloudWork, 2),
  ];
}

async function createBoard(program: Program, userId: string, size: Size): Promise<void> {
  const answer = await program.invoke('board:create', {
    expectedUserId: userId,
    projectId: 'proj_default',
    board: { id: `board_${size}`, name: size, nodes: textNodes(SIZES[size]) },
  });
  if (!answer.success) throw new Error(`No board: ${JSON.stringify(answer)}`);
}

async function openBoard(page: Page, board: string): Promise<number> {
  await page.waitForTimeout(1_000);
  return measurePageWork(page, async () => {
    await page.evaluate((id) => {
      location.hash = `#/board?id=${id}`;
    }, board);
    // Don't wait for a node: when a large board is shown whole, its nodes are painted on a canvas.
    await page.locator('.react-flow__viewport').waitFor({ state: 'attached' });
    await page.waitForTimeout(SAVED_MS);
  });
}

async function nudgeNode(page: Page, measureCloud: () => Promise<number>) {
  // Zoom in first: when the whole large board is visible, its nodes are too small to select.
  await page.keyboard.press('Control+0');
  await page.waitForTimeout(1_000);
  await page.mouse.click(...(await findNodeInWindow(page)));
  await sendFiles(page);
  await page.waitForTimeout(SAVED_MS);
  const before = await measureCloud();
  const work = await measurePageWork(page, async () => {
    for (let count = 0; count < NUDGES; count += 1) {
      await page.keyboard.press('ArrowRight');
      await page.waitForTimeout(SAVED_MS);
    }
  });
  return { page: work / NUDGES, cloud: ((await measureCloud()) - before) / NUDGES };
}

/**
 * While Playwright is connected, the browser copies the text of each request once more in the page, which would be measured,
 * too. It doesn't copy files.
 */
async function sendFiles(page: Page): Promise<void> {
  await page.evaluate(() => {
    const send = fetch;
    globalThis.fetch = (address, request) =>
      send(address, typeof request?.body === 'string' ? { ...request, body: new Blob([request.body]) } : request);
  });
}

/** Returns a point on a node that can be clicked. The board also mounts nodes outside the window. */
async function findNodeInWindow(page: Page): Promise<[x: number, y: number]> {
  const points = await page
    .locator('.react-flow__node')
    .evaluateAll((nodes) => nodes.map((node) => node.getBoundingClientRect()).map(({ x, y }) => [x + 5, y + 5]));
  // Panels lie over the edges of the board.
  const point = points.find(([x = 0, y = 0]) => x > 300 && x < 1_100 && y > 200 && y < 700);
  if (!point) throw new Error('No node is in the window');
  return point as [number, number];
}
