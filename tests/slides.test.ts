/**
 * Slides, with mouse and keyboard: a plan is imported, marked up, measured, resized and printed, and survives a kill.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PublicDrawingDocument } from '../src/shared/drawing/drawingDocument.ts';
import { type LooseRecord, listOf, recordOf } from '../src/shared/records/looseValues.ts';
import { type Program, signUp } from './support/program.ts';
import { button, makeSharedFolder, openCloud, openProgram } from './support/screens.ts';

const PATIENCE = { timeout: 240_000 };
/**
 * The outer wall runs from 20 to 270 of 297 units, and a partition at 140 divides it into two
 * rooms. The tests below derive their click positions from these numbers. The last section has no
 * page break after it, which would otherwise risk an empty third page.
 */
const PLAN = `<style>@page{size:A4 landscape;margin:0}section{height:200mm;break-after:page}section:last-child{break-after:auto}</style>
  <section><svg viewBox="0 0 297 200"><path d="M20 20H270V170H20ZM140 20V170" fill="none" stroke="black" stroke-width="3"/></svg></section>
  <section>2</section>`;

/** Converts fractions of the page to window coordinates. */
async function onPage(page: Page, x: number, y: number): Promise<[number, number]> {
  const stage = await page.locator('[data-slide-stage]').boundingBox();
  if (!stage) throw new Error('There is no canvas.');
  // Repeats how the page is fitted: 40 pixels stay free on each side, and the tighter direction
  // decides. A stage of 922 by 900 gives min(0.5, 0.69) = 0.5, so the page is 842 by 595 and
  // starts 40 pixels from the left. This holds for a page of 1684 by 1190, so it must not be used
  // after the change to A3.
  const zoom = Math.min((stage.width - 80) / 1684, (stage.height - 80) / 1190);
  const [width, height] = [1684 * zoom, 1190 * zoom];
  return [stage.x + (stage.width - width) / 2 + x * width, stage.y + (stage.height - height) / 2 + y * height];
}

async function click(page: Page, x: number, y: number): Promise<void> {
  await page.mouse.click(...(await onPage(page, x, y)));
}

async function drag(page: Page, from: [number, number], to: [number, number]): Promise<void> {
  await page.mouse.move(...(await onPage(page, ...from)));
  await page.mouse.down();
  // The intermediate steps send several move events, as a hand would, instead of one jump to the
  // end.
  await page.mouse.move(...(await onPage(page, ...to)), { steps: 5 });
  await page.mouse.up();
}

async function chooseTool(page: Page, group: string, name: string): Promise<void> {
  // The search is limited to the toolbar and to the exact name, because other buttons can contain
  // the same word.
  await page.getByRole('toolbar', { name: '도구' }).getByRole('button', { name: group, exact: true }).click();
  await page.getByRole('menuitem', { name }).first().click();
}

/**
 * Makes the PDF with the program's own printing, so no binary file has to be kept with the tests.
 * Ends when both pages are listed and the first canvas exists.
 */
async function importPlan(program: Program, page: Page, folder: string): Promise<void> {
  const printed = await program.invoke('export:page-print-to-pdf', { html: PLAN });
  if (!printed.success) throw new Error(printed.error);
  const file = join(folder, '평면도.pdf');
  await writeFile(file, printed.base64, 'base64');
  await button(page, '새 슬라이드').click();
  // The wait starts before the click. If it started afterwards, the chooser could open unnoticed
  // and the test would hang.
  const chooser = page.waitForEvent('filechooser');
  await page.getByRole('menuitem', { name: 'PDF나 이미지 가져오기' }).click();
  await (await chooser).setFiles(file);
  // The label contains the page count, so this click also proves that two pages were found in the
  // PDF.
  await button(page, '2쪽 가져오기').click(PATIENCE);
  await page.locator('[data-slide-stage] canvas').first().waitFor(PATIENCE);
  await expect.poll(() => page.locator('[data-page-id]').count(), PATIENCE).toBe(2);
}

/**
 * Loads what the program has stored, so checks that poll it also wait for the save.
 */
async function openDocument(program: Program, page: Page): Promise<PublicDrawingDocument> {
  const id = await page.evaluate(() => new URLSearchParams(location.hash.split('?')[1]).get('document') ?? '');
  const answer = await program.invoke('drawing-document:load', { documentSpace: { kind: 'personal' }, id });
  if (!answer.ok) throw new Error(answer.error);
  return answer.document;
}

/**
 * Serves both as the pasted object and as the expected result. It has a border width of zero and
 * no border color.
 */
const SHAPE = { type: 'rect', fill: '#2F6FDB', strokeUniform: true, strokeWidth: 0 };

/** Pastes an object that was copied in other slides. */
async function pasteObject(page: Page, userId: string, object: LooseRecord): Promise<void> {
  // The content names another document than the open one, so the paste counts as coming from other
  // slides.
  const copied = { userId, documentSpace: { kind: 'personal' }, documentId: 'drawing_other', objects: [object] };
  await page.evaluate(
    (content) => {
      const clipboardData = new DataTransfer();
      // The content is URI-encoded JSON. Its quotation marks have become %22 and cannot end the
      // attribute early.
      clipboardData.setData('text/html', `<span data-slide-content="${content}"></span>`);
      // The event is made by hand, so the clipboard of the computer running the tests stays
      // untouched.
      document.body.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
    },
    encodeURIComponent(JSON.stringify(copied)),
  );
}

const objectsOf = ({ overlayJson }: PublicDrawingDocument) => overlayJson.objects as LooseRecord[];

test('imports, marks up, measures and prints a plan, and keeps everything after a kill', async () => {
  const cloud = await openCloud();
  const folder = await makeSharedFolder();
  const [program, page] = await openProgram({ cloud });
  const { userId } = await signUp(program, { email: 'plans@example.com', password: 'correct horse 1' });
  await button(page, '건너뛰기').click();
  await button(page, '새 프로젝트').first().click();
  await page.locator('[data-board-canvas]').waitFor(PATIENCE);
  await page.evaluate(() => {
    // Only the route changes. The rest of the address, and with it the query, stays the same.
    location.hash = location.hash.replace('#/board', '#/project');
  });
  await importPlan(program, page, folder);
  await page.locator('[data-slide-stage][aria-busy="false"]').waitFor(PATIENCE);

  // The outer wall of the plan is 10 m long.
  await page.keyboard.press('k');
  // These two clicks have the horizontal positions of the ends of the wall, 250 units apart. With
  // 10,000 mm entered below, one unit is 40 mm.
  await click(page, 20 / 297, 0.9);
  await click(page, 270 / 297, 0.9);
  await page.getByLabel('실제 길이').fill('10000');
  await page.keyboard.press('Enter');
  // Measures from 20 to 145, which is 125 units or half of the wall, so about 5,000 mm. The
  // printed text is checked for this at the end.
  await click(page, 20 / 297, 0.95);
  await click(page, 145 / 297, 0.95);

  await chooseTool(page, '도형', '사각형');
  await drag(page, [0.1, 0.2], [0.2, 0.3]);
  await page.keyboard.press('t');
  await click(page, 0.1, 0.4);
  await page.keyboard.type('마루');
  // Selects the typed word, so that the color has a selection to apply to.
  await page.keyboard.press('Shift+Home');
  await page.getByRole('radio', { name: '#E5484D' }).click();
  // After the click on a color, End and the next letters must still reach the text.
  await page.keyboard.press('End');
  await page.keyboard.type(' 교체');
  // Enter in the font size returns to the text.
  await page.getByLabel('글자 크기').fill('30');
  await page.keyboard.press('Enter');
  await page.keyboard.type(' 2');
  // Leaves the text first. Otherwise the next shortcut would be typed into it as a letter.
  await page.keyboard.press('Escape');
  await page.keyboard.press('Shift+C');
  await click(page, 0.3, 0.3);
  await chooseTool(page, '검토', '의견');
  await drag(page, [0.6, 0.5], [0.7, 0.3]);
  // Typing goes to whatever has the focus, so the test waits until the new comment has it.
  await page.getByRole('textbox', { name: '내용' }).and(page.locator(':focus')).waitFor();
  await page.keyboard.type('벽을');
  // Choosing a state in the middle of typing must not take the focus away. The text has to end up
  // as one sentence.
  await page.getByText('진행 중').click();
  await page.keyboard.type(' 터 주세요');
  await page.keyboard.press('Escape');
  await page.keyboard.press('y');
  await click(page, 0.45, 0.9);
  // The order is that of the stored objects: the imported page first, then the marks as they were
  // made above.
  const marks = ['drawing-image', 'measure-length', 'shape', 'text', 'review-pin', 'review-callout', 'standing'];
  const kindsOf = async () =>
    objectsOf(await openDocument(program, page)).map(
      ({ sornTool, sornRole, stampType }) => sornTool ?? sornRole ?? stampType,
    );
  await expect.poll(kindsOf, PATIENCE).toEqual(marks);

  // Undo and redo must not change anything.
  await page.keyboard.press('Control+z');
  // The undone step need not remove an object, so only more than seven objects would fail here.
  // The redo then has to restore the exact list.
  await expect.poll(async () => (await kindsOf()).length, PATIENCE).toBeLessThanOrEqual(marks.length);
  await page.keyboard.press('Control+Shift+z');
  await expect.poll(kindsOf, PATIENCE).toEqual(marks);

  // A copied mark shows a number of its own, which is not used again after the mark was deleted.
  const pinsOf = async () =>
    objectsOf(await openDocument(program, page))
      .filter(({ sornTool }) => sornTool === 'review-pin')
      .map(({ sornReview, objects }) => [recordOf(sornReview).number, recordOf(listOf(objects)[1]).text]);
  await page.keyboard.press('Escape');
  // Selects the pin made at this place. Its copy gets 3, because the callout was added after pin
  // 1.
  await click(page, 0.3, 0.3);
  await page.keyboard.press('Control+d');
  await expect.poll(pinsOf, PATIENCE).toEqual([
    [1, '1'],
    [3, '3'],
  ]);
  // The copy is still selected after it was made, so this deletes 3 and leaves 1. The next pin has
  // to get 4.
  await page.keyboard.press('Delete');
  await expect.poll(pinsOf, PATIENCE).toEqual([[1, '1']]);
  await page.keyboard.press('Shift+C');
  await click(page, 0.3, 0.6);
  await expect.poll(pinsOf, PATIENCE).toEqual([
    [1, '1'],
    [4, '4'],
  ]);

  // A revision cloud must not catch the clicks and the eraser strokes inside it.
  await chooseTool(page, '검토', '구름 표시');
  // The cloud encloses the text at (0.1, 0.4) and the pen stroke that follows, so both can only be
  // reached through it.
  await drag(page, [0.03, 0.34], [0.27, 0.48]);
  await page.keyboard.press('p');
  await drag(page, [0.22, 0.42], [0.225, 0.42]);
  await page.keyboard.press('v');
  // Hits the text inside the cloud. The heading shows which of the two was selected.
  await click(page, 0.1, 0.4);
  await page.getByRole('heading', { name: '텍스트', exact: true }).waitFor(PATIENCE);
  await expect.poll(kindsOf, PATIENCE).toEqual(expect.arrayContaining(['review-cloud', 'pen']));
  await page.keyboard.press('e');
  // The middle of the pen stroke, which runs from 0.22 to 0.225. The eraser must take the stroke
  // and leave the cloud.
  await click(page, 0.2225, 0.42);
  await expect.poll(kindsOf, PATIENCE).not.toContain('pen');
  expect(await kindsOf()).toContain('review-cloud');
  // A point on the left edge of the cloud, halfway between 0.34 and 0.48. Here the eraser has to
  // catch the cloud itself.
  await click(page, 0.03, 0.41);
  await expect.poll(kindsOf, PATIENCE).not.toContain('review-cloud');

  // A second click on a filled room only changes its color.
  await chooseTool(page, '영역', '공간 자동 채우기');
  // 0.7 of the width is unit 208, in the room to the right of the partition at 140. The second
  // click at 0.8 is unit 238, in the same room.
  await click(page, 0.7, 0.25);
  await expect.poll(kindsOf, PATIENCE).toContain('region');
  await page.getByRole('radio', { name: '#2F6FDB' }).click();
  await click(page, 0.8, 0.25);
  // Gives one color for each filled region and drops the other objects. A single entry therefore
  // proves both the new color and that no second region was added.
  const fillsOf = async () =>
    objectsOf(await openDocument(program, page)).flatMap(({ sornTool, stroke }) =>
      sornTool === 'region' ? stroke : [],
    );
  await expect.poll(fillsOf, PATIENCE).toEqual(['#2F6FDB']);

  // Undo restores a deleted page, and not an earlier object of the page that is shown.
  await page.locator('[data-page-id]').last().click({ button: 'right' });
  await page.getByRole('menuitem', { name: '쪽 삭제' }).click();
  await expect.poll(() => page.locator('[data-page-id]').count(), PATIENCE).toBe(1);
  await page.keyboard.press('Control+z');
  await expect.poll(() => page.locator('[data-page-id]').count(), PATIENCE).toBe(2);
  await page.locator('[data-page-id]').first().click();
  // The region still has its last color, so the undo reached the deleted page and left the first
  // page alone.
  await expect.poll(fillsOf, PATIENCE).toEqual(['#2F6FDB']);

  // Slides from AI drafts contain shapes without a border. With them, the page size can still be changed.
  await page.keyboard.press('Escape');
  await pasteObject(page, userId, { ...SHAPE, left: 1500, top: 40, width: 60, height: 40 });
  // The last object has to be the pasted one. Fields that the program adds to it are allowed.
  await expect.poll(async () => objectsOf(await openDocument(program, page)).at(-1), PATIENCE).toMatchObject(SHAPE);

  await page.keyboard.press('Escape');
  // Puts the name of the slides on the page. The drawing has no text of its own, so the name in
  // the printed PDF has to come from here.
  const title = page.getByRole('switch', { name: '슬라이드 이름' });
  await title.click({ force: true });
  await expect.poll(() => title.isChecked(), PATIENCE).toBe(true);
  await page.getByLabel('용지').first().click();
  await page.getByRole('option', { name: 'A3 가로' }).click();
  await expect.poll(async () => (await openDocument(program, page)).pageSetup.preset, PATIENCE).toBe('a3-landscape');
  // Taken after the new paper size was stored, so that it describes the final state before the
  // kill.
  const before = await openDocument(program, page);
  const address = await page.evaluate(() => location.hash);
  // A kill gives the program no chance to save on the way out. What is found afterwards was stored
  // before.
  await program.kill();

  const [again, reopened] = await openProgram({ cloud, profile: program.profile });
  await reopened.evaluate((hash) => {
    location.hash = hash;
  }, address);
  await reopened.getByText('벽을 터 주세요').waitFor(PATIENCE);
  const after = await openDocument(again, reopened);
  expect(objectsOf(after)).toEqual(objectsOf(before));
  // The A3 page is 2382 wide, so the wall covers 250 / 297 of that, about 2005 pixels, and 10,000
  // / 2005 is about 4.99 mm. On the A4 page with 1684 it was about 7.05, so the scale has to
  // follow the page size. Zero digits allow a difference of less than 0.5 for the inexact clicks.
  expect(after.page.measure.mmPerPx).toBeCloseTo((10_000 / ((250 / 297) * 2382)) * 1, 0);

  const pdf = join(folder, 'plan.pdf');
  // The answer is prepared before the click that leads to the save dialog, which a page script
  // cannot operate.
  again.dialogs.answer('save', pdf);
  await button(reopened, 'PDF로 저장').first().click();
  await reopened.getByRole('radio', { name: '검토 의견 포함' }).check();
  await reopened.getByRole('dialog').getByRole('button', { name: 'PDF로 저장' }).click();
  await reopened.getByText('PDF를 저장했어요.').waitFor(PATIENCE);
  const { getDocument } = await import('pdfjs-dist/legacy/build/pdf.mjs');
  const printed = await getDocument({ data: new Uint8Array(await readFile(pdf)) }).promise;
  // The slides have two pages. The third comes with the review comments that were chosen above.
  expect(printed.numPages).toBe(3);
  const first = await printed.getPage(1);
  // A3 is 420 mm wide, which is 1190.6 points. Divided by ten and rounded, this is 119, so small
  // rounding differences do not matter.
  expect(Math.round(first.getViewport({ scale: 1 }).width / 10)).toBe(119);
  // Items that only mark content have no text. Joining without a separator keeps a sentence
  // together if the PDF splits it.
  const texts = (await first.getTextContent()).items.map((item) => ('str' in item ? item.str : '')).join('');
  for (const text of ['평면도', '마루 교체 2', '벽을 터 주세요']) expect(texts).toContain(text);
  // Half of the wall, with the accuracy of a mouse click.
  expect(texts).toMatch(/(4,9|5,0)\d\d mm/);
});
