/**
 * Layered documents: importing a Photoshop file, recovering from a crash, and opening the document on a second
 * computer.
 */
import { rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { writePsdBuffer } from 'ag-psd';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { beforeAll, expect, test } from 'vitest';
import { type LocalCloud, type Program, signIn, signUp } from './support/program.ts';
import { boxWhenStill, dropFiles, makeSharedFolder, openCloud, openProgram } from './support/screens.ts';

const SOON = { timeout: 120_000 };
const ACCOUNT = { email: 'sora@example.com', password: 'correct horse 1' };
const BOARD = 'board_living';
/**
 * The tests count the requests to this path to see how much was uploaded, and delay them to keep a
 * save running.
 */
const UPLOAD = '/api/assets/upload-session/begin';

/**
 * The tests run in order on one document, and most start from the page that the previous one left
 * open. The crash test assigns `program` and `page` anew, so helpers must read them when they are
 * called and not keep them.
 */
let cloud: LocalCloud;
let program: Program;
let page: Page;
let userId: string;

/**
 * Each pixel takes four bytes: red, green, blue and alpha. `color` must therefore have four
 * values, and 500 × 300 pixels make 600,000 bytes.
 */
function pixels(width: number, height: number, color: readonly number[]) {
  const data = new Uint8ClampedArray(width * height * 4);
  for (let at = 0; at < data.length; at += 4) data.set(color, at);
  return { width, height, data };
}

/** A file with a masked layer in a group, Korean names, and a curves adjustment, which the program does not support. */
function psdFile(): Buffer {
  // The sofa covers x 200 to 700 and y 300 to 600. Its mask is black, and so hides, from x 300 to
  // 400. Outside the mask's rectangle `defaultColor` 255 applies, so the rest of the sofa stays
  // visible.
  const sofa = {
    name: '소파',
    left: 200,
    top: 300,
    right: 700,
    bottom: 600,
    imageData: pixels(500, 300, [200, 40, 30, 255]),
    mask: {
      left: 300,
      top: 300,
      right: 400,
      bottom: 600,
      defaultColor: 255,
      imageData: pixels(100, 300, [0, 0, 0, 255]),
    },
  };
  const wall = {
    name: '벽',
    left: 0,
    top: 0,
    right: 1400,
    bottom: 900,
    imageData: pixels(1400, 900, [230, 225, 215, 255]),
  };
  const curves = { name: '곡선', adjustment: { type: 'curves' as const } };
  const children = [wall, { name: '가구', opened: true, children: [sofa] }, curves];
  // The children are listed from bottom to top, so the wall lies below the group. The wall is
  // opaque and fills the document; without `noBackground` it would be read as a background instead
  // of an ordinary layer.
  return writePsdBuffer({ width: 1400, height: 900, children }, { noBackground: true });
}

beforeAll(async () => {
  cloud = await openCloud();
  [program, page] = await openProgram({ cloud });
  // The parentheses are needed because a statement that starts with a brace would be a block. The
  // id is part of most later requests.
  ({ userId } = await signUp(program, ACCOUNT));
  // The project comes first, because the board names it.
  await program.invoke('project:create-catalog', { expectedUserId: userId, projectId: 'proj_house', name: 'House' });
  const board = { id: BOARD, name: 'Living room', nodes: [] };
  await program.invoke('board:create', { expectedUserId: userId, projectId: 'proj_house', board });
});

/**
 * `query` is appended to an address that already has a parameter, so it must start with `&`. The
 * parameter `page` hides the shared variable, which lets the helper serve the second computer too.
 */
async function openEditor(page: Page, query = '', boardId = BOARD): Promise<void> {
  await page.evaluate((hash) => location.assign(hash), `#/imageEditor?id=${boardId}${query}`);
  // Changing the part after `#` does not load anything. The reload does, so the editor starts
  // without state from the previous test.
  await page.reload();
}

async function openFile(page: Page, name: string, buffer: Buffer): Promise<void> {
  // The wait must begin before the click, or the event could pass unnoticed. Awaiting it here
  // would block, since only the click opens the chooser.
  const chooser = page.waitForEvent('filechooser');
  await page.locator('#project-home-imageEditor-start-file').click();
  await (await chooser).setFiles({ name, mimeType: 'application/octet-stream', buffer });
}

const waitForState = (page: Page, state: string) => page.locator(`[data-save-state="${state}"]`).waitFor(SOON);

/**
 * The callers change the document first. If the state were still "saved" from before, the wait
 * could end before the key has had an effect.
 */
async function save(page: Page): Promise<void> {
  await page.keyboard.press('Control+s');
  await waitForState(page, 'saved');
}

/**
 * Both points are fractions of the displayed canvas, so the zoom does not matter. In a document of
 * 1400 × 900, [0.4, 0.4] is the pixel (560, 360). Equal points make a single dab.
 */
async function paint(page: Page, from: readonly [number, number], to: readonly [number, number]): Promise<void> {
  // The position is measured once for the whole stroke, so the canvas must have stopped moving by
  // then.
  const canvas = await boxWhenStill(page.locator('canvas').first());
  await page.keyboard.press('b');
  const at = ([x, y]: readonly [number, number]) =>
    [canvas.x + canvas.width * x, canvas.y + canvas.height * y] as const;
  await page.mouse.move(...at(from));
  await page.mouse.down();
  // The steps in between send pointer events along the way, as a hand would, instead of one jump
  // to the end.
  await page.mouse.move(...at(to), { steps: 8 });
  await page.mouse.up();
}

/**
 * Lists the working copies that this computer keeps for the account. An answer that is not `ok`
 * counts as an empty list.
 */
const copies = async () => {
  const answer = await program.invoke('image-editor-draft:list', { expectedAccountUserId: userId });
  return answer.ok ? answer.drafts : [];
};

test('shows a message for a damaged Photoshop file', async () => {
  await openEditor(page);
  // The header of a PSD file takes 26 bytes. The first 400 bytes still look like such a file, but
  // nearly all of the image data is missing.
  await openFile(page, 'damaged.psd', psdFile().subarray(0, 400));
  await page.getByRole('alert').getByText(/PSD/).waitFor(SOON);
});

test('opens an unedited picture again after a reload, without a working copy', async () => {
  await openEditor(page);
  await page.locator('#project-home-imageEditor-start-pictures').click();
  await page.getByText('내 컴퓨터', { exact: true }).click();
  const buffer = await sharp({ create: { width: 900, height: 600, channels: 3, background: '#c8b090' } })
    .png()
    .toBuffer();
  await page.locator('input[type=file]').setInputFiles({ name: '벽지.png', mimeType: 'image/png', buffer });
  // The locator is evaluated at each wait, so the same one also finds the layer after the reload.
  const layer = page.locator('[data-layer]').getByText('벽지');
  await layer.waitFor(SOON);
  // The address keeps its part after `#` in a reload, and the picture must come back from it.
  await page.reload();
  await layer.waitFor(SOON);
  // Without a document in the address, the start page appears. The picture was never edited, so no
  // working copy may have been left.
  await openEditor(page);
  await page.locator('#project-home-imageEditor-start-file').waitFor(SOON);
  expect(await copies()).toEqual([]);
});

/** Returns the red, green and blue values at a point of the displayed document. */
async function colorAt(page: Page, [x, y]: readonly [number, number]): Promise<number[]> {
  // The function runs in the page and cannot see variables of the test, so the point is passed as
  // an argument.
  return page.evaluate(
    ([x, y]) => {
      const canvas = document.querySelector('canvas');
      const pen = canvas?.getContext('2d');
      // An empty array equals no color, so a caller that polls keeps waiting until the canvas
      // exists.
      if (!canvas || !pen) return [];
      // `width` and `height` are those of the bitmap and not of its box on the screen. The same
      // fractions as in `paint` therefore meet the same point at any zoom. The slice drops alpha.
      return [...pen.getImageData(canvas.width * x, canvas.height * y, 1, 1).data].slice(0, 3);
    },
    [x, y] as const,
  );
}

/**
 * The color of the strokes. Neither the sofa nor the wall nor the photo below has it, so a black
 * pixel proves a stroke.
 */
const BLACK = [0, 0, 0];
test('restores the layers of a Photoshop file and the painting on them exactly once after a crash', async () => {
  await openEditor(page);
  await openFile(page, '거실.psd', psdFile());
  await page.getByText('소파', { exact: true }).first().waitFor(SOON);
  await paint(page, [0.4, 0.4], [0.6, 0.4]);
  // A copy can exist before it contains the stroke, so its mere presence is not enough for the
  // crash below.
  const painted = Date.now();
  await expect.poll(copies).toMatchObject([{ fileName: '거실', width: 1400 }]);
  // The copy must be more than one second younger than the stroke. While there is no copy,
  // `Date.parse('')` gives NaN, the comparison is false, and the poll goes on.
  await expect.poll(async () => Date.parse((await copies())[0]?.savedAt ?? '') > painted + 1_000).toBe(true);
  // The program gets no chance to write anything at its end. What is restored must come from the
  // copy on the disk.
  await program.kill();

  // The same profile holds the working copy. A new one would be another computer.
  [program, page] = await openProgram({ cloud, profile: program.profile });
  await openEditor(page);
  await page.getByRole('button', { name: /거실/ }).first().click(SOON);
  await page.getByText('소파', { exact: true }).first().waitFor(SOON);
  // The middle of the stroke from [0.4, 0.4] to [0.6, 0.4]. Later tests also check the middle of
  // their strokes.
  await expect.poll(() => colorAt(page, [0.5, 0.4])).toEqual(BLACK);
  await save(page);
  // Once the board has the changes, the working copy must be gone. One row with revision 1 shows
  // that the restored document was saved once and not twice.
  expect(await copies()).toEqual([]);
  const saved = await cloud.sql('select id, revision from api.image_documents');
  expect(saved).toMatchObject([{ revision: 1 }]);
});

test('uploads only one tile and the preview after a small change', async () => {
  const uploads = async () => (await cloud.requests({ path: UPLOAD })).length;
  // The requests of the earlier tests are counted too, so the test compares the numbers before and
  // after.
  const before = await uploads();
  // A dab without movement stays within one tile. The other tiles are on the server already, which
  // leaves that tile and the preview: two uploads.
  await paint(page, [0.5, 0.2], [0.5, 0.2]);
  await save(page);
  expect((await uploads()) - before).toBe(2);
});

test('saves a fill that is still being computed', async () => {
  const canvas = await boxWhenStill(page.locator('canvas').first());
  await page.keyboard.press('g');
  // The save follows the click at once, without waiting for the fill to appear. It has to include
  // the fill.
  await page.mouse.click(canvas.x + canvas.width * 0.5, canvas.y + canvas.height * 0.3);
  await save(page);
  // The next tests look for black strokes.
  await page.keyboard.press('Control+z');
  // Saves the document without the fill, so the next test starts from a saved state.
  await save(page);
});

test('shows the last stroke when the user leaves the document and returns at once', async () => {
  // The address names the open document, so it is the way back after leaving.
  const address = await page.evaluate(() => location.hash);
  await paint(page, [0.5, 0.8], [0.6, 0.8]);
  await page.evaluate(() => location.assign('#/home'));
  // Waits until the editor is really closed. Otherwise the return could meet the old editor, which
  // still shows the stroke.
  await page.locator('canvas').waitFor({ state: 'detached' });
  await page.evaluate((hash) => location.assign(hash), address);
  await page.getByText('소파', { exact: true }).first().waitFor(SOON);
  await expect.poll(() => colorAt(page, [0.55, 0.8])).toEqual(BLACK);
  await save(page);
});

test('keeps the last stroke when the user leaves the document while the disk is full', async () => {
  const address = await page.evaluate(() => location.hash);
  const folder = join(program.userData, 'image-editor-drafts');
  // The folder is moved aside with its contents, and a file takes its name. Writing a working copy
  // then fails because its folder is no folder.
  await rename(folder, `${folder}-full`);
  // Nothing can be written into a file, as on a full disk.
  await writeFile(folder, '');
  await paint(page, [0.5, 0.7], [0.6, 0.7]);
  // Listening starts before the user leaves, since leaving triggers the attempt to write. The
  // message proves that the attempt has failed before the disk becomes usable again.
  const failure = page.waitForEvent('console', { predicate: (line) => line.text().includes('working copy'), ...SOON });
  await page.evaluate(() => location.assign('#/home'));
  await failure;
  // At this moment the path names the file. It has to go before the folder can get its name back.
  await rm(folder);
  await rename(`${folder}-full`, folder);
  await page.evaluate((hash) => location.assign(hash), address);
  await page.getByText('소파', { exact: true }).first().waitFor(SOON);
  // No copy could be written when the user left, yet the stroke must still be there.
  await expect.poll(() => colorAt(page, [0.55, 0.7])).toEqual(BLACK);
  await save(page);
});

test('saves an open transform when the user leaves the document', async () => {
  const address = await page.evaluate(() => location.hash);
  // Collects all x positions in the saved document, in their order. Comparing the lists shows a
  // move without knowing which layer was moved.
  const positions = async () => {
    const [saved] = await cloud.sql<{ doc: object }>('select doc from api.image_documents');
    return JSON.stringify(saved?.doc).match(/"x":-?\d+/g);
  };
  const before = await positions();
  await page.keyboard.press('Control+t');
  // No Enter follows, so the transform is still open when the user leaves. Saving has to apply it
  // first, or the positions would be the same as before.
  await page.keyboard.press('ArrowRight');
  await page.getByLabel('보드로 돌아가기').click();
  await page.getByRole('button', { name: '저장하고 나가기' }).click();
  await page.locator('[data-image-editor]').waitFor({ state: 'detached', ...SOON });
  expect(await positions()).not.toEqual(before);
  await page.evaluate((hash) => location.assign(hash), address);
  await waitForState(page, 'saved');
});

test('keeps a stroke that the running save does not contain, and asks before the user leaves', async () => {
  const address = await page.evaluate(() => location.hash);
  const uploads = async () => (await cloud.requests({ path: UPLOAD })).length;
  const before = await uploads();
  // Without `times`, the delay lasts until `clearFaults`. It holds the save in the middle of its
  // upload.
  await cloud.fault({ path: UPLOAD, effect: 'delay', ms: 240_000 });
  await paint(page, [0.5, 0.6], [0.6, 0.6]);
  await page.keyboard.press('Control+s');
  // Once an upload has been requested, the running save has its content. The second stroke comes
  // after this point and cannot be part of it.
  await expect.poll(uploads, SOON).toBeGreaterThan(before);
  await paint(page, [0.5, 0.65], [0.6, 0.65]);
  // A crash during a long upload must not lose it.
  await page.locator('[data-save-state=saving][data-kept=true]').waitFor(SOON);
  // The question appears while the save is still held up. Only then does the server go on, so the
  // answer has to cover both the running save and the second stroke.
  await page.getByLabel('보드로 돌아가기').click();
  await cloud.clearFaults();
  await page.getByRole('button', { name: '저장하고 나가기' }).click();
  await page.locator('[data-image-editor]').waitFor({ state: 'detached', ...SOON });
  await page.evaluate((hash) => location.assign(hash), address);
  // If the second stroke had been left to the working copy, the document would open as "unsaved",
  // as in the next test.
  await waitForState(page, 'saved');
});

test('says that the board lacks the latest changes when the user leaves, and offers the saved version afterwards', async () => {
  const address = await page.evaluate(() => location.hash);
  await paint(page, [0.5, 0.55], [0.6, 0.55]);
  // Changing the address directly skips the question that the button for the way back asks, so the
  // changes stay in the working copy alone.
  await page.evaluate(() => location.assign('#/home'));
  await page.getByText(/변경 내용이 아직 보드에 없어요/).waitFor(SOON);
  await page.evaluate((hash) => location.assign(hash), address);
  await waitForState(page, 'unsaved');
  // Opening the saved version does not destroy the changes: the stroke disappears from the canvas,
  // but the copy is still listed.
  await page.getByRole('button', { name: '저장된 버전 열기' }).click();
  await waitForState(page, 'saved');
  expect(await colorAt(page, [0.55, 0.55])).not.toEqual(BLACK);
  const [changes] = await copies();
  // Removes the copy, because later tests expect an empty list.
  await program.invoke('image-editor-draft:discard', { expectedAccountUserId: userId, docId: changes?.docId ?? '' });
  expect(await copies()).toEqual([]);
});

test('shows newer versions of another computer, and keeps both versions when two computers edit the same base', async () => {
  const documents = () => cloud.sql<{ id: string; revision: number }>('select id, revision from api.image_documents');
  const [document] = await documents();
  // Without a given profile, the program starts with no local files, like a second computer of the
  // same account.
  const [other, otherPage] = await openProgram({ cloud });
  await signIn(other, ACCOUNT);
  await openEditor(otherPage, `&document=${document?.id}`);
  await otherPage.getByText('소파', { exact: true }).first().waitFor(SOON);
  // The program looks for newer versions when its window gets the focus. The test sends that event
  // itself, as switching between the windows would.
  const returnTo = (window: Page) => window.evaluate(() => dispatchEvent(new Event('focus')));
  // First half: the computers take turns, and each loads the other's version before it paints.
  // That must not lead to a conflict.
  await paint(page, [0.7, 0.3], [0.8, 0.3]);
  await save(page);
  await returnTo(otherPage);
  await expect.poll(() => colorAt(otherPage, [0.75, 0.3]), SOON).toEqual(BLACK);
  await waitForState(otherPage, 'saved');
  // The next save is based on the version that was loaded.
  await paint(otherPage, [0.7, 0.2], [0.8, 0.2]);
  await save(otherPage);
  await returnTo(page);
  await expect.poll(() => colorAt(page, [0.75, 0.2]), SOON).toEqual(BLACK);

  // Second half: both paint on the same version. The first computer saves, so the other one has an
  // unsaved stroke on an outdated base when it gets the focus.
  await paint(otherPage, [0.2, 0.7], [0.3, 0.7]);
  await paint(page, [0.7, 0.7], [0.8, 0.7]);
  await save(page);
  await returnTo(otherPage);
  await waitForState(otherPage, 'conflict');

  // The last button of the alert saves the own work as a second document, which the number of rows
  // confirms.
  await otherPage.getByRole('alert').getByRole('button').last().click();
  await expect.poll(async () => (await documents()).length).toBe(2);
  await waitForState(otherPage, 'saved');
  // The two versions must not be mixed. The copy has the left stroke and lacks the right one,
  // while the first computer shows its right stroke.
  await expect.poll(() => colorAt(otherPage, [0.25, 0.7])).toEqual(BLACK);
  expect(await colorAt(otherPage, [0.75, 0.7])).not.toEqual(BLACK);
  expect(await colorAt(page, [0.75, 0.7])).toEqual(BLACK);
  // The other computer had an older version of the board. That must not cause a conflict of the board.
  const [canvas] = await cloud.sql<{ nodes_json: { data: { imageDocRef?: object } }[] }>(
    'select nodes_json from board_canvases where board_id = $1',
    [BOARD],
  );
  // The board needs a card for each of the two documents.
  expect(canvas?.nodes_json.filter(({ data }) => data.imageDocRef)).toHaveLength(2);
});

test('saves a document again that was deleted on the server', async () => {
  // Removes both documents. The second computer does not save again, so the one expected row comes
  // from the save below.
  await cloud.sql('delete from api.image_documents');
  await paint(page, [0.3, 0.1], [0.4, 0.1]);
  await save(page);
  expect(await cloud.sql('select id from api.image_documents')).toHaveLength(1);
});

test('stores a document on a team board for the team', async () => {
  const account = { expectedUserId: userId, expectedAccountScope: { userId, generation: 1 } };
  // Each request gets an id of its own, since creating the organization and creating the board are
  // separate requests.
  const requestId = () => crypto.randomUUID();
  const team = await program.invoke('team-organization:create-organization', {
    ...account,
    requestId: requestId(),
    name: 'Studio',
  });
  // Stops with the message of the server, and also tells the compiler that the fields of a
  // successful answer exist below.
  if (!team.success) throw new Error(team.error);
  // The test takes the id of the folder from the database, as the newest folder with the prefix of
  // team folders.
  const [folder] = await cloud.sql<{ id: string }>(
    `select id from board_folders where id like 'teamfolder%' order by created_at desc limit 1`,
  );
  const board = await program.invoke('team-organization:create-board', {
    ...account,
    requestId: requestId(),
    organizationId: team.organizationId,
    projectId: team.membership.organizations[0]?.projectId,
    folderId: folder?.id,
    name: 'Lobby',
  });
  if (!board.success) throw new Error(board.error);
  const { boardId } = board.receipt;
  await openEditor(page, '', boardId);
  await openFile(page, '로비.psd', psdFile());
  await page.getByText('소파', { exact: true }).first().waitFor(SOON);
  await save(page);
  const [saved] = await cloud.sql<{ id: string }>('select id from api.image_documents where board_id = $1', [boardId]);
  // The row has to belong to the board of the team and not to the personal board of the earlier
  // tests.
  expect(saved).toBeDefined();
  await page.reload();
  await page.getByText('소파', { exact: true }).first().waitFor(SOON);
  await waitForState(page, 'saved');
});

test('opens a photo again with its unsaved changes, and saves it as a new image beside it', async () => {
  const board = { id: 'board_bath', name: 'Bathroom', nodes: [] };
  await program.invoke('board:create', { expectedUserId: userId, projectId: 'proj_house', board });
  await page.evaluate(() => location.assign('#/board?id=board_bath'));
  await page.reload();
  await page.locator('[data-board-canvas]').waitFor(SOON);
  const file = join(await makeSharedFolder(), 'wall.png');
  // The tiles at the right and the bottom edge have one color and different sizes, but the same number of pixels.
  await sharp({ create: { width: 1200, height: 1200, channels: 3, background: '#c8b090' } }).toFile(file);
  // The coordinates are a place in the window, over the canvas of the board.
  await dropFiles(page, [file], { x: 700, y: 450 });
  const photo = page.locator('.react-flow__node').first();
  await photo.waitFor(SOON);

  // Opens the photo through its context menu. The submenu appears when the pointer is over its
  // entry, so a hover comes before the click.
  const openPhoto = async () => {
    const { x, y, width } = await boxWhenStill(photo);
    await page.mouse.click(x + width / 2, y + 60, { button: 'right' });
    await page.getByRole('menuitem', { name: 'AI', exact: true }).hover();
    await page.getByRole('menuitem', { name: '이미지 편집기에서 열기' }).click();
    await page.locator('[data-layer]').waitFor(SOON);
  };
  await openPhoto();
  await paint(page, [0.4, 0.4], [0.6, 0.4]);
  // Leaves without saving. Opening the photo a second time must bring back the stroke from the
  // working copy instead of the plain photo.
  await page.getByRole('tab', { name: 'Bathroom' }).click();
  await openPhoto();
  await expect.poll(() => colorAt(page, [0.5, 0.4])).toEqual(BLACK);
  // The point (504, 1080) lies near the bottom edge of the photo. Its color #c8b090 is 200, 176,
  // 144, so the edge must come back unchanged.
  expect(await colorAt(page, [0.42, 0.9])).toEqual([200, 176, 144]);

  await save(page);
  await page.getByLabel('보드로 돌아가기').click();
  // The photo stays on the board, and the edited image is a second node beside it.
  await expect.poll(() => page.locator('.react-flow__node').count(), SOON).toBe(2);
  expect(await copies()).toEqual([]);
});

test('adds a Photoshop file as an image if it was saved without a flattened picture', async () => {
  const board = { id: 'board_entry', name: 'Entry', nodes: [] };
  await program.invoke('board:create', { expectedUserId: userId, projectId: 'proj_house', board });
  await page.evaluate(() => location.assign('#/board?id=board_entry'));
  await page.reload();
  await page.locator('[data-board-canvas]').waitFor(SOON);
  const file = join(await makeSharedFolder(), 'entry.psd');
  // This resource states that the flattened picture in the file is not real. The program cannot
  // just take that picture and has to compose the image from the layers.
  const versionInfo = { hasRealMergedData: false, writerName: '', readerName: '', fileVersion: 1 };
  const sofa = {
    name: 'Sofa',
    left: 0,
    top: 0,
    right: 300,
    bottom: 200,
    imageData: pixels(300, 200, [200, 40, 30, 255]),
  };
  await writeFile(file, writePsdBuffer({ width: 300, height: 200, imageResources: { versionInfo }, children: [sofa] }));
  await dropFiles(page, [file], { x: 700, y: 450 });
  await page.getByRole('button', { name: '이미지로 추가' }).click(SOON);
  await page.locator('.react-flow__node').waitFor(SOON);
});

test('offers only a copy if the project of the document can no longer be opened', async () => {
  const board = { id: 'board_hall', name: 'Hall', nodes: [] };
  await program.invoke('board:create', { expectedUserId: userId, projectId: 'proj_house', board });
  await openEditor(page, '', 'board_hall');
  await openFile(page, '욕실.psd', psdFile());
  await page.getByText('소파', { exact: true }).first().waitFor(SOON);
  // The document must be on the server before the fault, so that the next save is a new version of
  // it.
  await save(page);
  await paint(page, [0.5, 0.2], [0.6, 0.2]);
  // The server names no other save if the account has lost its access.
  const body = { success: false, error: 'image_doc_save_conflict' };
  // The fault has no `times`, so each attempt meets the conflict until it is cleared.
  await cloud.fault({ path: '/api/image-docs', effect: 'status', status: 409, body });
  // The helper `save` would wait for the state "saved", which this attempt must not reach.
  await page.keyboard.press('Control+s');
  await page.getByText('프로젝트에 더 이상 접근할 수 없어요').waitFor(SOON);
  // Another conflict offers the saved version. Here it must be missing, because the account could
  // not open it.
  expect(await page.getByRole('button', { name: '저장된 버전 열기' }).count()).toBe(0);
  // The copy goes to the same server, so the fault has to end before the button is pressed.
  await cloud.clearFaults();
  await page.getByRole('button', { name: '내 작업을 복사본으로 저장' }).click();
  await waitForState(page, 'saved');
});
