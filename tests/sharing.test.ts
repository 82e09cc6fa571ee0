/**
 * Two people share a project, with mouse and keyboard: they invite, join, edit together and leave, and nothing is lost.
 */
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { beforeAll, expect, test } from 'vitest';
import { type LocalCloud, type Program, signIn } from './support/program.ts';
import {
  button,
  dropFiles,
  makeSharedFolder,
  openCloud,
  openProgram,
  openProgramFor,
  textOnBoard,
  writeOnBoard,
} from './support/screens.ts';

const PASSWORD = 'correct horse 1';
let cloud: LocalCloud;
let mina: Page;
let jun: Page;
let junsProgram: Program;

beforeAll(async () => {
  cloud = await openCloud();
  [[, mina], [junsProgram, jun]] = await Promise.all([
    openProgramFor(cloud, { account: 'mina', displayName: '미나' }),
    openProgramFor(cloud, { account: 'jun', displayName: '박준' }),
  ]);
});

async function inviteJun(): Promise<void> {
  await button(mina, '공유').click();
  await mina.getByRole('combobox').fill('jun@');
  await mina.getByRole('option', { name: /박준/ }).waitFor();
  await mina.keyboard.press('Enter');
  await button(jun, /받은 초대 1개/).click();
  await button(jun, '참여하기').click();
  // The first key press may only leave the text field; the second one closes the dialog.
  await mina.keyboard.press('Escape');
  await mina.keyboard.press('Escape');
}

async function openSamePage(from: Page, to: Page): Promise<void> {
  const { hash } = new URL(from.url());
  await to.evaluate((place) => {
    location.hash = place;
  }, hash);
}

/** Uses the mouse, because a dialog that has just opened may still move the focus between key down and key up. */
const toggleSharing = (page: Page) => page.locator('label', { has: page.getByRole('switch') }).click();

/** Returns the distance between two texts, because every window shows another part of the board. */
async function distance(page: Page): Promise<number> {
  const [floor, wall] = await Promise.all([
    textOnBoard(page, 'floor').boundingBox(),
    textOnBoard(page, 'wall').boundingBox(),
  ]);
  return Math.round((wall?.x ?? 0) - (floor?.x ?? 0));
}

async function savedWords(): Promise<string[]> {
  const [row] = await cloud.sql<{ nodes: { data: { textHtml?: string } }[] }>(
    'select nodes_json as nodes from board_canvases',
  );
  return (row?.nodes ?? []).flatMap(({ data }) => data.textHtml ?? []).sort();
}

test('invites a person who edits and leaves, and then makes the project private with all its content', async () => {
  await button(mina, '새 프로젝트').first().click();
  await button(mina, '공유').waitFor();
  await writeOnBoard(mina, 'floor', 500, 300);

  await cloud.fault({ path: '/api/collaboration/share/prepare', effect: 'delay', ms: 240_000 });
  await button(mina, '공유').click();
  await mina.getByRole('combobox').fill('jun@');
  await mina.getByRole('option', { name: /박준/ }).waitFor();
  await mina.keyboard.press('Enter');
  await mina.getByRole('progressbar').waitFor();
  await mina.keyboard.press('Escape');
  await mina.keyboard.press('Escape');
  // The board is converted to a shared document while a word is being typed.
  await mina.keyboard.press('t');
  await mina.mouse.click(700, 300);
  await mina.keyboard.type('wa');
  await cloud.clearFaults();
  // The invitation is sent when the conversion is finished.
  await button(jun, /받은 초대 1개/).waitFor();
  await mina.keyboard.type('ll');
  await mina.keyboard.press('Escape');
  await mina.keyboard.press('Escape');

  await button(jun, /받은 초대 1개/).click();
  await button(jun, '참여하기').click();
  // Everybody with edit access can add boards and pages.
  await Promise.all(['새 보드', '새 페이지'].map((name) => button(jun, name).waitFor()));
  await jun.getByRole('link', { name: '보드 1' }).click();
  await textOnBoard(jun, 'floor').waitFor();
  await textOnBoard(jun, 'wall').waitFor();

  await writeOnBoard(jun, 'lamp', 1000, 700);
  await textOnBoard(mina, 'lamp').waitFor();
  const picture = join(await makeSharedFolder(), 'oak.png');
  await sharp({ create: { width: 300, height: 200, channels: 3, background: '#b08050' } })
    .png()
    .toFile(picture);
  await dropFiles(jun, [picture], { x: 500, y: 700 });
  const pictures = mina.locator('.react-flow__node img');
  await pictures.waitFor();
  await mina.mouse.move(700, 300);
  await mina.mouse.down();
  await mina.mouse.move(1100, 500, { steps: 8 });
  // Other users see the node while it is being dragged.
  await expect.poll(() => distance(jun)).toBeGreaterThan(250);
  await mina.mouse.up();
  await expect.poll(async () => (await distance(jun)) - (await distance(mina))).toBe(0);
  await expect.poll(() => jun.getByText('미나').count()).toBeGreaterThan(0);

  await button(jun, '공유').click();
  await button(jun, '프로젝트에서 나가기').click();
  await button(jun, '나가기').click();
  await jun.getByText('첫 프로젝트를 시작해 보세요').waitFor();
  await expect.poll(() => mina.getByRole('list', { name: /함께 보는 사람/ }).count()).toBe(0);

  await button(mina, '공유').click();
  await toggleSharing(mina);
  await button(mina, '공유 끄기').click();
  await mina.getByText('지금은 나만 볼 수 있어요').waitFor();
  await mina.keyboard.press('Escape');
  await writeOnBoard(mina, 'alone', 400, 600);
  await expect.poll(savedWords).toEqual(['alone', 'floor', 'lamp', 'wall']);
  // Jun's image stays on the board, although it is in his storage.
  await mina.reload();
  await pictures.waitFor();
});

test('keeps text that the owner types on another computer while the sharing ends', async () => {
  const [program, laptop] = await openProgram({ cloud });
  await signIn(program, { email: 'mina@example.com', password: PASSWORD });
  await laptop.getByRole('link', { name: '새 프로젝트' }).first().click();
  await laptop.getByRole('link', { name: '보드 1' }).click();
  await textOnBoard(laptop, 'alone').waitFor();
  // The selected tool stays active while the board is converted.
  await laptop.keyboard.press('t');
  await button(mina, '공유').click();
  await toggleSharing(mina);
  await mina.getByText('공유 중이에요').waitFor();
  await laptop.getByRole('list', { name: /함께 보는 사람/ }).waitFor();
  await laptop.mouse.click(600, 200);
  await laptop.keyboard.type('together');
  await laptop.keyboard.press('Escape');
  await laptop.keyboard.press('Escape');
  await textOnBoard(mina, 'together').waitFor();

  await toggleSharing(mina);
  await button(mina, '공유 끄기').waitFor();
  await laptop.keyboard.press('t');
  await laptop.mouse.click(900, 200);
  const letters = 'abcdefghijklmnopqrstuvwxyz';
  const typing = laptop.keyboard.type(letters, { delay: 100 });
  await button(mina, '공유 끄기').click();
  await mina.getByText('지금은 나만 볼 수 있어요').waitFor();
  await typing;
  await laptop.keyboard.press('Escape');
  await expect.poll(savedWords, { timeout: 240_000 }).toEqual([letters, 'alone', 'floor', 'lamp', 'together', 'wall']);
});

test('lets a member leave a shared folder together with its projects', async () => {
  await toggleSharing(mina);
  await mina.getByText('공유 중이에요').waitFor();
  await cloud.sql(`insert into project_memberships (project_id, member_user_id, source_invite_id, state_version)
    select b.project_id, u.id, gen_random_uuid(), 3 from boards b, auth.users u where u.email = 'jun@example.com'`);
  await jun.getByRole('link', { name: '새 프로젝트' }).first().click({ button: 'right' });
  await jun.getByRole('menuitem', { name: '공유' }).click();
  await button(jun, '폴더 전체에서 나가기').click();
  await button(jun, '나가기').click();
  await jun.getByText('첫 프로젝트를 시작해 보세요').waitFor();
  expect(await cloud.sql('select status from project_memberships')).toEqual([{ status: 'revoked' }]);
});

test('keeps a board open for its owner when a member deletes it, and lets the owner save it as a new project', async () => {
  await mina.keyboard.press('Escape');
  await mina.getByRole('dialog').waitFor({ state: 'detached' });
  await inviteJun();
  await button(jun, '새 보드').click();
  await button(jun, '텍스트').waitFor();
  await writeOnBoard(jun, 'cellar', 500, 300);
  await openSamePage(jun, mina);
  await textOnBoard(mina, 'cellar').waitFor();

  await jun.getByRole('link', { name: '새 프로젝트', exact: true }).click();
  await jun.getByRole('link', { name: '보드 2' }).click({ button: 'right' });
  await jun.getByRole('menuitem', { name: '보드 삭제' }).click();
  await button(jun, '보드 삭제').click();
  await button(mina, '새 프로젝트로 저장').click();
  await mina.getByRole('tab', { name: '새 프로젝트 (내 버전)', selected: true }).waitFor();
  await textOnBoard(mina, 'cellar').waitFor();
  await mina.getByRole('tab', { name: '새 프로젝트', exact: true }).click();
  await textOnBoard(mina, 'floor').waitFor();
});

test('lets a member continue when the owner restores the project from the trash', async () => {
  await jun.getByRole('link', { name: '보드 1' }).click();
  await textOnBoard(jun, 'floor').waitFor();
  await button(mina, '홈으로').click();
  await mina.getByRole('link', { name: '새 프로젝트', exact: true }).click({ button: 'right' });
  await mina.getByRole('menuitem', { name: '휴지통으로 옮기기' }).click();
  const notice = jun.getByText('이 보드가 서버에 없어요');
  await notice.waitFor();
  await mina.getByRole('link', { name: '휴지통' }).click();
  await button(mina, '복원').click();
  await notice.waitFor({ state: 'detached' });
  await button(jun, '텍스트').waitFor();
  await button(jun, '홈으로').click();
  await jun.getByRole('link', { name: '새 프로젝트', exact: true }).click();
  await mina.getByRole('link', { name: '모든 프로젝트' }).click();
  await mina.getByRole('link', { name: '새 프로젝트', exact: true }).click();
  await mina.getByRole('link', { name: '보드 1' }).click();
});

test("closes the project's pages for a person who is removed, also in separate windows", async () => {
  await button(jun, '새 페이지').click();
  await jun.waitForURL(/&page=/);
  const { id: boardId = '', page: pageId = '' } = Object.fromEntries(
    new URLSearchParams(new URL(jun.url()).hash.split('?')[1]),
  );
  await junsProgram.invoke('library:open-page-document', { boardId, pageId, title: '평면도' });
  const window = await junsProgram.page('pageDocument');
  await window.getByRole('main').waitFor();

  await button(mina, '공유').click();
  await button(mina, '박준 님 제외하기').click();
  await button(mina, '제외하기').last().click();
  await jun.getByText('첫 프로젝트를 시작해 보세요').waitFor();
  await jun.keyboard.press('Tab');
  const focused = await jun.evaluate(() => document.activeElement?.tagName);
  expect(focused, 'keys for the closed page must not reach the buttons of the home screen').toBe('BODY');
  await window.getByText('보드가 삭제됐거나 접근 권한이 없어져 닫았어요.').waitFor();
});

test('keeps edits of a person who was removed while offline, and saves them as a new project', async () => {
  await mina.keyboard.press('Escape');
  await mina.getByRole('dialog').waitFor({ state: 'detached' });
  await inviteJun();
  await jun.getByRole('link', { name: '보드 1' }).click();
  await textOnBoard(jun, 'floor').waitFor();
  await cloud.fault({ path: '/api/collaboration', effect: 'cut' });
  await jun.getByText('오프라인', { exact: true }).waitFor();
  await writeOnBoard(jun, 'unsaved', 900, 700);
  const boardId = new URLSearchParams(new URL(jun.url()).hash.split('?')[1]).get('id');
  const documentSpace = { kind: 'personal' } as const;
  await cloud.fault({ path: '/rest/v1/rpc/rpc_markup_document_create', effect: 'refuse', times: 1_000 });
  await junsProgram.invoke('drawing-document:create', { documentSpace, boardId, title: 'Lighting plan' });
  await button(jun, '홈으로').click();

  await button(mina, '공유').click();
  await button(mina, '박준 님 제외하기').click();
  await button(mina, '제외하기').last().click();
  await cloud.clearFaults();
  const lostSlides = jun.getByRole('alert').filter({ hasText: 'Lighting plan' });
  await lostSlides.getByRole('button', { name: '새 프로젝트로 저장' }).click();
  await jun.waitForURL(/#\/project/);
  await expect
    .poll(async () => {
      const answer = await junsProgram.invoke('drawing-document:list-summaries', { documentSpace });
      return answer.ok && answer.documents.map(({ title, boardId: place }) => [title, place === boardId]);
    })
    .toEqual([['Lighting plan', false]]);
  await button(jun, '홈으로').click();
  await button(jun, '새 프로젝트로 저장').click();
  await textOnBoard(jun, 'unsaved').waitFor();
  expect(await textOnBoard(jun, 'floor').count(), 'the work of others').toBe(0);
});
