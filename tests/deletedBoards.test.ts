/** A deleted board comes back with its content and comments, also for others who have it open meanwhile. */
import type { Page } from 'playwright-core';
import { beforeAll, expect, test } from 'vitest';
import { type LocalCloud, signIn } from './support/program.ts';
import { button, openCloud, openProgram, openProgramFor, textOnBoard, writeOnBoard } from './support/screens.ts';

const SOON = { timeout: 240_000 };

let cloud: LocalCloud;
let mina: Page;
let jun: Page;
/** Mina's other computer. */
let laptop: Page;

beforeAll(async () => {
  cloud = await openCloud();
  [[, mina], [, jun]] = await Promise.all([
    openProgramFor(cloud, { account: 'mina', displayName: '김미나' }),
    openProgramFor(cloud, { account: 'jun', displayName: '박준' }),
  ]);
  const [program, page] = await openProgram({ cloud });
  await signIn(program, { email: 'mina@example.com', password: 'correct horse 1' });
  laptop = page;
});

/** The lists of a window are read again when its user returns to it. */
const returnTo = (page: Page) => page.evaluate(() => dispatchEvent(new Event('focus')));

const openPage = (page: Page, hash: string) => page.evaluate((to) => location.assign(to), hash);

/** Returns the id of a new project whose first board is open. */
async function createProject(page: Page): Promise<string> {
  await openPage(page, '#/home');
  await button(page, '새 프로젝트').first().click();
  await button(page, '텍스트').waitFor();
  return new URLSearchParams(page.url().split('?').at(-1)).get('id') ?? '';
}

async function inviteJun(): Promise<void> {
  await mina.getByRole('combobox', { name: '이름이나 이메일로 초대' }).fill('jun@example.com');
  await mina.getByRole('option', { name: /박준/ }).click();
  await button(jun, /받은 초대/).click();
  await button(jun, /^(참여하기|수락)$/).click();
  await mina.keyboard.press('Escape');
  await mina.keyboard.press('Escape');
}

const kinds: [kind: string, other: () => Page, create: () => Promise<string>][] = [
  ['private', () => laptop, () => createProject(mina)],
  [
    'shared',
    () => jun,
    async () => {
      const id = await createProject(mina);
      await button(mina, '공유').click();
      await inviteJun();
      return id;
    },
  ],
  [
    'team',
    () => jun,
    async () => {
      await openPage(mina, '#/home');
      await button(mina, '팀 만들기').click();
      await mina.getByLabel('팀 이름').fill('스튜디오');
      await button(mina, '만들기').click();
      await inviteJun();
      await mina.getByRole('link', { name: '일반' }).last().click();
      await button(mina, '새 프로젝트').first().click();
      await button(mina, '텍스트').waitFor();
      return new URLSearchParams(mina.url().split('?').at(-1)).get('id') ?? '';
    },
  ],
];

test.each(kinds)('restores a deleted board of a %s project', async (kind, other, create) => {
  const id = await create();
  await openPage(mina, `#/project?id=${id}`);
  await button(mina, '새 보드').click();
  await mina.waitForURL(/canvas=cv_/);
  await button(mina, '텍스트').waitFor();
  await writeOnBoard(mina, 'Garden', 500, 300);
  await mina.keyboard.press('c');
  await mina.mouse.click(800, 600);
  await mina.keyboard.type('A pond here?\n');
  await button(mina, /A pond here/).waitFor();
  const board = new URL(mina.url()).hash;
  await openPage(other(), board);
  const isOpen = async () => {
    await returnTo(other());
    return textOnBoard(other(), 'Garden').isVisible();
  };
  await expect.poll(isOpen, { ...SOON, interval: 1_000 }).toBe(true);

  await openPage(mina, `#/project?id=${id}`);
  await button(mina, '보드 2 보드 메뉴').click();
  await mina.getByRole('menuitem', { name: '보드 삭제' }).click();
  await button(mina, '보드 삭제').click();
  await mina.getByText('보드를 삭제했어요.').waitFor();
  // A shared board closes at once. A private one notices it when it saves, and must not lose what was written.
  const written = kind === 'private' ? ['Hedge', 'Bench'] : ['Bench'];
  if (kind === 'private') await writeOnBoard(other(), 'Hedge', 500, 400);
  await other().getByRole('heading', { name: '이 보드가 서버에 없어요' }).waitFor(SOON);

  await button(mina, '삭제한 보드').click();
  await button(mina, '복원').click();
  await mina.keyboard.press('Escape');
  await mina.getByRole('link', { name: '보드 2' }).click();
  await textOnBoard(mina, 'Garden').waitFor();
  await button(mina, /A pond here/).waitFor();
  const countAlerts = async () => {
    await returnTo(other());
    return other().getByRole('alert').count();
  };
  await expect.poll(countAlerts, { ...SOON, interval: 1_000 }).toBe(0);
  await writeOnBoard(other(), 'Bench', 500, 500);
  await other().getByText('저장됨', { exact: true }).waitFor(SOON);
  await mina.reload();
  for (const text of written) await textOnBoard(mina, text).waitFor(SOON);
});
