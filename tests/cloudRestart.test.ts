/** The program goes on by itself when the local cloud dies, and loses nothing that it has shown as saved. */
import { expect, test } from 'vitest';
import { connectCloud } from '../cloud/control.ts';
import { readAddress } from '../cloud/folder.ts';
import { ensureLocalCloud } from '../cloud/life.ts';
import { makeTestFolder } from '../src/desktop/testFolders.ts';
import { signUp } from './support/program.ts';
import { button, openProgram, writeOnBoard } from './support/screens.ts';

const PATIENCE = { timeout: 240_000 };

test('work goes on after the cloud was killed', async () => {
  const folder = makeTestFolder('tarvexbrd-cloud');
  // As "npm start" does, whose process is the program itself.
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
