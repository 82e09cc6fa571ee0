/** The window of the tour builder, with the mouse. */
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import sharp from 'sharp';
import { beforeAll, expect, test } from 'vitest';
import { makeTestFolder } from '../src/desktop/testFolders.ts';
import { type Program, signUp, startProgram } from './support/program.ts';

const folder = makeTestFolder('tarvexbrd-panoramas');
/**
 * The file names are also the names that the tests look for later: `Hall.png` becomes the scene
 * "Hall".
 */
const fileOf = (name: string) => join(folder, `${name}.png`);

/**
 * Both tests share the program and the window. The second test goes on with the tour that the
 * first one leaves open, so they can't be run in another order.
 */
let program: Program;
let page: Page;

beforeAll(async () => {
  const colors = { Hall: '#804020', Kitchen: '#208040', Evening: '#101030', Plan: '#f0f0f0' };
  for (const [name, background] of Object.entries(colors)) {
    // 256 by 128 is the 2:1 shape of a full panorama. One flat colour each is enough, because the
    // tests find everything by its name.
    await sharp({ create: { width: 256, height: 128, channels: 3, background } }).toFile(fileOf(name));
  }
  program = await startProgram();
  await signUp(program, { email: 'ann@example.com', password: 'correct horse 1' });
  page = await openBuilder();
});

/**
 * Used at the start and again after the window was closed. The button is in the main window, but
 * the builder is a window of its own, so the result is a different page.
 */
async function openBuilder(): Promise<Page> {
  const main = await program.page('main');
  await main.getByRole('button', { name: 'VR 투어' }).click();
  return program.page('vrBuilder');
}

async function choose(button: Locator, ...names: string[]): Promise<void> {
  // The wait for the file chooser begins before the click. The other way round, the event could
  // pass before anybody listens.
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), button.click()]);
  await chooser.setFiles(names.map(fileOf));
}

/**
 * Reads `page` at each call, so it works in the new window, too, after `page` is replaced. Without
 * `exact`, "Kitchen" would also find "Kitchen 메뉴".
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
/**
 * Looks only inside the settings, because buttons elsewhere in the window may have the same name.
 */
const panel = (name: string) =>
  page.getByRole('complementary', { name: '설정' }).getByRole('button', { name, exact: true });

/** Clicks on the panorama at fractions of its width and height. */
async function pressPanorama(x: number, y: number): Promise<void> {
  // For a box at 200, 100 with a size of 1000 by 500, the fractions 0.6 and 0.6 give the point
  // 800, 400.
  const box = await page.getByRole('main').locator('[data-shown]').boundingBox();
  if (!box) throw new Error('No panorama is shown');
  await page.mouse.click(box.x + x * box.width, box.y + y * box.height);
}

test('builds a tour, walks through it, and reopens it unchanged', async () => {
  await button('새 투어').click();
  await choose(button('파노라마 추가').first(), 'Hall', 'Kitchen');
  await button('Kitchen').waitFor();
  await page.getByRole('main').locator('[data-shown]').waitFor();

  await button('이동').click();
  // Places a hotspot that leads to another scene. The same fractions are used again after the
  // redo, to hit the same spot.
  await pressPanorama(0.6, 0.6);
  const target = page.getByRole('combobox', { name: '이동할 장면' });
  await expect.poll(() => target.inputValue(), { message: 'the only other scene' }).toBe('Kitchen');
  // Escape only closes the list. The list keeps the focus, but undo must still work.
  await target.click();
  await page.keyboard.press('Escape');
  expect(await target.inputValue()).toBe('Kitchen');
  // The field for the target belongs to the selected hotspot, so it disappears when undo takes the
  // hotspot away.
  await page.keyboard.press('Control+z');
  await target.waitFor({ state: 'detached' });
  // The hotspot must come back, because the preview below goes to the Kitchen through it.
  await page.keyboard.press('Control+y');
  await pressPanorama(0.6, 0.6);

  // The scene has the focus, so the next button takes it. It must not keep it after the click on the panorama.
  await button('Hall 시작 장면').click();
  await button('정보').click();
  await pressPanorama(0.3, 0.4);
  // If the button still had the focus, Space would press it again and `aria-pressed` would become
  // true.
  await page.keyboard.press('Space');
  expect(await button('정보').getAttribute('aria-pressed')).toBe('false');
  await page.getByRole('textbox', { name: '제목' }).click();
  // The wrong last letter is intended. After the click on the label, Backspace and "n" turn it
  // into "Curtain" only if the keys reach the title again. The preview looks for the corrected
  // name.
  await page.keyboard.type('Curtaim');
  await page.locator('label', { hasText: '이름표 표시' }).click();
  await page.keyboard.press('Backspace');
  await page.keyboard.type('n');
  await page.getByRole('textbox', { name: '설명' }).click();
  await page.keyboard.type('Linen ');
  // Without a selection, the size is for the text that is typed next.
  await page.getByRole('combobox', { name: '글자 크기' }).selectOption('20');
  // Looks like markup but must stay plain text. The preview below expects to read exactly these
  // characters after "Linen".
  await page.keyboard.type('<img src=x>');
  // Only the text typed after the choice of the size is in a `span`; "Linen " was typed before it.
  const sized = page.getByRole('textbox', { name: '설명' }).locator('span');
  expect(await sized.evaluate((text) => getComputedStyle(text).fontSize)).toBe('20px');

  // A scene gets the focus after its menu was closed or it was renamed, so Delete must not remove the selected hotspot.
  await pressPanorama(0.3, 0.4);
  await button('Kitchen 메뉴').click();
  await page.locator('[role="menu"]:focus-within').waitFor();
  await page.keyboard.press('Escape');
  await page.keyboard.press('Delete');
  // This button exists only if Delete asked about the scene. If Delete had removed the hotspot at
  // once, the click would wait in vain.
  await button('취소').click();
  await button('Kitchen').click({ button: 'right' });
  await page.getByRole('menuitem', { name: '이름 바꾸기' }).click();
  await page.keyboard.press('Enter');
  // The focus returns some time after the renaming ends, so Delete has to wait for it.
  await expect.poll(() => button('Kitchen').evaluate((scene) => scene === document.activeElement)).toBe(true);
  await page.keyboard.press('Delete');
  await button('취소').click();

  // Escape only closes the menu, and the hotspot stays selected.
  await button('내보내기').click();
  await page.getByRole('menu').waitFor();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Escape');
  await page.getByRole('menu').waitFor({ state: 'detached' });
  // The title field is there only while the hotspot is selected, so its count tells whether the
  // selection survived.
  expect(await page.getByRole('textbox', { name: '제목' }).count()).toBe(1);

  await panel('도면').click();
  await choose(button('도면 추가'), 'Plan');
  await page.getByRole('img', { name: 'Plan' }).click({ position: { x: 40, y: 40 } });

  await panel('옵션').click();
  // Two options, but only the second one gets a name and a panorama. The first stays empty on
  // purpose, and the preview must leave it out.
  await button('선택 옵션 추가').click();
  await button('켜고 끄는 옵션 추가').click();
  // No click before it: the name field of the new option must already have the focus. The next
  // buttons are found by this name.
  await page.keyboard.type('Evening');
  await panel('장면').click();
  await choose(button('Evening 파노라마 선택'), 'Evening');
  // The button for removal appears once the panorama is in place, so the test doesn't go on too
  // early.
  await button('Evening 파노라마 제거').waitFor();

  await panel('뷰어').click();
  await page.getByRole('textbox', { name: '표시 제목' }).fill('River House');

  await button('옆에서 떼어 내기').click();
  const floating = page.getByRole('region', { name: '뷰어', exact: true });
  const leftEdge = async () => (await floating.boundingBox())?.x ?? 0;
  const before = await leftEdge();
  const grip = await floating.getByRole('heading', { name: '뷰어' }).boundingBox();
  // Takes the heading 5 pixels inside its corner and drags it from +5 to -95, which is 100 pixels
  // to the left. A panel at 800 must end at 700. The steps between make it a drag and not one
  // jump.
  await page.mouse.move((grip?.x ?? 0) + 5, (grip?.y ?? 0) + 5);
  await page.mouse.down();
  await page.mouse.move((grip?.x ?? 0) - 95, (grip?.y ?? 0) + 5, { steps: 3 });
  await page.mouse.up();
  await expect.poll(leftEdge).toBe(before - 100);
  await button('옆에 고정').click();

  await button('미리보기').click();
  const preview = page.getByRole('region', { name: '투어 미리보기' });
  await preview.getByRole('heading', { name: 'River House' }).waitFor();
  await preview.locator('[data-shown]:focus').waitFor();
  await preview.getByRole('button', { name: '둘러보기' }).click();
  await preview.getByRole('button', { name: 'Curtain' }).click();
  await preview.getByRole('dialog', { name: 'Curtain' }).getByText('Linen <img src=x>').waitFor();
  // Closes only the dialog. The preview must stay open for the next steps.
  await page.keyboard.press('Escape');

  // Clicks that follow while the view is still turning count, too: 90° hide the hotspot, but 30° don't.
  const clickThreeTimes = (name: string) =>
    preview.getByRole('button', { name }).evaluate((turn) => {
      for (let count = 0; count < 3; count += 1) (turn as HTMLElement).click();
    });
  await clickThreeTimes('오른쪽으로');
  await preview.getByRole('button', { name: 'Curtain' }).waitFor({ state: 'hidden' });
  // As many turns back as before, so the view ends where it began and the hotspot is visible
  // again.
  await clickThreeTimes('왼쪽으로');
  await preview.getByRole('button', { name: 'Curtain' }).waitFor();

  const options = preview.getByRole('group', { name: '옵션' }).getByRole('button');
  expect(await options.allInnerTexts(), 'without the option that has no panoramas').toEqual(['Evening']);
  // Works only with exactly one option, because Playwright refuses to click when a locator finds
  // several elements.
  await options.click();
  await preview.getByRole('button', { name: '이동: Kitchen' }).click();
  await preview.getByRole('group', { name: 'Kitchen' }).waitFor();
  await page.keyboard.press('Escape');
  await preview.waitFor({ state: 'detached' });

  await panel('디자인').click();
  const color = page.getByRole('complementary', { name: '설정' }).getByRole('textbox').first();
  await color.selectText();
  // Typed without "#" and in small letters; the field must complete it to the usual form.
  await page.keyboard.type('12ab34');
  await expect.poll(() => color.inputValue()).toBe('#12AB34');

  // The window closes immediately and must still save the last input.
  await panel('메뉴').click();
  await button('링크 추가').click();
  await page.getByRole('textbox', { name: '링크 주소' }).fill('https://a.example/');
  // With `runBeforeUnload`, the handlers of the page run as when a user closes the window, and
  // `close` doesn't wait for the end. So the event is awaited as well, and the wait for it begins
  // first.
  await Promise.all([page.waitForEvent('close'), page.close({ runBeforeUnload: true })]);

  // From here, `button`, `panel` and `choose` work in the new window, and everything shown there
  // comes from what was saved.
  page = await openBuilder();
  await button('새 VR 투어').click();
  await page.getByRole('main').getByRole('button', { name: '이동: Kitchen' }).waitFor();
  const curtain = page.getByRole('main').getByRole('button', { name: 'Curtain' });
  await curtain.click();
  const xOf = async () => (await curtain.boundingBox())?.x ?? 0;
  // Measured after the click and before the key, so that only the movement by the key counts.
  const clickedAt = await xOf();
  await page.keyboard.press('ArrowRight');
  await expect.poll(xOf, { message: 'the arrow keys move a clicked hotspot' }).toBeGreaterThan(clickedAt);

  await panel('메뉴').click();
  expect(await page.getByRole('textbox', { name: '링크 주소' }).inputValue()).toBe('https://a.example/');
});

// Needs the tour and the account of the test before.
test('publishes a copy of a personal tour on the page of a team', async () => {
  const { user } = await program.invoke('auth:get-session');
  const userId = String(user?.id);
  const team = await program.invoke('team-organization:create-organization', {
    expectedUserId: userId,
    expectedAccountScope: { userId, generation: 1 },
    requestId: crypto.randomUUID(),
    name: 'Studio',
  });
  // Shows the program's own message when the team can't be made, instead of a failure further
  // down.
  if (!team.success) throw new Error(team.error);

  await button('공개하기').click();
  await page.getByRole('combobox', { name: '공개 위치' }).click();
  await page.getByRole('option', { name: 'Studio 팀 페이지' }).click();
  // A personal tour is first copied to the team. Publishing then starts again with the same
  // button, now for the copy.
  await button('팀에 복사').click();
  await page.getByText('팀에 복사본을 만들었어요').waitFor();
  await button('공개하기').click();
  // The button behind the dialog has the same name, so the search is limited to the dialog.
  await page.getByRole('dialog').getByRole('button', { name: '공개하기' }).click();
  await button('링크 복사').waitFor();
  const pages = await program.invoke('vr-builder:published-pages', { organizationId: team.organizationId });
  // Exactly one page may belong to the team, because the lengths of the arrays are compared, too.
  expect(pages).toMatchObject({ pages: [{ organizationId: team.organizationId }] });
});
