/** A team of two accounts, with mouse and keyboard. */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { beforeAll, expect, test } from 'vitest';
import type { ProjectRecord } from '../src/shared/board/records.ts';
import type { Calls } from '../src/shared/channels/index.ts';
import { type LocalCloud, type Program, signIn, signUp } from './support/program.ts';
import {
  button,
  dropFiles,
  makeSharedFolder,
  openCloud,
  openProgram,
  signOut,
  textOnBoard,
  writeOnBoard,
} from './support/screens.ts';

interface Person {
  program: Program;
  page: Page;
  userId: string;
  email: string;
}

/**
 * For what depends on the server or on background work. The interval keeps the polls from flooding
 * the program with calls.
 */
const SOON = { timeout: 240_000, interval: 200 };
const PASSWORD = 'correct horse 1';

let cloud: LocalCloud;
let mina: Person;
/**
 * Replaced when a test restarts Jun's program. The tests share both windows and build on each
 * other, so they must run in this order.
 */
let jun: Person;
let photo: (color: string) => Promise<string>;

beforeAll(async () => {
  cloud = await openCloud({ TARVEXBRD_AI_JOB_SECONDS: '0' });
  const folder = await makeSharedFolder();
  // The color is also the file name, and equal colors give equal bytes. Each test therefore takes
  // a color of its own, so that its picture is a new image.
  photo = async (color) => {
    const file = join(folder, `${color}.png`);
    await sharp({ create: { width: 600, height: 400, channels: 3, background: color } }).toFile(file);
    return file;
  };
  [mina, jun] = await Promise.all([openFor('mina', '김미나'), openFor('jun', '박준')]);
});

async function openFor(name: string, displayName: string): Promise<Person> {
  const [program, page] = await openProgram({ cloud });
  const email = `${name}@example.com`;
  const { userId } = await signUp(program, { email, password: PASSWORD });
  // Later steps find people by these names, such as in the button `박준 님 메뉴`.
  await program.invoke('auth:update-display-name', { displayName });
  return { program, page, userId, email };
}

/**
 * The variant of a channel's answer that reports success, so that callers of `as` can read its
 * fields without a check.
 */
type Done<Name extends keyof Calls> = Extract<Calls[Name]['answer'], { success: true }>;

async function as<Name extends keyof Calls>({ program, userId }: Person, channel: Name, input: object = {}) {
  const account = { expectedUserId: userId, expectedAccountScope: { userId, generation: 1 } };
  // `input` comes last, so a caller can override the request id or the account.
  const answer = await program.invoke(channel, { requestId: randomUUID(), ...account, ...input });
  // The cast below relies on this check. The channel is the message of a failure, because many
  // calls pass through here.
  expect(answer, channel).toMatchObject({ success: true });
  return answer as Done<Name>;
}

async function teamProjects({ program, userId }: Person): Promise<readonly ProjectRecord[]> {
  const listed = await program.invoke('project:get-all', {
    expectedUserId: userId,
    allowTeam: true,
    forceRemote: true,
  });
  // An answer that isn't a list counts as no projects, and personal projects are left out.
  return Array.isArray(listed) ? listed.filter(({ scopeType }) => scopeType === 'team') : [];
}

function readBoard({ program, userId }: Person, boardId: string) {
  return program.invoke('project:get-board-detail', {
    expectedUserId: userId,
    boardId,
    allowTeam: true,
    forceRemote: true,
  });
}

/** Returns who else has the board open. */
async function peopleBeside(person: Person, boardId: string): Promise<readonly string[]> {
  const { boards } = await as(person, 'board-share:presence-summary', { boardIds: [boardId] });
  return boards.flatMap(({ userIds }) => userIds);
}

const picturesOn = ({ page }: Person) => page.locator('.react-flow__node img');

/** Creates a project in the team's general folder, opens its first board, and returns the project id. */
async function createProject({ page }: Person, name: string): Promise<string> {
  await page.getByRole('link', { name: '일반' }).last().click();
  await button(page, '새 프로젝트').first().click();
  // The text tool appears with the board, so this waits until the board can be used.
  await button(page, '텍스트').waitFor();
  await page.getByRole('tab', { name: '새 프로젝트' }).dblclick();
  await page.keyboard.type(name);
  await page.keyboard.press('Enter');
  await page.getByRole('tab', { name }).waitFor();
  // The tool shortcuts work only when the focus has left the tab.
  await page.mouse.click(700, 800);
  // Takes what follows `id=` in the hash: `#/board?id=abc` gives `abc`. The callers use it as the
  // id of the board. Nothing may follow the id, as it would be included.
  return new URL(page.url()).hash.split('id=')[1] ?? '';
}

async function openProject({ page }: Person, name: string): Promise<void> {
  await page.getByRole('link', { name }).first().click();
  await page.getByRole('link', { name: '보드 1' }).click();
  await button(page, '텍스트').waitFor();
}

async function generate({ page }: Person, prompt: string): Promise<void> {
  // Takes the focus out of any text field, where the `g` would be typed instead of opening the
  // form.
  await page.mouse.click(700, 800);
  await page.keyboard.press('g');
  await page.getByRole('textbox', { name: '장면 설명' }).fill(prompt);
  await page.keyboard.press('Enter');
  // Returns without waiting for the image, so callers have to wait for it on the board.
  await closeDock(page);
}

async function closeDock(page: Page): Promise<void> {
  // Looks inside the form, so a button of the same name elsewhere isn't clicked.
  await page.getByRole('form', { name: '이미지 만들기' }).getByRole('button', { name: '닫기' }).click();
}

async function goHome({ page }: Person): Promise<void> {
  await button(page, '홈으로').click();
}

async function invite({ page }: Person, email: string): Promise<void> {
  // The dialog with this field must already be open. The invitation counts as sent once it can be
  // cancelled, and only then is the dialog closed.
  await page.getByRole('combobox', { name: /이메일로 .*초대/ }).fill(email);
  await page.getByRole('option').first().click();
  await page.getByText('초대 취소').waitFor();
  await page.keyboard.press('Escape');
}

async function answerInvitation({ page }: Person, answer: '참여하기' | '수락'): Promise<void> {
  // The count is part of the name, so the person must have exactly one open invitation.
  await button(page, '받은 초대 1개').click();
  await button(page, answer).click();
}

test('shares boards and images with a member until the member is removed', async () => {
  await button(mina.page, '팀 만들기').click();
  await mina.page.getByLabel('팀 이름').fill('스튜디오');
  await button(mina.page, '만들기').click();
  await invite(mina, jun.email);
  await answerInvitation(jun, '참여하기');

  const boardId = await createProject(mina, '로비');
  await openProject(jun, '로비');
  // Text goes from Mina to Jun and a picture from Jun to Mina, so both directions are tried.
  await writeOnBoard(mina.page, 'floor', 500, 300);
  await textOnBoard(jun.page, 'floor').waitFor();
  await dropFiles(jun.page, [await photo('tan')], { x: 900, y: 500 });
  await picturesOn(mina).waitFor();

  await generate(mina, 'A quiet lobby');
  // The dropped photo and the generated image make two.
  await expect.poll(() => picturesOn(jun).count(), SOON).toBe(2);
  await jun.page.keyboard.press('g');
  await button(jun.page, '만든 이미지').click();
  await jun.page.getByRole('listitem').filter({ hasText: '김미나' }).locator('img').waitFor();
  await closeDock(jun.page);
  // Read while Mina is still a member. After the removal her list is empty, but the history query
  // below needs the id.
  const [{ organizationId = '' } = {}] = await teamProjects(mina);
  await button(jun.page, '추가').click();
  await jun.page.getByRole('menuitem', { name: '슬라이드' }).click();
  await button(jun.page, '새 슬라이드').click();
  const slidesArrived = async () => {
    // The card may be outside the window, where nothing is rendered.
    await button(mina.page, '화면에 맞추기').click();
    return mina.page.getByText(/^(열면 다운로드돼요|1쪽)$/).count();
  };
  await expect.poll(slidesArrived, SOON).toBe(1);

  await goHome(mina);
  await mina.page.getByRole('link', { name: '로비' }).first().click({ button: 'right' });
  await mina.page.getByRole('menuitem', { name: '복제' }).click();
  await mina.page.getByRole('link', { name: '로비 복사본' }).waitFor();
  await button(mina.page, '스튜디오 팀 설정').click();
  await button(mina.page, '박준 님 메뉴').click();
  // Mina created the team, so she hands it over first. Jun can then remove her as its owner.
  await mina.page.getByRole('menuitem', { name: '소유자로 지정' }).click();
  await button(mina.page, '요청 보내기').click();
  await answerInvitation(jun, '수락');
  await mina.page.keyboard.press('Escape');
  // Mina must have the board open when she is removed, because the test expects it to close in
  // front of her.
  await mina.page.getByRole('tab', { name: '로비' }).click();
  await textOnBoard(mina.page, 'floor').waitFor();

  await button(jun.page, '김미나 님 메뉴').click();
  await jun.page.getByRole('menuitem', { name: '팀에서 제외하기' }).click();
  // The menu item opened a question with a button of the same name, and the last match is the one
  // that confirms.
  await button(jun.page, '제외하기').last().click();
  await expect.poll(() => peopleBeside(jun, boardId), SOON).toEqual([]);
  await mina.page.getByText('더 이상 ‘스튜디오’ 팀의 팀원이 아니어서 보드를 닫았어요.').waitFor();
  await textOnBoard(mina.page, 'floor').waitFor({ state: 'detached' });
  expect(await teamProjects(mina)).toEqual([]);
  expect(await readBoard(mina, boardId)).toBeNull();
  // Called without `as`, which would fail on a refusal, while here the refusal is what is
  // expected.
  const history = mina.program.invoke('history:query', { organizationId: String(organizationId) });
  await expect(history).rejects.toThrow('team_history_access_denied');
  // Closes the team settings, since the next test goes on in this window.
  await jun.page.keyboard.press('Escape');
});

test('adds an image that was generated while the program was closed after the next start', async () => {
  await goHome(jun);
  const boardId = await createProject(jun, '계단');
  const status = { path: '/api/team/ai/text-to-image' };
  // Has no `times`, so it lasts until `clearFaults`. The job can complete on the server while the
  // program doesn't get its result.
  await cloud.fault({ ...status, effect: 'refuse' });
  await generate(jun, 'A stair of oak');
  const jobs = () => cloud.sql('select status from jobs where board_id = $1', [boardId]);
  // The kill has to wait for this. Otherwise the job could still be running at the next start,
  // which would be another case.
  await expect.poll(jobs, SOON).toEqual([{ status: 'completed' }]);
  await jun.program.kill();
  await cloud.clearFaults();

  const [program, page] = await openProgram({ cloud, profile: jun.program.profile });
  // The later tests use `jun`, so it must point to the new program and window.
  jun = { ...jun, program, page };
  await picturesOn(jun).waitFor();
  const listed = () => program.invoke('job:list', { expectedUserId: jun.userId, requireServer: true });
  // The picture alone isn't enough: a job left in the list could add it again.
  await expect.poll(listed, SOON).toEqual([]);
});

test('lets a guest edit one project of the team until the guest is removed', async () => {
  await goHome(jun);
  const boardId = await createProject(jun, '별관');
  await button(jun.page, '공유').click();
  await invite(jun, mina.email);
  await answerInvitation(mina, '참여하기');
  await mina.page.getByRole('link', { name: '보드 1' }).click();
  await button(mina.page, '텍스트').waitFor();
  await writeOnBoard(mina.page, 'lamp', 500, 300);
  await textOnBoard(jun.page, 'lamp').waitFor();
  await dropFiles(mina.page, [await photo('teal')], { x: 900, y: 500 });
  await picturesOn(jun).waitFor();
  // Mina left the team in the first test, so she is a guest here. Her list shows the one shared
  // board under a collective project instead of `별관`.
  expect(await teamProjects(mina)).toMatchObject([{ id: '__team_external_boards__', boards: [{ id: boardId }] }]);

  await mina.page.evaluate(() => {
    // Moves Mina from the board to the pages of the same project, so the removal must also lead
    // her away from there.
    location.hash = location.hash.replace('#/board', '#/pages');
  });
  await mina.page.getByRole('heading', { name: '페이지' }).first().waitFor();
  await button(jun.page, '공유').click();
  await button(jun.page, '김미나 님 제외하기').click();
  await button(jun.page, '제외하기').last().click();
  await expect.poll(() => peopleBeside(jun, boardId), SOON).toEqual([]);
  await mina.page.getByRole('heading', { name: '모든 프로젝트' }).waitFor();
  expect(await teamProjects(mina)).toEqual([]);
  expect(await readBoard(mina, boardId)).toBeNull();
  await jun.page.keyboard.press('Escape');
});

test('uploads an image for the whole team after the next sign-in when a crash interrupted its upload', async () => {
  const begin = { path: '/api/team/assets/upload-session/v2/begin' };
  const begun = async () => (await cloud.requests(begin)).length;
  const before = await begun();
  await cloud.fault({ ...begin, effect: 'delay', ms: 600_000 });
  await dropFiles(jun.page, [await photo('plum')], { x: 500, y: 700 });
  // The kill must come after the upload has begun but before the server handles it, and the delay
  // of 600 s leaves time for that.
  await expect.poll(begun, SOON).toBeGreaterThan(before);
  await jun.program.kill();
  await cloud.clearFaults();
  // Keeps the upload unfinished after the restart, so it is still open when Jun signs out.
  await cloud.fault({ path: '/api/team/assets/upload-session', effect: 'refuse' });

  const [program, page] = await openProgram({ cloud, profile: jun.program.profile });
  await page.getByRole('banner').waitFor();
  await signOut(program);
  // Another account uses the same profile in between. The fault is cleared only after it has
  // signed out, so the upload can't finish before Jun is back.
  await signIn(program, { email: mina.email, password: PASSWORD });
  await signOut(program);
  await cloud.clearFaults();
  await signIn(program, { email: jun.email, password: PASSWORD });
  await openProject({ ...jun, program, page }, '별관');
  // The teal photo from the guest test and the plum one from here make two.
  await expect.poll(() => picturesOn({ ...jun, page }).count(), SOON).toBe(2);
  // Looks at the uploads of the whole file, so one that an earlier test left open would also fail
  // here.
  const states = () => cloud.sql("select 1 from api.team_asset_uploads where state <> 'finalized'");
  await expect.poll(states, SOON).toEqual([]);
});
