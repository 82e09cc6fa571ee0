/** The history page of an account, and the gallery where it publishes results. */
import { access } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { beforeAll, expect, test, vi } from 'vitest';
import type { LocalCloud, Program } from './support/program.ts';
import { button, makeSharedFolder, openCloud, openProgramFor } from './support/screens.ts';

/**
 * `vi.waitFor` gives up after one second by default, which is too short for waits on the server
 * and on downloads.
 */
const PATIENCE = { timeout: 240_000 };
/**
 * Both tests use this server and Mina's program. The second test also signs in with her address
 * and password over HTTP, so her account must exist by then.
 */
let cloud: LocalCloud;
let mina: [Program, Page];

beforeAll(async () => {
  cloud = await openCloud({ TARVEXBRD_AI_JOB_SECONDS: '0', TARVEXBRD_GALLERY_REVIEW_SECONDS: '0' });
  mina = await openProgramFor(cloud, { account: 'mina', displayName: '김미나' });
});

/**
 * Assigning an address that starts with `#` changes the route without loading the page again, so
 * the state of the running page survives.
 */
const open = (page: Page, address: string) => page.evaluate((hash) => location.assign(hash), address);

/**
 * `count` is the number of rows that the history has afterwards, over all accounts, and not the
 * number of pictures to create. Hence the calls pass 1 and then 2.
 */
async function create(page: Page, prompt: string, count: number): Promise<void> {
  await open(page, '#/ai/create');
  await page.getByLabel('장면 설명').fill(prompt);
  await button(page, '만들기').click();
  await vi.waitFor(async () => expect(await cloud.sql('select id from history')).toHaveLength(count), PATIENCE);
}

test('finds, saves, publishes and deletes results, and shows others only the published ones', async () => {
  const [program, page] = mina;
  await create(page, '대리석 욕실', 1);
  await create(page, '참나무 거실', 2);
  await open(page, '#/history');
  const cards = page.locator('[data-entry]');
  await vi.waitFor(async () => expect(await cards.count()).toBe(2), PATIENCE);

  const file = join(await makeSharedFolder(), 'result.png');
  // The answer must be ready before the click, because the click leads to the save dialog.
  program.dialogs.answer('save', file);
  await cards.first().click();
  await button(page, '다운로드').click();
  // `access` rejects while the file does not exist, so the wait repeats until the download has
  // been written.
  await vi.waitFor(() => access(file), PATIENCE);
  await page.keyboard.press('Escape');

  await page.getByLabel('기록 검색').fill('욕실');
  await vi.waitFor(async () => expect(await cards.count()).toBe(1), PATIENCE);
  // The locator is evaluated again at each use. A click fails if it matches several cards, so the
  // search has to be down to one card first.
  await cards.click();
  await button(page, '갤러리에 올리기').click();
  await page.getByLabel('제목').fill('욕실');
  await page.getByRole('checkbox').click();
  await button(page, '올리기').click();
  await page.getByText('작품을 올렸어요. 검토가 끝나면 공개돼요.').waitFor();

  // A second account with a program of its own. Its history must be empty although the same server
  // holds Mina's results, while the gallery shows her published one.
  const [, other] = await openProgramFor(cloud, { account: 'jun', displayName: '박준' });
  await open(other, '#/history');
  await other.getByText('아직 만든 결과가 없어요').waitFor();
  await open(other, '#/gallery');
  // The label contains the number of likes, so the button has another name after the click. The
  // query below then proves that the like was also stored, and not just displayed.
  await button(other, '좋아요: 0').click();
  await button(other, '좋아요: 1').waitFor();
  await vi.waitFor(async () => expect(await cloud.sql('select 1 from api.gallery_likes')).toHaveLength(1), PATIENCE);

  await page.reload();
  // The reload starts the page anew, so the search has to be entered again.
  await page.getByLabel('기록 검색').fill('욕실');
  await vi.waitFor(async () => expect(await cards.count()).toBe(1), PATIENCE);
  await cards.click();
  // The first button asks for confirmation, and the second one deletes.
  await button(page, '기록에서 삭제').click();
  await button(page, '삭제').click();
  await page.getByText('조건에 맞는 결과가 없어요').waitFor();
  // The query goes by the flag and not by the number of rows, so it also holds if the deleted
  // entry keeps its row.
  const shown = () => cloud.sql('select prompt from history where has_local_history');
  await vi.waitFor(async () => expect(await shown()).toEqual([{ prompt: '참나무 거실' }]), PATIENCE);

  // Deleting the result from the history must leave its publication alone, so it is still listed
  // here and can be withdrawn.
  await open(page, '#/gallery?show=mine');
  await button(page, '공개 종료').waitFor();
  // A review changes the submission while its owner sees the list.
  await cloud.sql('update api.gallery_submissions set version = version + 1');
  // The page still knows the previous version number. Withdrawing must succeed all the same.
  await button(page, '공개 종료').click();
  await button(page, '내리기').click();
  // The submission keeps its row and changes its status, so exactly one row is expected.
  const statuses = () => cloud.sql('select status from api.gallery_submissions');
  await vi.waitFor(async () => expect(await statuses()).toEqual([{ status: 'unpublished' }]), PATIENCE);
});

test('lists a connected AI program, and signs it out when its connection is removed', async () => {
  const [program, page] = mina;
  const { SUPABASE_URL, SUPABASE_ANON_KEY: apikey, PAID_AI_SERVER_BASE_URL } = cloud.environment;
  // `fetch` also resolves for answers such as 401 and 404. The status is returned instead of
  // thrown, because the test compares it.
  const post = async (address: string, headers: Record<string, string>, body: object) => {
    const answer = await fetch(address, {
      method: 'POST',
      headers: { 'content-type': 'application/json', ...headers },
      body: JSON.stringify(body),
    });
    return { status: answer.status, body: await answer.json() };
  };
  const account = { email: 'mina@example.com', password: 'correct horse 1' };
  // This creates a session beside that of the desktop program, and its token plays the part of the
  // AI program.
  const signedIn = await post(`${SUPABASE_URL}/auth/v1/token?grant_type=password`, { apikey: String(apikey) }, account);
  const authorization = `Bearer ${signedIn.body.access_token}`;
  // The board does not exist, so the server accepts the token and then answers 404. That request
  // is enough for the name in `clientName` to appear among the connections.
  const note = { kind: 'note', boardId: 'unknown', title: 'Visit', text: 'Stairs', clientName: 'Claude' };
  const leaveNote = () => post(`${PAID_AI_SERVER_BASE_URL}/api/board-items/waiting`, { authorization }, note);
  expect((await leaveNote()).status).toBe(404);

  await open(page, '#/account?section=connections');
  await page.getByText('Claude', { exact: true }).waitFor();
  await button(page, '연결 끊기').click();
  // The button in the dialog has the same name as the one that opened it, so the search is limited
  // to the dialog.
  await page.getByRole('dialog').getByRole('button', { name: '연결 끊기' }).click();
  await page.getByText('연결된 AI 앱이 없어요').waitFor();
  // The same request with the same token now fails with 401 instead of 404: it is refused before
  // the board matters.
  expect((await leaveNote()).status).toBe(401);
  // The desktop program itself stays signed in.
  expect(await program.invoke('ai-connections:list')).toMatchObject({ success: true, connections: [] });
  // A user id other than that of the signed-in account must be refused.
  expect(await program.invoke('ai-connections:list', { userId: 'other' })).toMatchObject({ success: false });
});
