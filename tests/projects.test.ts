/**
 * Projects and their boards, with mouse and keyboard: everything is kept after a kill and appears on another computer.
 */
import type { Page } from 'playwright-core';
import { expect, it } from 'vitest';
import { type LocalCloud, signIn, signUp } from './support/program.ts';
import { openCloud, openProgram, switchToEnglish } from './support/screens.ts';

/**
 * Each test signs this account up anew, so each needs a cloud in which the address is not taken
 * yet.
 */
const ACCOUNT = { email: 'mina@example.com', password: 'correct horse 1' };

/**
 * The height is fixed, so stickers on one board need clearly different `x` values, or the second
 * click would hit the first sticker. Escape ends the typing.
 */
async function putSticker(page: Page, text: string, x: number): Promise<void> {
  await page.getByRole('button', { name: 'Sticker' }).click();
  await page.mouse.click(x, 450);
  await page.keyboard.type(text);
  await page.keyboard.press('Escape');
}

async function retypeSticker(page: Page, text: string, newText: string): Promise<void> {
  // `force` skips Playwright's checks that the element can receive the click. The exact match
  // keeps a longer text that contains this one from being opened instead.
  await page.getByText(text, { exact: true }).dblclick({ force: true });
  await page.keyboard.press('ControlOrMeta+A');
  await page.keyboard.type(newText);
  await page.keyboard.press('Escape');
}

/**
 * The exact name keeps `Kitchen` from also matching `Kitchen copy`. The locator searches again at
 * each use, so it can wait for an item to appear or to vanish.
 */
const projectOf = (page: Page, name: string) =>
  page.getByRole('listitem').filter({ has: page.getByRole('link', { name, exact: true }) });

it('keeps a project that was renamed, copied, deleted and restored', async () => {
  const cloud = await openCloud();
  const [first, page] = await openProgram({ cloud });
  await signUp(first, ACCOUNT);
  await switchToEnglish(page);

  await page.getByRole('button', { name: 'New project' }).first().click();
  await putSticker(page, 'Oak floor', 700);
  // Saving runs in the background, so the server is polled. The whole result is compared, which
  // would also reveal an unexpected second project.
  await expect.poll(() => textsAtServer(cloud)).toEqual({ 'New project': ['Oak floor'] });
  await page.getByRole('button', { name: 'Home' }).click();

  await page.getByRole('link', { name: 'New project', exact: true }).focus();
  await page.keyboard.press('F2');
  await page.keyboard.type('Kitchen');
  await page.keyboard.press('Enter');
  const kitchen = projectOf(page, 'Kitchen');
  await kitchen.hover();
  await kitchen.getByRole('button', { name: 'Add to favorites' }).click();
  await kitchen.click({ button: 'right' });
  // The server creates the copy, but its response is lost. The program then repeats the request.
  await cloud.fault({ path: '/rest/v1/rpc/rpc_project_duplicate', effect: 'drop-answer', times: 1 });
  await page.getByRole('menuitem', { name: 'Duplicate' }).click();
  await page.getByText('Project duplicated.').waitFor();
  // The repeated request must find the copy that the first one made. `count()` does not wait, so
  // this check has to come after the message.
  expect(await projectOf(page, 'Kitchen copy').count()).toBe(1);

  await kitchen.getByRole('link').focus();
  await page.keyboard.press('Delete');
  await kitchen.waitFor({ state: 'detached' });
  await page.getByRole('link', { name: 'Trash' }).click();
  await page.getByRole('button', { name: 'Restore' }).click();
  await page.getByText('Trash is empty').waitFor();

  // A kill leaves no chance to save anything on the way out. The same profile is opened again
  // without choosing English, so the language must have been kept too.
  await first.kill();
  const [again] = await openProgram({ profile: first.profile, cloud });
  await expectKitchen(await again.page('main'));

  // No profile is passed, so this program starts like a new computer. What it shows after signing
  // in has to come from the cloud.
  const [second, elsewhere] = await openProgram({ cloud });
  await signIn(second, ACCOUNT);
  await switchToEnglish(elsewhere);
  await expectKitchen(elsewhere);
});

it('loses no edit when the program is killed offline or closed during an edit', async () => {
  const cloud = await openCloud();
  let [first, page] = await openProgram({ cloud });
  await signUp(first, ACCOUNT);
  await switchToEnglish(page);
  await page.getByRole('button', { name: 'New project' }).first().click();
  await page.getByText('Saved').waitFor();
  // Refuses saving alone, with a count high enough to outlast the retries. The fault stays in
  // force across the kill, so the sticker cannot reach the server before `clearFaults`.
  await cloud.fault({ path: '/rest/v1/rpc/save_board_snapshot_cas', effect: 'refuse', times: 1_000 });
  await putSticker(page, 'Oak floor', 500);
  // The kill waits for this text, which shows that the program has tried to save and failed.
  await page.getByText('Offline').waitFor();
  await first.kill();

  const [again] = await openProgram({ profile: first.profile, cloud });
  page = await again.page('main');
  await page.getByRole('button', { name: 'Home' }).click();
  // Now the rest of the server is refused as well, and the reload discards what the window had in
  // memory. The sticker can then only come from the data on this computer.
  await cloud.fault({ path: '/', effect: 'refuse', times: 10_000 });
  await page.reload();
  await projectOf(page, 'New project').getByRole('link').click();
  await page.getByRole('link', { name: 'Board 1' }).click();
  await page.getByText('Oak floor').waitFor();
  await cloud.clearFaults();
  await page.getByText('Saved').waitFor();
  await putSticker(page, 'Linen', 900);
  // Quits right after typing, without waiting for `Saved`. The server is read once below, without
  // polling, so the program must have finished saving `Linen` before it exits.
  expect(await again.quit()).toBe(0);

  expect(await textsAtServer(cloud)).toEqual({ 'New project': ['Oak floor', 'Linen'] });
});

it('merges edits of two computers, and asks if both have changed the same item', async () => {
  const cloud = await openCloud();
  const [first, here] = await openProgram({ cloud });
  await signUp(first, ACCOUNT);
  await switchToEnglish(here);
  await here.getByRole('button', { name: 'New project' }).first().click();
  await here.getByText('Saved').waitFor();
  const [second, there] = await openProgram({ cloud });
  await signIn(second, ACCOUNT);
  await switchToEnglish(there);
  await projectOf(there, 'New project').getByRole('link').click();
  await there.getByRole('link', { name: 'Board 1' }).click();
  await there.getByText('Saved').waitFor();
  // A window in the background doesn't load what another computer has saved, so both save outdated versions.
  for (const page of [here, there]) {
    // The property on `document` itself hides the browser's own getter. It lasts until the page is
    // loaded again, so this test must not reload.
    await page.evaluate(() => Object.defineProperty(document, 'visibilityState', { value: 'hidden' }));
  }

  // Merging may change the order of the stickers, which doesn't matter here. Sorting removes that
  // difference, while missing or doubled texts still fail.
  const sortedTexts = async () =>
    Object.fromEntries(Object.entries(await textsAtServer(cloud)).map(([name, texts]) => [name, texts.toSorted()]));
  const expectAtServer = (texts: Record<string, string[]>) =>
    expect.poll(sortedTexts, { timeout: 240_000 }).toEqual(texts);
  const choose = (page: Page, name: string) => page.getByRole('alert').getByRole('button', { name }).click();

  await putSticker(here, 'Oak', 450);
  await expectAtServer({ 'New project': ['Oak'] });
  // This window has not loaded `Oak` when it saves `Ash`. Both must survive, and the next edit of
  // `Oak` passes without a question too, since `Ash` is a different item.
  await putSticker(there, 'Ash', 600);
  await expectAtServer({ 'New project': ['Ash', 'Oak'] });
  await retypeSticker(here, 'Oak', 'Pine');
  await expectAtServer({ 'New project': ['Ash', 'Pine'] });

  // This window still shows `Oak`, which the other has turned into `Pine`. Both changed the same
  // sticker, so the program asks. Keeping these changes replaces `Pine` with `Elm` and leaves
  // `Ash` alone.
  await retypeSticker(there, 'Oak', 'Elm');
  await choose(there, 'Keep my changes');
  await expectAtServer({ 'New project': ['Ash', 'Elm'] });

  // The roles are reversed: `Pine` is outdated here because the server has `Elm`. Taking the other
  // version discards `Fir`, so the program asks for a second confirmation.
  await retypeSticker(here, 'Pine', 'Fir');
  await choose(here, 'Use the other version');
  await here.getByRole('dialog').getByRole('button', { name: 'Discard changes' }).click();
  await here.getByText('Elm').waitFor();
  expect(await here.getByText('Fir').count()).toBe(0);

  await retypeSticker(here, 'Elm', 'Yew');
  await expectAtServer({ 'New project': ['Ash', 'Yew'] });
  // The third choice keeps both results: the original stays at `Yew`, and the new project gets
  // `Larch` along with the untouched `Ash`.
  await retypeSticker(there, 'Elm', 'Larch');
  await choose(there, 'Save as a new project');
  await expectAtServer({ 'New project': ['Ash', 'Yew'], 'New project (my version)': ['Ash', 'Larch'] });
  // The project may exist on the server before the window has opened it.
  await there.getByRole('tab', { name: 'New project (my version)', selected: true }).waitFor();
  // The original's tab must now show the server's `Yew`. The rejected `Larch` belongs to the new
  // project alone.
  await there.getByRole('tab', { name: 'New project', exact: true }).click();
  await there.getByText('Yew').waitFor();
});

it('renames a project on its own screen, and shows its pages there, on its card and in the recent work', async () => {
  const [program, page] = await openProgram({});
  await signUp(program, ACCOUNT);
  await switchToEnglish(page);
  const choose = async (menu: string, entry: string) => {
    await page.getByRole('button', { name: menu, exact: true }).click();
    await page.getByRole('menuitem', { name: entry }).click();
  };
  const rename = async (menu: string, name: string) => {
    await choose(menu, 'Rename');
    // While the menu is still open, it would receive the keystrokes instead of the name field.
    await page.getByRole('menu').waitFor({ state: 'detached' });
    await page.keyboard.type(name);
    await page.keyboard.press('Enter');
  };
  await page.getByRole('button', { name: 'New project' }).first().click();
  await page.getByText('Saved').waitFor();
  // The route follows the `#`, so `searchParams` of the address would not contain the id. The part
  // after `#/board` begins with `?`, which `URLSearchParams` skips.
  const boardId = new URLSearchParams(page.url().split('#/board')[1]).get('id');

  // A handle stays bound to this very element, whereas a locator would also accept a newly built
  // one. If the narrow layout built the board anew, `isConnected` would be false.
  const canvas = await page.locator('[data-board-canvas]').elementHandle();
  await page.setViewportSize({ width: 600, height: 900 });
  await page.getByRole('button', { name: 'Back', exact: true }).waitFor();
  expect(await canvas?.evaluate(({ isConnected }) => isConnected), 'a narrow window keeps its board').toBe(true);
  await page.setViewportSize({ width: 1400, height: 900 });

  // Both entries are made through channels instead of the screen and carry the board's id, which
  // ties them to this project on its card and in the recent work.
  await program.invoke('pages:create', { boardId, title: 'Notes' });
  await program.invoke('history:save', { entry: { type: 'UPSCALE', status: 'failed', boardId } });
  await page.getByRole('button', { name: 'Home' }).click();
  await projectOf(page, 'New project').getByRole('img', { name: '1 document' }).waitFor();
  await projectOf(page, 'New project').getByRole('link').click();
  await rename('Options for New project', 'Kitchen');
  await page.getByRole('heading', { name: 'Kitchen' }).waitFor();
  await rename('Options for Notes', 'Measures');
  await choose('Options for Measures', 'Duplicate');
  await page.getByRole('link', { name: 'Measures copy' }).waitFor();

  await page.getByRole('button', { name: 'Home' }).click();
  await projectOf(page, 'Kitchen').getByRole('img', { name: '2 documents' }).waitFor();
  await page.getByRole('link', { name: 'Recent' }).click();
  // The failed entry is listed under the project's new name, although it was saved before the
  // renaming. It is disabled because there is no result to open.
  const failed = page.getByRole('button', { name: 'Kitchen · Upscale' });
  expect([await failed.textContent(), await failed.isDisabled()]).toEqual(['Failed', true]);
  await page.getByRole('link', { name: 'Measures copy' }).waitFor();
  const recent = await page.getByRole('region', { name: 'Pages' }).getByRole('link').allTextContents();
  // The copy was made last and therefore comes first.
  expect(recent).toEqual(['Measures copy', 'Measures']);
});

/** Returns the texts on the board of each project. */
async function textsAtServer(cloud: LocalCloud): Promise<Record<string, string[]>> {
  // Returns one row per canvas, with the `textHtml` of its nodes in stored order. The name comes
  // from the board row, which here carries the project's name and not `Board 1`.
  const rows = await cloud.sql<{ name: string; texts: string[] }>(
    `select b.name, array(select n #>> '{data,textHtml}' from json_array_elements(c.nodes_json) n) as texts
    from board_canvases c join boards b on b.id = c.board_id`,
  );
  // The name becomes the key and a later row replaces an earlier one, so this suits tests whose
  // projects have one canvas each and different names.
  return Object.fromEntries(rows.map(({ name, texts }) => [name, texts]));
}

/** Expects the project to be starred, to be next to its copy, and to have the sticker on both boards. */
async function expectKitchen(page: Page): Promise<void> {
  await page.getByRole('link', { name: /^Favorites/ }).click();
  await projectOf(page, 'Kitchen').waitFor();
  // Exactly one entry may be among the favorites: the copy must not have taken over the star.
  // `count()` does not wait, so `Kitchen` is awaited first.
  expect(
    await page
      .getByRole('listitem')
      .filter({ has: page.locator('[data-entry]') })
      .count(),
  ).toBe(1);
  await page.getByRole('link', { name: /^All projects/ }).click();
  // Each round ends on the home screen, where the next one looks for its project. Opening both
  // boards shows that the copy has content of its own and not just a name.
  for (const name of ['Kitchen copy', 'Kitchen']) {
    await projectOf(page, name).getByRole('link').click();
    await page.getByRole('link', { name: 'Board 1' }).click();
    await page.getByText('Oak floor').waitFor();
    await page.getByRole('button', { name: 'Home' }).click();
  }
}
