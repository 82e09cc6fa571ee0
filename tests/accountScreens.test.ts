/** The screens of an account, from signing up to deleting it. */
import { afterEach, expect, test, vi } from 'vitest';
import { type Program, signUp, startProgram } from './support/program.ts';
import { button } from './support/screens.ts';
import { newestMail } from './support/signInProcess.ts';

const EMAIL = 'haneul@example.com';
const PASSWORD = 'correct horse 1';
const NEW_PASSWORD = 'battery staple 2';

let program: Program;
// Runs after a failed test too, so no program is left running. The variable is still empty if the
// very first start fails.
afterEach(() => program?.kill());

// One long story on a single account. Each step needs the state that the previous ones left
// behind, such as the changed name and password, so steps can't be reordered freely.
test('leads an account from the confirmation mail to its deletion', async () => {
  program = await startProgram();
  const page = await program.page('main');
  // Waits until the text is visible, and fails by timeout if it never appears.
  const says = (text: string) => page.getByText(text).first().waitFor();

  await button(page, '계정 만들기').click();
  await page.getByLabel('이메일').fill(EMAIL);
  await page.getByLabel('비밀번호', { exact: true }).fill(PASSWORD);
  await page.locator('button[type=submit]').click();
  await says('이메일을 확인해 주세요');
  await button(page, '보낸 메일 열기').click();
  await says('브라우저에서 열려요.');
  // `opened` has no entry until the program has opened something. The rejection turns this into
  // another attempt of `waitFor` instead of a result of undefined.
  const outbox = await vi.waitFor(async () => (await program.opened()).at(-1)?.target ?? Promise.reject(), {
    timeout: 240_000,
  });
  expect(await (await fetch(outbox)).text()).toContain(EMAIL);
  // The browser stays on the confirmation page, and the program continues by itself.
  await fetch((await newestMail(program.cloud, EMAIL)).link);
  await says('어떤 일을 하시나요?');
  await button(page, '학생').click();
  await button(page, '다음').click();
  await says('무엇을 하고 싶으세요?');
  await button(page, '건너뛰기').click();

  // The label of the account button contains the current name. This is the email address until a
  // display name has been saved.
  const openSettings = async (name: string) => {
    await button(page, `계정: ${name}`).click();
    await page.getByText('계정 설정').click();
  };
  await openSettings(EMAIL);
  await page.getByLabel('이름', { exact: true }).fill('김하늘');
  await button(page, '저장').click();
  await button(page, '계정: 김하늘').waitFor();
  await button(page, '비밀번호 변경').click();
  await page.getByLabel('현재 비밀번호', { exact: true }).fill('wrong');
  await page.getByLabel('새 비밀번호', { exact: true }).fill(NEW_PASSWORD);
  await button(page, '변경').click();
  await says('현재 비밀번호가 맞지 않아요.');
  // A wrong current password must not clear the new one, or the user would have to type it again.
  expect(await page.getByLabel('새 비밀번호', { exact: true }).inputValue()).toBe(NEW_PASSWORD);
  // Enters all but the last character, shows the password and types the rest with the keyboard.
  // This only works if the focus goes back to the field with the cursor at the end. Otherwise the
  // "1" would be lost and the change refused.
  await page.getByLabel('현재 비밀번호', { exact: true }).fill(PASSWORD.slice(0, -1));
  await page.getByRole('dialog').getByRole('button', { name: '비밀번호 표시' }).first().click();
  await page.keyboard.type(PASSWORD.slice(-1));
  await button(page, '변경').click();
  await says('비밀번호를 변경했어요.');

  // The server ends the session while the user is typing.
  await page.getByLabel('이름', { exact: true }).fill('아직 저장하지 않은 이름');
  await program.cloud.sql('delete from auth.sessions');
  // Calls the program directly instead of clicking, so the ended session comes to light while the
  // form stays as it is.
  await program.invoke('help-guide:get');
  await says('다시 로그인해 주세요');
  // The password was changed above, so the old one would no longer work here.
  await page.getByRole('dialog').getByLabel('비밀번호', { exact: true }).fill(NEW_PASSWORD);
  await page.getByRole('dialog').locator('button[type=submit]').click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  expect(await page.getByLabel('이름', { exact: true }).inputValue()).toBe('아직 저장하지 않은 이름');

  await page.getByRole('tab', { name: '문의' }).click();
  await button(page, '문의하기').click();
  await page.getByLabel('제목').fill('그림이 보이지 않아요');
  await page.getByLabel('내용').fill('어제부터 그래요.');
  // The text stays while the user looks up the version of the program.
  await page.getByRole('tab', { name: '설정' }).click();
  await page.getByRole('tab', { name: '문의' }).click();
  await button(page, '보내기').click();
  await says('어제부터 그래요.');
  // Answers as the support team would, directly in the database. The statement adds a reply to
  // every inquiry, which is fine as the test has created just one.
  await program.cloud.sql(
    `insert into api.support_messages (inquiry_id, request_key, author_kind, body)
     select id, gen_random_uuid(), 'admin', '확인해 볼게요.' from api.support_inquiries`,
  );
  await button(page, '문의 목록').click();
  await page.getByRole('button', { name: /그림이 보이지 않아요/ }).click();
  await says('확인해 볼게요.');
  // Sends the same text twice. Both messages have to appear, so an equal text isn't taken for a
  // repeated request. The poll also makes the second round wait for the first message.
  for (const count of [1, 2]) {
    await page.getByLabel('추가 문의').fill('고마워요.');
    await button(page, '보내기').click();
    await expect.poll(() => page.getByText('고마워요.').count()).toBe(count);
  }

  await page.getByRole('tab', { name: '설정' }).click();
  await button(page, '로그아웃').click();
  await page.getByLabel('이메일').waitFor();
  // The address of the account that signed out must not remain in the form.
  expect(await page.getByLabel('이메일').inputValue()).toBe('');
  await page.getByLabel('이메일').fill(EMAIL);
  await page.getByLabel('비밀번호', { exact: true }).fill(NEW_PASSWORD);
  await page.locator('button[type=submit]').click();

  await openSettings('김하늘');
  await button(page, '계정 삭제').click();
  await page.getByLabel(/DELETE MY ACCOUNT/).fill('DELETE MY ACCOUNT');
  // The button that opened this step has the same name, so the last match is the one that
  // confirms.
  await button(page, '계정 삭제').last().click();
  await says('계정을 삭제했어요.');
  await page.getByLabel('이메일').waitFor();
  // A deleted account is simply signed out. `reauthRequired` would ask for a sign-in that can't
  // succeed anymore.
  expect(await program.invoke('auth:get-session')).toMatchObject({ session: null, reauthRequired: null });
});

test('keeps edits that were made while signed out and saves them after signing in', async () => {
  program = await startProgram();
  const page = await program.page('main');
  // Places a sticker at the given x, types the text and clicks further down to leave it. Different
  // x values keep the two stickers apart.
  const write = async (text: string, x: number) => {
    await page.getByRole('button', { name: /^(Sticker|스티커)$/ }).click();
    await page.mouse.click(x, 400);
    await page.keyboard.type(text);
    await page.mouse.click(x, 700);
  };
  // Counts only requests that were answered with 200, so a refused attempt to save isn't taken for
  // a saved text.
  const reachedServer = async (text: string) => {
    const saves = await program.cloud.requests({ path: '/rest/v1/rpc/' });
    return saves.some(({ body, status }) => status === 200 && JSON.stringify(body).includes(text));
  };
  const wait = { timeout: 240_000, interval: 200 };

  await signUp(program, { email: EMAIL, password: PASSWORD });
  await page
    .getByRole('button', { name: /^(New project|새 프로젝트)$/ })
    .first()
    .click();
  await write('before', 400);
  // The first text has to be saved before the session is deleted. This shows that saving worked
  // until then.
  await vi.waitFor(async () => expect(await reachedServer('before')).toBe(true), wait);
  // Delay the server until the text is typed. Otherwise the sign-in dialog would get the remaining keys.
  await program.cloud.fault({ path: '/', effect: 'delay', ms: 240_000, times: 1_000_000 });
  await program.cloud.sql('delete from auth.sessions');
  await write('meanwhile', 800);
  await program.cloud.clearFaults();
  const dialog = page.getByRole('dialog');
  await dialog.locator('input[type=password]').fill(PASSWORD);
  // The edit was made without a valid session, so it must not be on the server before the sign-in.
  expect(await reachedServer('meanwhile')).toBe(false);
  await dialog.locator('button[type=submit]').click();
  await vi.waitFor(async () => expect(await reachedServer('meanwhile')).toBe(true), wait);
  expect(await page.getByText('meanwhile').count()).toBeGreaterThan(0);
});
