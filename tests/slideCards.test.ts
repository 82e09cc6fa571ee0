/** A presentation that is dropped onto a board becomes slides, whose card opens them before and after a restart. */
import { writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { deckBytes, paragraphXml, shapeXml } from '../src/renderer/documents/presentation/testDecks.ts';
import { type Program, signUp } from './support/program.ts';
import { button, dropFiles, makeSharedFolder, openCloud, openProgram } from './support/screens.ts';

/**
 * Four minutes, in milliseconds. The waits that pass it cover conversion, loading and saving.
 */
const PATIENCE = { timeout: 240_000 };

/**
 * Describes a slide with a single text box, so that a page made from it has exactly one text to
 * compare.
 */
function slideWith(text: string) {
  // The lengths are in EMU, the unit of presentation files with 914,400 to the inch, so 4,572,000
  // is five inches.
  const place = [914_400, 914_400, 4_572_000, 914_400] as const;
  return { elements: shapeXml({ txBox: true, place, text: paragraphXml(text) }) };
}

/**
 * Reads the stored document instead of the canvas. An object without a text gives undefined and
 * still counts, so a comparison with one text also proves that the page has no other object.
 */
async function readTexts(program: Program, page: Page): Promise<unknown[]> {
  // The query is part of the hash, which is why it is cut off at the question mark before it is
  // parsed.
  const id = await page.evaluate(() => new URLSearchParams(location.hash.split('?')[1]).get('document') ?? '');
  const answer = await program.invoke('drawing-document:load', { documentSpace: { kind: 'personal' }, id });
  if (!answer.ok) throw new Error(answer.error);
  return (answer.document.overlayJson.objects as { text?: string }[]).map(({ text }) => text);
}

/** Clicks need `force`, because the canvas handles pointer events above its nodes. */
async function openCard(card: Locator): Promise<void> {
  // The double click has to wait for the picture of the card, because a forced click does not wait
  // until the card is ready.
  await card.locator('img').waitFor(PATIENCE);
  await card.dblclick({ force: true });
  await card.page().locator('[data-slide-stage] canvas').first().waitFor(PATIENCE);
}

test('converts a dropped presentation to slides that stay on the board', async () => {
  const cloud = await openCloud();
  const deck = join(await makeSharedFolder(), '제안서.pptx');
  await writeFile(deck, deckBytes({ slides: [slideWith('거실 제안'), slideWith('주방 제안')] }));
  const more = join(dirname(deck), '추가.pptx');
  await writeFile(more, deckBytes({ slides: [slideWith('침실 제안')] }));
  const [program, page] = await openProgram({ cloud });
  await signUp(program, { email: 'decks@example.com', password: 'correct horse 1' });
  await button(page, '건너뛰기').click();
  await button(page, '새 프로젝트').first().click();
  await page.locator('[data-board-canvas]').waitFor(PATIENCE);

  await dropFiles(page, [deck], { x: 700, y: 450 });
  await page.getByRole('button', { name: '슬라이드로 만들기' }).click(PATIENCE);
  await openCard(page.locator('.react-flow__node').filter({ hasText: '제안서' }));
  const countPages = () => page.locator('[data-page-id]').count();
  await expect.poll(countPages).toBe(2);
  expect(await readTexts(program, page)).toEqual(['거실 제안']);

  // The slides are open now, so this drop adds its page to them: 2 + 1 = 3.
  await dropFiles(page, [more], { x: 700, y: 450 });
  await page.getByText('슬라이드에 페이지를 더했습니다 · 추가').waitFor(PATIENCE);
  await expect.poll(countPages).toBe(3);
  // Selects the first page again before leaving, since the check after the restart expects the
  // text of that page.
  await page.locator('[data-page-id]').first().getByRole('button').first().click();
  await page.goBack();
  await page.getByText('저장됨').waitFor(PATIENCE);
  // Has to be read after going back, while the address is that of the board and not of the slides.
  const board = await page.evaluate(() => location.hash);
  await program.quit();

  // The same profile and cloud keep the account signed in, so nothing has to be set up again.
  const [again, reopened] = await openProgram({ cloud, profile: program.profile });
  await reopened.evaluate((hash) => {
    location.hash = hash;
  }, board);
  await openCard(reopened.locator('.react-flow__node').filter({ hasText: '제안서' }));
  expect(await readTexts(again, reopened)).toEqual(['거실 제안']);
});
