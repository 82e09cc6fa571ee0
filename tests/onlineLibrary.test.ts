/**
 * A material from the catalog is added to a board that a colleague also has open. Favorites are synchronized to another
 * computer, and offline the library shows cached items.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { type Program, signIn, signUp } from './support/program.ts';
import { button, dragToBoard, openCloud, openProgram, shareBoard } from './support/screens.ts';

const PASSWORD = 'correct horse 1';
const PATIENCE = { timeout: 240_000 };

const nodes = (page: Page) => page.locator('.react-flow__node');
const cards = (library: Page) => library.locator('[data-entry]');
const card = (library: Page, product: string) => library.getByRole('listitem').filter({ hasText: product });

async function openLibrary(program: Program): Promise<Page> {
  await program.invoke('open-library-window');
  const library = await program.page('library');
  await library.setViewportSize({ width: 1400, height: 900 });
  await button(library, '모든 자재').click();
  await cards(library).first().waitFor(PATIENCE);
  return library;
}

async function choose(library: Page, facet: string, value: string): Promise<void> {
  await library.getByRole('combobox', { name: facet }).click();
  await library.getByRole('option', { name: value }).click();
}

test('finds and stars a material, and adds it to a shared board exactly once', async () => {
  const cloud = await openCloud();
  const [first, board] = await openProgram({ cloud });
  await signUp(first, { email: 'mina@example.com', password: PASSWORD });
  await button(board, '새 프로젝트').first().click();
  await board.locator('[data-board-canvas]').waitFor();
  const [colleague, shared] = await openProgram({ cloud });
  await signUp(colleague, { email: 'jun@example.com', password: PASSWORD });
  await shareBoard(board, shared, { account: 'jun' });

  const library = await openLibrary(first);
  // Cards in English show the kind of a material, which the catalog only has as the Korean name of a folder.
  await library.getByRole('searchbox', { name: '자재 검색' }).fill('wood floor');
  await card(library, '월넛 헤링본').waitFor(PATIENCE);
  await library.getByRole('searchbox', { name: '자재 검색' }).fill('월넛');
  await choose(library, '패턴', '헤링본');
  await expect.poll(() => cards(library).count(), PATIENCE).toBe(1);
  const walnut = card(library, '월넛 헤링본');
  await walnut.hover();
  await walnut.getByRole('button', { name: '즐겨찾기에 추가' }).click();
  await Promise.all([
    library.waitForFunction(() => document.body.textContent.includes('1개를 보드에 놓았어요.'), null, PATIENCE),
    cards(library).first().dblclick(),
  ]);
  await expect.poll(() => nodes(board).count(), PATIENCE).toBe(1);
  await expect.poll(() => nodes(shared).count(), PATIENCE).toBe(1);
  // Wait for the image itself, not only for its node.
  await shared.waitForFunction(
    () => document.querySelector('.react-flow__node canvas, .react-flow__node img'),
    null,
    PATIENCE,
  );
  const [counted] = await cloud.sql<{ copies: number }>(
    "select copy_count as copies from api.online_library_items where name = '월넛 헤링본'",
  );
  expect(counted?.copies).toBe(1);

  // Other members of the board can add materials too.
  const others = await openLibrary(colleague);
  await dragToBoard(cards(others).first(), shared, { clientX: 700, clientY: 750 });
  await expect.poll(() => nodes(board).count(), PATIENCE).toBe(2);

  const [second] = await openProgram({ cloud });
  await signIn(second, { email: 'mina@example.com', password: PASSWORD });
  const elsewhere = await openLibrary(second);
  await button(elsewhere, '자재 즐겨찾기').click();
  await card(elsewhere, '월넛 헤링본').waitFor(PATIENCE);

  await cloud.fault({ path: '/', effect: 'refuse', times: 10_000 });
  await button(library, /^목재/).click();
  await library.getByRole('searchbox', { name: '자재 검색' }).fill('');
  await library.getByText('이 컴퓨터에 저장된 항목만 보여요', { exact: false }).waitFor(PATIENCE);
  expect(await cards(library).count()).toBeGreaterThan(0);
  await cloud.clearFaults();
  await button(library, '다시 시도').click();
  await expect.poll(() => library.getByText('이 컴퓨터에 저장된 항목만', { exact: false }).count(), PATIENCE).toBe(0);
});
