/** Invite links work for people who have no account yet, and a revoked link shows a message. */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { type LocalCloud, launchProgram, signUp } from './support/program.ts';
import { button, openCloud, openProgram, openProgramFor, textOnBoard, writeOnBoard } from './support/screens.ts';

/**
 * Invites an address through the page, takes the link from the mail in the outbox and returns it
 * in the form that the program accepts as an argument.
 */
async function createLink(cloud: LocalCloud, page: Page, email: string): Promise<string> {
  await page.getByRole('textbox', { name: '초대할 사람의 이메일' }).fill(email);
  await button(page, '링크 보내기').click();
  // The cancel button for this address appears once the invitation is listed, so the outbox is
  // read only after that.
  await button(page, `${email} 초대 링크 취소`).waitFor();
  const [mail] = await cloud.sql<{ link: string }>('select link from local_cloud.outbox where to_address = $1', [
    email,
  ]);
  // The token is the part after the hash sign, so a link ending in "#abc" gives "abc". A fragment
  // is not sent with a request, so the fetched page can be checked only for the start of the
  // program link.
  const token = new URL(mail?.link ?? '').hash.slice(1);
  const landingPage = await (await fetch(String(mail?.link))).text();
  expect(landingPage).toContain('tarvexboard://invite/');
  return `tarvexboard://invite/${token}`;
}

test('keeps an invite link while its user signs up, and then opens the board', async () => {
  const cloud = await openCloud();
  const [, mina] = await openProgramFor(cloud, { account: 'mina', displayName: '미나' });
  await button(mina, '새 프로젝트').first().click();
  await button(mina, '공유').waitFor();
  await writeOnBoard(mina, 'lobby', 500, 300);
  await textOnBoard(mina, 'lobby').waitFor();
  await button(mina, '공유').click();
  await button(mina, '링크로 초대하기').click();
  const link = await createLink(cloud, mina, 'jun@example.com');
  const revoked = await createLink(cloud, mina, 'revoked@example.com');

  // The program starts with the link while nobody is signed in. The join button after the sign-up
  // shows that the link was kept in the meantime.
  const [program, jun] = await openProgram({ cloud, args: [link] });
  await jun.getByText('초대받은 이메일로 로그인하거나 가입하면 초대가 열려요.').waitFor();
  await signUp(program, { email: 'jun@example.com', password: 'correct horse 1' });
  await button(jun, '참여하기').click();
  await jun.getByRole('link', { name: '보드 1' }).click();
  await textOnBoard(jun, 'lobby').waitFor();
  // People keep the email and use its link again.
  await (await launchProgram({ cloud, profile: program.profile, args: [link] })).exited;
  // The launch above used the same profile and exited, so the button appears in the window that
  // was already open. An invitation that was accepted before offers to open the board instead of
  // joining it.
  await button(jun, '열기').click();
  await jun.getByRole('link', { name: '보드 1' }).waitFor();

  await button(mina, 'revoked@example.com 초대 링크 취소').click();
  // The button disappears when the invitation has left the list. Waiting for this keeps the launch
  // below from using the link before it is revoked.
  await button(mina, 'revoked@example.com 초대 링크 취소').waitFor({ state: 'detached' });
  // This link was created while it was still valid and is opened only now, by the same account
  // that accepted the other one.
  await (await launchProgram({ cloud, profile: program.profile, args: [revoked] })).exited;
  await jun.getByText('취소된 초대예요. 미나 님에게 문의해 주세요.').waitFor();
});
