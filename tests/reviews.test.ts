/**
 * Two people review a project on its board: one adds a comment, the other replies with a photo, and both see each
 * other's pointers.
 */
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { beforeAll, expect, test } from 'vitest';
import type { LocalCloud } from './support/program.ts';
import { button, openCloud, openProgramFor, textOnBoard, writeOnBoard } from './support/screens.ts';

/**
 * The tests share this cloud and both pages and depend on their order: several start with the
 * board, thread or open text field that the test before has left.
 */
let cloud: LocalCloud;
let mina: Page;
let jun: Page;

beforeAll(async () => {
  cloud = await openCloud();
  // Each call returns a pair of which only the page is kept. Both programs start at the same time.
  [[, mina], [, jun]] = await Promise.all([
    openProgramFor(cloud, { account: 'mina', displayName: '미나' }),
    openProgramFor(cloud, { account: 'jun', displayName: '박준' }),
  ]);
});

/**
 * Needs Mina on a board of her project and leaves Jun on its first board. Jun must have no other
 * open invitation, because the name of his button contains the number 1.
 */
async function shareWithJun(): Promise<void> {
  await button(mina, '공유').click();
  await mina.getByRole('combobox').fill('jun@');
  // Enter chooses the suggested person, so the suggestion has to be there first.
  await mina.getByRole('option', { name: /박준/ }).waitFor();
  await mina.keyboard.press('Enter');
  await button(jun, /받은 초대 1개/).click();
  // The sharing dialog has to be gone, because the tests continue with single-key shortcuts on
  // Mina's board.
  await mina.keyboard.press('Escape');
  await mina.keyboard.press('Escape');
  await button(jun, '참여하기').click();
  await jun.getByRole('link', { name: '보드 1' }).click();
}

test('adds a comment, a reply with a photo and its resolution, and shows them to both immediately', async () => {
  await button(mina, '새 프로젝트').first().click();
  await button(mina, '공유').waitFor();
  await mina.keyboard.press('t');
  await mina.mouse.click(500, 300);
  await mina.keyboard.type('wall');
  await mina.keyboard.press('Escape');
  await mina.keyboard.press('Escape');
  await shareWithJun();
  await jun.locator('[data-board-canvas]').getByText('wall', { exact: true }).waitFor();

  await mina.keyboard.press('c');
  await mina.mouse.click(500, 300);
  // The line break presses Enter, which sends the comment.
  await mina.keyboard.type('Oak or walnut?\n');
  // The number is part of the name, so this also waits until Jun's program counts one new comment.
  await button(jun, '새 댓글 1개').click();
  await button(jun, '미나 님의 댓글: Oak or walnut?').click();
  await jun.getByRole('textbox', { name: '답글을 적어 주세요' }).fill('Like this one');
  const photo = await sharp({ create: { width: 300, height: 200, channels: 3, background: '#8a5a30' } })
    .png()
    .toBuffer();
  await jun.locator('input[type=file]').setInputFiles({ name: 'oak.png', mimeType: 'image/png', buffer: photo });
  // Closing the thread keeps the unsent reply with its photo.
  await jun.getByRole('region', { name: '댓글' }).getByRole('button', { name: '닫기' }).click();
  await button(jun, '미나 님의 댓글: Oak or walnut?').click();
  // Nothing was filled in again after reopening, so the text and the photo that Mina receives can
  // only come from the kept draft.
  await button(jun, '보내기').click();

  await button(mina, '새 댓글 1개').click();
  await button(mina, '미나 님의 댓글: Oak or walnut?').click();
  await mina.getByText('Like this one').waitFor();
  await button(mina, '사진 크게 보기').locator('img').waitFor();

  await jun.mouse.move(700, 600);
  await jun.mouse.move(720, 610);
  await mina.locator('[data-review-pointer]').getByText('박준').waitFor();
  // The name appears in the thread and at one pointer only.
  await expect.poll(() => mina.getByText('박준', { exact: true }).count()).toBe(2);

  await button(mina, '해결').click();
  await jun.getByText('해결됨 1').waitFor();
  // Reopening is checked on Mina's screen, where the button to resolve returns. It also leaves one
  // open conversation for the count in the project list at the end.
  await button(jun, '다시 열기').click();
  await button(mina, '해결').waitFor();
  // The thread and the list of comments have the same name and both have a close button. Only
  // their roles, `region` and `complementary`, tell them apart.
  await jun.getByRole('complementary', { name: '댓글' }).getByRole('button', { name: '닫기' }).click();

  await mina.locator('#topnav-brand').click();
  await mina.getByRole('img', { name: '진행 중인 댓글 1개' }).waitFor();
});

test('keeps a comment on its item when that is cut and pasted', async () => {
  await button(mina, '새 프로젝트').first().click();
  await button(mina, '공유').waitFor();
  await writeOnBoard(mina, 'wall', 500, 300);
  await mina.keyboard.press('c');
  // The click hits the text written at (500, 300), so the comment belongs to that item and not to
  // a place on the board.
  await mina.mouse.click(510, 300);
  await mina.keyboard.type('Oak or walnut?\n');
  // A locator searches again at each use, so this one finds the pin before the cut, after the
  // paste and on the second board.
  const pin = button(mina, '미나 님의 댓글: Oak or walnut?');
  await pin.waitFor();
  await mina.keyboard.press('Escape');
  await mina.mouse.click(510, 300);
  await mina.keyboard.press('Control+x');
  // Without this wait, the pin from before the cut could satisfy the check after the paste.
  await pin.waitFor({ state: 'detached' });
  await mina.keyboard.press('Control+v');
  await textOnBoard(mina, 'wall').waitFor();
  await pin.waitFor();

  // The item moves to another board while a colleague has the first one open.
  await shareWithJun();
  await textOnBoard(jun, 'wall').waitFor();
  // `force` skips the check whether something else, such as the pin, covers the text.
  await textOnBoard(mina, 'wall').click({ force: true });
  await mina.keyboard.press('Control+x');
  await textOnBoard(jun, 'wall').waitFor({ state: 'detached' });
  await button(mina, '이 프로젝트의 보드').click();
  await mina.getByRole('menuitem', { name: '새 보드' }).click();
  // The new board must be open before the paste, or the item would return to the first one.
  await button(mina, '이 프로젝트의 보드').filter({ hasText: '보드 2' }).waitFor();
  await mina.keyboard.press('Control+v');
  await pin.waitFor();
  // Jun is still on the first board. He finds the comment in the list and follows it to the second
  // board, and the next test continues with this open thread.
  await button(jun, '새 댓글 1개').click();
  await jun.getByText('Oak or walnut?').click();
  await button(jun, '보드로 이동').click();
  await textOnBoard(jun, 'wall').waitFor();
});

test('keeps a reply as a new comment when somebody deletes the thread meanwhile', async () => {
  await jun.getByRole('textbox', { name: '답글을 적어 주세요' }).fill('Walnut');
  await button(mina, '미나 님의 댓글: Oak or walnut?').click();
  await button(mina, '댓글 메뉴').click();
  await mina.getByRole('menuitem', { name: '대화 삭제' }).click();
  // The confirmation repeats the name of the menu item, so the last match is the button that
  // really deletes.
  await button(mina, '대화 삭제').last().click();
  await jun.getByText('그사이 삭제된 댓글이에요.').waitFor();
  // Typing goes to whatever has the focus, unlike `fill`. The comment `Walnut or oak` therefore
  // proves that the field kept both its text and the focus when the thread disappeared.
  await jun.keyboard.type(' or oak');
  await button(jun, '보내기').click();
  await button(mina, '박준 님의 댓글: Walnut or oak').waitFor();
});

test('keeps the text field of a reply when somebody resolves the thread meanwhile', async () => {
  await button(jun, '박준 님의 댓글: Walnut or oak').click();
  await button(mina, '박준 님의 댓글: Walnut or oak').click();
  await jun.getByRole('textbox', { name: '답글을 적어 주세요' }).click();
  await jun.keyboard.type('Is it ');
  await button(mina, '해결').click();
  await button(jun, '다시 열기').waitFor();
  // Enter must not send into a resolved thread. The text stays in the field, and after reopening,
  // the button sends `Is it big?` as a whole.
  await jun.keyboard.type('big?\n');
  await jun.getByText('해결된 대화예요').waitFor();
  await button(jun, '다시 열기').click();
  await button(jun, '해결').waitFor();
  await button(jun, '보내기').click();
  await mina.getByText('Is it big?').waitFor();
  // Both threads are closed so that the next test can use keyboard shortcuts on the board.
  await jun.keyboard.press('Escape');
  await mina.keyboard.press('Escape');
});

test('keeps a new comment open when somebody deletes its item meanwhile', async () => {
  await writeOnBoard(mina, 'lamp', 700, 500);
  await textOnBoard(jun, 'lamp').waitFor();
  await jun.keyboard.press('c');
  await textOnBoard(jun, 'lamp').click({ force: true });
  await jun.keyboard.type('Is it ');
  await textOnBoard(mina, 'lamp').click({ force: true });
  await mina.keyboard.press('Delete');
  await textOnBoard(jun, 'lamp').waitFor({ state: 'detached' });
  // Mina has deleted the lamp in the middle of the sentence. The second half must still reach the
  // field, and the comment is sent although its item is gone.
  await jun.keyboard.type('brass?\n');
  await button(mina, '박준 님의 댓글: Is it brass?').waitFor();
});

test('sends comments that are written while others are on their way', async () => {
  // Describes a fault that holds back one database procedure for a second, long enough to write
  // the next comment before the previous one is stored.
  const server = (procedure: string) => ({ path: `/rest/v1/rpc/${procedure}`, effect: 'delay' as const, ms: 1_000 });
  await cloud.fault(server('create_board_review_thread'));
  await cloud.fault(server('add_board_review_comment'));
  for (const [index, text] of ['Which door?', 'Which sink?'].entries()) {
    await mina.keyboard.press('c');
    await mina.mouse.click(300 + index * 200, 700);
    await mina.keyboard.type(`${text}\n`);
  }
  await button(mina, '미나 님의 댓글: Which door?').waitFor();
  await button(mina, '미나 님의 댓글: Which sink?').click();
  // Typing key by key turns each line break into an Enter, so `Or white` is written while `Steel`
  // is still on its way.
  await mina.getByRole('textbox', { name: '답글을 적어 주세요' }).pressSequentially('Steel\nOr white\n');
  // The paragraph is a sent comment. Without that condition, the same words in the text field
  // would also match.
  await mina.getByText('Or white', { exact: true }).and(mina.locator('p')).waitFor();
  await mina.getByText('Steel', { exact: true }).and(mina.locator('p')).waitFor();
  await cloud.clearFaults();
});

// Each row names a text to put on the board, the button that opens a panel, a control inside it
// and the label of its text field. The first row needs the thread from the previous test.
test.each([
  ['a reply', '미나 님의 댓글: Which door?', '해결', '답글을 적어 주세요'],
  ['an AI prompt', 'AI 생성', '만든 이미지', '장면 설명'],
])('empties %s instead of the board after a click on one of its controls', async (name, opener, control, label) => {
  await mina.keyboard.press('Escape');
  // This item is the bait: if Control+A and Backspace reached the board instead of the field, they
  // would delete it.
  await writeOnBoard(mina, name, 900, 300);
  await button(mina, opener).click();
  const field = mina.getByRole('textbox', { name: label });
  // The keyboard types into the focused element, so the field must have the focus first.
  await field.and(mina.locator(':focus')).waitFor();
  await mina.keyboard.type('oak');
  await button(mina, control).click();
  await mina.keyboard.press('Control+a');
  await mina.keyboard.press('Backspace');
  await expect.poll(() => field.inputValue()).toBe('');
  expect(await textOnBoard(mina, name).count()).toBe(1);
  await mina.keyboard.press('Escape');
});
