/** Crashes and lost requests. The program continues and loses nothing that it has shown as saved. */
import { expect, test, vi } from 'vitest';
import { connectCloud } from '../cloud/control.ts';
import { ensureLocalCloud } from '../cloud/ensureLocalCloud.ts';
import { readAddress } from '../cloud/folder.ts';
import { makeTestFolder } from '../src/desktop/testFolders.ts';
import { openLiveBoard } from './support/liveBoard.ts';
import { signUp } from './support/program.ts';
import { button, openProgram, writeOnBoard } from './support/screens.ts';
import { shareNewBoard } from './support/sharedBoard.ts';
import { connectToCloud, signInAs } from './support/signedInAccount.ts';
import { runSoak } from './support/soak/run.ts';

const PATIENCE = { timeout: 240_000 };

test('continues to work after the cloud was killed', async () => {
  const folder = makeTestFolder('tarvexbrd-cloud');
  // Starts the cloud as "npm start" does, where it belongs to the program's process.
  await ensureLocalCloud({ folder, env: { ...process.env, TARVEXBRD_CLOUD_UNUSED_AFTER_MS: '1000' } });
  const [program, page] = await openProgram({ cloud: await connectCloud(folder) });
  await signUp(program, { email: 'mina@example.com', password: 'correct horse 1' });
  await button(page, '건너뛰기').click();
  await button(page, '새 프로젝트').first().click();
  await page.locator('[data-board-canvas]').waitFor();
  const bodyOnServer = async () => {
    const cloud = await connectCloud(folder);
    const [row] = await cloud.sql<{ nodes: string }>('select nodes_json::text as nodes from board_canvases');
    return row?.nodes;
  };
  await writeOnBoard(page, 'Oak floor', 500, 300);
  await expect.poll(bodyOnServer, PATIENCE).toContain('Oak floor');

  process.kill((await readAddress(folder))?.pid ?? 0, 'SIGKILL');
  await writeOnBoard(page, 'Brass handles', 500, 500);
  await expect.poll(() => bodyOnServer().catch(() => ''), PATIENCE).toContain('Brass handles');
  expect(await bodyOnServer()).toContain('Oak floor');
  await page.getByText('저장됨').first().waitFor(PATIENCE);
  expect(await page.getByRole('dialog').count()).toBe(0);
});

test('writes logged edits of shared boards to their rows after the cloud was killed', async () => {
  const folder = makeTestFolder('tarvexbrd-cloud');
  await ensureLocalCloud({ folder, env: { ...process.env, TARVEXBRD_CLOUD_UNUSED_AFTER_MS: '1000' } });
  connectToCloud(await connectCloud(folder), makeTestFolder('tarvexbrd-data'));
  const session = await signInAs(await connectCloud(folder), 'mina@example.com');
  // The row of such a large board is written at most every ten seconds.
  const node = (id: string, words = '') => ({ id, type: 'noteNode', position: { x: 0, y: 0 }, data: { words } });
  await shareNewBoard(await connectCloud(folder), session, 'board_house', [node('long', 'oak '.repeat(125_000))]);
  const rowHas = async (id: string) => {
    const [row] = await (await connectCloud(folder)).sql<{ has: boolean }>(
      'select position($1 in nodes_json::text) > 0 as has from board_canvases',
      [id],
    );
    return row?.has;
  };
  const here = await openLiveBoard(session, 'board_house');
  here.edit({ type: 'nodes.add', nodes: [node('first')] });
  await expect.poll(() => rowHas('first'), PATIENCE).toBe(true);
  // On a busy computer, ten seconds can pass before the response. Then another edit is needed.
  let last = 1;
  const isLastInRow = async () => {
    last += 1;
    here.edit({ type: 'nodes.add', nodes: [node(`edit-${last}`)] });
    await vi.waitFor(() => expect(here.last('sync')).toMatchObject({ durableSequence: last }));
    return rowHas(`edit-${last}`);
  };
  await expect.poll(isLastInRow, PATIENCE).toBe(false);

  process.kill((await readAddress(folder))?.pid ?? 0, 'SIGKILL');
  await here.leave();
  await expect.poll(() => rowHas(`edit-${last}`).catch(() => false), PATIENCE).toBe(true);
});

test('loses and duplicates nothing while two people work and everything around them fails', async () => {
  // `scripts/soak.ts` does the same for hours, with all kinds of work.
  const kinds = ['shared board', 'undo on the team board', 'cut text', 'text copied to the team board'];
  const { saved, problems } = await runSoak({ seed: '3', stepsInRound: 2, rounds: 1, kinds });
  expect(problems).toEqual([]);
  expect(saved).toBeGreaterThan(0);
});
