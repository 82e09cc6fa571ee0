/** The server copies its own version of a page, so changes that it doesn't have yet must be sent first. */
import { expect, test } from 'vitest';
import { button, openCloud, openProgramFor } from './support/screens.ts';

const PATIENCE = { timeout: 240_000 };

test('copies a project with the changes of pages that were closed without a connection', async () => {
  const cloud = await openCloud();
  const [, page] = await openProgramFor(cloud, { account: 'mina', displayName: '미나' });
  await button(page, '새 프로젝트').first().click();
  await page.locator('[data-board-canvas]').waitFor();
  await page.keyboard.press('n');
  await page.mouse.click(600, 300);
  await page.getByLabel('페이지 제목').and(page.locator(':focus')).waitFor();
  await page.keyboard.type('현장 메모');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Enter');
  await page.locator('.bn-editor').click();
  await page.keyboard.type('천장고');
  await page.getByText('저장됨').waitFor(PATIENCE);

  await cloud.fault({ path: '/rest/v1/rpc/rpc_page_mutate_locked', effect: 'refuse', times: 1_000 });
  await page.keyboard.type(' 2380');
  await page.getByText('저장 대기').waitFor(PATIENCE);
  await page.evaluate(() => {
    location.hash = '#/home';
  });
  await page.locator('a[data-entry]').click({ button: 'right' });
  await cloud.clearFaults();
  await page.getByRole('menuitem', { name: '복제' }).click();
  await page.getByText(/^프로젝트를 복제했어요\.(?!\s*아직)/).waitFor(PATIENCE);
  const copies = await cloud.sql('select to_jsonb(pages)::text like \'%천장고 2380%\' as "isNewest" from pages');
  expect(copies).toEqual([{ isNewest: true }, { isNewest: true }]);
});
