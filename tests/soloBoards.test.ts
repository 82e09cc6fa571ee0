/** Boards of a single person that are stored as shared documents. */
import { expect, test } from 'vitest';
import { signIn } from './support/program.ts';
import { button, openCloud, openProgram, openProgramFor, textOnBoard, writeOnBoard } from './support/screens.ts';

test('edits a private board on two computers at once, and shares it with the latest edits', async () => {
  const cloud = await openCloud({ TARVEXBRD_SOLO_BOARDS: '1' });
  // Three programs: one for each person, and a third that nobody has signed in to yet. It becomes
  // the second computer of Mina.
  const [[, mina], [, jun], [otherComputer, laptop]] = await Promise.all([
    openProgramFor(cloud, { account: 'mina', displayName: '미나' }),
    openProgramFor(cloud, { account: 'jun', displayName: '박준' }),
    openProgram({ cloud }),
  ]);
  // Returns one entry per board with settings. As there is a single board, the exact lists below
  // also show that no second one was made.
  const sharingModes = async () => {
    const rows = await cloud.sql<{ mode: string }>('select sharing_mode as mode from board_share_settings');
    return rows.map(({ mode }) => mode);
  };

  await button(mina, '새 프로젝트').first().click();
  await button(mina, '공유').waitFor();
  await writeOnBoard(mina, 'floor', 500, 300);
  // The board is on the server before anyone is invited, which the second computer depends on.
  await expect.poll(sharingModes).toEqual(['solo']);

  await signIn(otherComputer, { email: 'mina@example.com', password: 'correct horse 1' });
  await laptop.getByRole('link', { name: '새 프로젝트' }).first().click();
  await laptop.getByRole('link', { name: '보드 1' }).click();
  await textOnBoard(laptop, 'floor').waitFor();
  await writeOnBoard(laptop, 'wall', 700, 500);
  // The text comes back to the first computer without a reload, so the exchange works in both
  // directions.
  await textOnBoard(mina, 'wall').waitFor();

  await button(mina, '공유').click();
  // Nobody else can open the board yet.
  expect(await mina.getByRole('switch').isChecked()).toBe(false);
  await mina.getByRole('combobox').fill('jun@');
  await mina.getByRole('option', { name: /박준/ }).waitFor();
  await mina.keyboard.press('Enter');
  await button(jun, /받은 초대 1개/).click();
  await button(jun, '참여하기').click();
  await jun.getByRole('link', { name: '보드 1' }).click();
  // One text came from each computer. Jun has to see both, or sharing would have used an outdated
  // state.
  await textOnBoard(jun, 'floor').waitFor();
  await textOnBoard(jun, 'wall').waitFor();
  // The mode of the existing entry has changed, and no second entry was added.
  expect(await sharingModes()).toEqual(['shared']);
  expect(await cloud.requests({ path: '/api/collaboration/solo/settle' })).not.toEqual([]);
});
