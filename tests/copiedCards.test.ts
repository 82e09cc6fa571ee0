/** Cards that are cut and pasted in another project get copies of their documents, and undo brings the originals back. */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { signIn, signUp } from './support/program.ts';
import { button, openCloud, openProgram } from './support/screens.ts';

const SOON = { timeout: 120_000, interval: 500 };

async function openBoard(page: Page, id: string): Promise<void> {
  await page.evaluate((address) => location.assign(address), `#/board?id=${id}`);
  await page.getByRole('banner').getByText(id).first().waitFor();
  await page.getByText('저장됨').waitFor();
}

test('copies the documents of cut cards to the other project, and keeps the originals', async () => {
  const cloud = await openCloud();
  const [program, page] = await openProgram({ cloud });
  const account = { email: 'cards@example.com', password: 'correct horse 1' };
  const { userId } = await signUp(program, account);
  await program.invoke('project:create-catalog', { expectedUserId: userId, projectId: 'proj_cards', name: 'Cards' });
  const create = async (id: string, nodes: object[] = []) => {
    const board = { id, name: id, nodes } as never;
    const created = await program.invoke('board:create', { expectedUserId: userId, projectId: 'proj_cards', board });
    expect(created).toMatchObject({ success: true });
  };
  await create('board_first');
  const made = await program.invoke('pages:create', { boardId: 'board_first', title: 'Notes' });
  const pageId = 'page' in made ? (made.page?.id ?? '') : '';
  await program.invoke('pages:release-edit', { pageId });
  // In projects that older versions have duplicated, the nodes still name the first project.
  const data = { pageId, boardId: 'board_first', title: 'Notes', label: 'Notes' };
  const card = { id: 'note', type: 'noteNode', position: { x: 0, y: 0 }, style: { width: 240, height: 320 }, data };
  await create('board_old', [{ ...card, data: { ...data, boardId: 'board_older' } }]);
  await create('board_second');
  await cloud.sql(`update pages set board_id = 'board_old' where id = $1`, [pageId]);
  await page.reload();

  const cards = page.locator('.react-flow__node').filter({ hasText: 'Notes' });
  const pages = () => cloud.sql('select board_id, deleted_at is not null as deleted from pages order by board_id', []);
  await openBoard(page, 'board_old');
  await cards.waitFor();
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Control+x');
  await expect.poll(() => cards.count(), SOON).toBe(0);
  await page.keyboard.press('Control+v');
  await expect.poll(() => cards.count(), SOON).toBe(1);
  await page.keyboard.press('Control+x');
  await expect.poll(() => cards.count(), SOON).toBe(0);

  await cloud.fault({ path: '/rest/v1/rpc/rpc_board_documents_copy', effect: 'refuse' });
  await openBoard(page, 'board_second');
  await page.keyboard.press('Control+v');
  await page.getByText('잘라낸 항목은 원래 보드로 되돌려 놓았어요.').waitFor();
  await cloud.clearFaults();
  await openBoard(page, 'board_old');
  await cards.waitFor();
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Control+x');
  await expect.poll(() => cards.count(), SOON).toBe(0);

  await openBoard(page, 'board_second');
  await page.keyboard.press('Control+v');
  await cards.waitFor();
  const both = ['board_old', 'board_second'].map((id) => ({ board_id: id, deleted: false }));
  await expect.poll(pages, SOON).toEqual(both);
  await openBoard(page, 'board_old');
  await page.keyboard.press('Control+z');
  await cards.waitFor();
  await expect.poll(pages, SOON).toEqual(both);
  expect(await page.getByText('삭제한 페이지예요').count()).toBe(0);

  // The sign-out clears the clipboard, so the card has to return to its board.
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Control+x');
  await expect.poll(() => cards.count(), SOON).toBe(0);
  await button(page, /^계정: /).click();
  // The sign-in form appears before the window reloads, which would clear the email address.
  const reloaded = page.waitForEvent('load');
  await page.getByRole('menuitem', { name: '로그아웃' }).click();
  await reloaded;
  await signIn(program, account);
  await openBoard(page, 'board_old');
  await cards.waitFor();
});
