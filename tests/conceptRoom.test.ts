/** Planning a room in 3D: the AI gets the view of the camera, and the result opens the same room again. */
import type { Locator, Page } from 'playwright-core';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { recordOf, textOf } from '../src/shared/records/looseValues.ts';
import { signIn, signUp } from './support/program.ts';
import { button, openCloud, openProgram } from './support/screens.ts';

const SOON = { timeout: 240_000 };
const ACCOUNT = { email: 'mina@example.com', password: 'correct horse 1' };
const SIDE = 96;

/** Small enough to hide differences in anti-aliasing. */
async function thumbnail(picture: Buffer): Promise<Buffer> {
  return sharp(picture).removeAlpha().resize(SIDE, SIDE, { fit: 'fill' }).raw().toBuffer();
}

function difference(one: Buffer, other: Buffer): number {
  return one.reduce((sum, value, index) => sum + Math.abs(value - (other[index] ?? 0)), 0) / one.length;
}

/** Returns the view when the models, materials and light are loaded. */
async function settledView(canvas: Locator): Promise<Buffer> {
  await expect.poll(() => canvas.getAttribute('aria-busy'), SOON).toBe('false');
  let last = await thumbnail(await canvas.screenshot());
  await expect
    .poll(async () => {
      await canvas.page().waitForTimeout(1_500);
      const next = await thumbnail(await canvas.screenshot());
      const change = difference(last, next);
      last = next;
      return change;
    }, SOON)
    .toBeLessThan(0.05);
  return last;
}

const step = (page: Page, name: string) => page.getByRole('button', { name: new RegExp(`^${name} - `) });

test('generates a room as the camera shows it, and reopens it on another computer', async () => {
  const cloud = await openCloud();
  const [first, page] = await openProgram({ cloud });
  await signUp(first, ACCOUNT);
  await button(page, '새 프로젝트').first().click();
  await page.locator('[data-board-canvas]').waitFor();
  await page.evaluate(() => location.assign('#/ai/concept'));
  const next = () => button(page, '다음').click();

  await page.getByText('작은 방', { exact: true }).click();
  await next();
  await button(page, /^정면 벽/).click();
  await button(page, '마감재 선택').click();
  await page.getByRole('dialog').getByRole('listitem').getByRole('button').first().click(SOON);
  await button(page, '바꾸기').waitFor();
  // Use the material on all walls, so that the comparison fails if the other computer doesn't have it.
  await button(page, '모든 벽에 적용').click();
  await next();
  await button(page, '세이지 3인 소파').click(SOON);
  const width = page.getByLabel('너비', { exact: true });
  await width.fill('');
  // The first digit is less than the smallest possible width.
  await width.pressSequentially('1800');
  await button(page, '왼쪽으로 회전').click();
  await expect.poll(() => width.inputValue()).toBe('1800');
  await page.keyboard.press('ArrowRight');
  await next();
  await page.getByText('1:1', { exact: true }).click();
  await button(page, '앞으로').click();
  await next();
  const shown = await settledView(page.getByLabel('3D 공간'));
  await button(page, '이미지 만들기').click();
  await button(page, '보드에서 보기').waitFor(SOON);

  const [request] = await first.cloud.requests({ path: '/api/ai/gemini-image/jobs', method: 'POST' });
  const loaded = await first.invoke('asset:load', { assetId: textOf(recordOf(request?.body).sourceAssetId) });
  const capture = 'dataUrl' in loaded ? loaded.dataUrl.split(',')[1] : '';
  expect(difference(await thumbnail(Buffer.from(capture ?? '', 'base64')), shown)).toBeLessThan(3);
  await first.kill();

  const [second, other] = await openProgram({ cloud });
  await signIn(second, ACCOUNT);
  const [board] = await cloud.sql<{ id: string }>('select id from boards');
  await other.evaluate((id) => location.assign(`#/board?id=${id}`), board?.id);
  // The captured view and the result next to it.
  const pictures = other.locator('.react-flow__node img');
  await expect.poll(() => pictures.count(), SOON).toBe(2);
  // Until the result arrives, its card shows the captured view, too.
  await expect.poll(() => other.locator('.react-flow__node [data-state="running"]').count(), SOON).toBe(0);
  await expect.poll(() => pictures.last().isVisible(), SOON).toBe(true);
  await pictures.last().click({ force: true });
  await button(other, 'AI').click();
  await other.getByRole('menuitem', { name: '설정 편집' }).click();
  await expect
    .poll(() => step(other, '(공간|가구|카메라)').evaluateAll((steps) => steps.map((each) => each.ariaLabel)), SOON)
    .toEqual(['공간 - 3 × 3.9 × 2.4 m', '가구 - 1개 배치', '카메라 - 1:1']);
  await step(other, '분위기').click();
  expect(difference(await settledView(other.getByLabel('3D 공간')), shown)).toBeLessThan(3);
});
