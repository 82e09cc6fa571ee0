/**
 * A designer drops forty photos onto a board while the network is down, and the computer crashes as soon as they are
 * visible. The next day they are on the board, on this and on the designer's other computer.
 */
import { randomBytes } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { crc32, deflateSync } from 'node:zlib';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { beforeAll, expect, test, vi } from 'vitest';
import { type LocalCloud, type Program, signIn, signUp } from './support/program.ts';
import { button, dropFiles, makeSharedFolder, openCloud, openProgram, switchToEnglish } from './support/screens.ts';

const PHOTOGRAPHS = 40;
const ACCOUNT = { email: 'mina@example.com', password: 'correct horse 1' };
const PATIENCE = { timeout: 240_000, interval: 250 };

let cloud: LocalCloud;
let folder: string;
beforeAll(async () => {
  folder = await makeSharedFolder();
  // All leases of the laptop have expired by the next day.
  cloud = await openCloud({ TARVEXBRD_WRITE_LEASE_SECONDS: '20' });
});

async function newBoard(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'New project' }).first().click();
  await page.locator('[data-board-canvas]').waitFor();
  await page.getByText('Saved').waitFor();
}

async function drop(page: Page, contents: Record<string, Uint8Array>): Promise<void> {
  const files = await Promise.all(
    Object.entries(contents).map(async ([name, bytes]) => {
      const path = join(folder, name);
      await writeFile(path, bytes);
      return path;
    }),
  );
  await dropFiles(page, files, { x: 700, y: 450 });
}

interface SavedNode {
  style: { width: number; height: number };
  data: { assetId: string; mimeType: string; fileName: string };
}

async function savedNodes(name: string): Promise<SavedNode[]> {
  const rows = await cloud.sql<{ nodes_json: SavedNode[] }>(
    'select nodes_json from board_canvases order by created_at',
  );
  return rows.flatMap(({ nodes_json }) => nodes_json).filter(({ data }) => data.fileName?.startsWith(name));
}

async function unfinished(program: Program, expectedUserId: string): Promise<string[]> {
  const boards = await cloud.sql<{ id: string }>('select id from board_canvases');
  const lists = boards.map(({ id: boardId }) => program.invoke('asset:local-first-list', { expectedUserId, boardId }));
  return (await Promise.all(lists)).flatMap(({ records }) =>
    records.map(({ state, errorCode }) => `${state} ${errorCode}`),
  );
}

const paint = (background: string, width = 60, height = 40) =>
  sharp({ create: { width, height, channels: 3, background } });

/** Returns how many images the board shows when all of it is visible. */
async function picturesOn(page: Page): Promise<number> {
  await page.keyboard.press('Shift+1');
  return page.locator('.react-flow__node :is(img, canvas)').count();
}

test('keeps photos that were visible on the board after a network failure and a crash', async () => {
  const [laptop, page] = await openProgram({ cloud });
  const { userId } = await signUp(laptop, ACCOUNT);
  await switchToEnglish(page);
  await newBoard(page);
  const photographs = await Promise.all(
    Array.from({ length: PHOTOGRAPHS }, async (_, index) => {
      const bytes = await paint(`hsl(${index * 9}, 60%, 50%)`)
        .jpeg()
        .toBuffer();
      return [`photograph-${index}.jpg`, bytes] as const;
    }),
  );
  await cloud.fault({ path: '/', effect: 'refuse', times: 100_000 });
  await drop(page, Object.fromEntries(photographs));
  await vi.waitFor(async () => expect(await picturesOn(page)).toBe(PHOTOGRAPHS), PATIENCE);
  await laptop.kill();
  await cloud.clearFaults();

  const [nextDay] = await openProgram({ cloud, profile: laptop.profile });
  const board = await nextDay.page('main');
  await board.getByRole('tab', { name: 'New project' }).click();
  await vi.waitFor(async () => expect(await savedNodes('photograph')).toHaveLength(PHOTOGRAPHS), PATIENCE);
  // When image and board are on the server, no upload may be left over.
  await vi.waitFor(async () => expect(await unfinished(nextDay, userId)).toEqual([]), PATIENCE);

  const [otherComputer, elsewhere] = await openProgram({ cloud });
  await signIn(otherComputer, ACCOUNT);
  await switchToEnglish(elsewhere);
  await elsewhere.getByRole('link', { name: 'New project', exact: true }).click();
  await elsewhere.getByRole('link', { name: 'Board 1' }).click();
  await vi.waitFor(async () => expect(await picturesOn(elsewhere)).toBe(PHOTOGRAPHS), PATIENCE);
});

test('adds unusual files upright or reports them, without blocking the others', async () => {
  const [program, page] = await openProgram({ cloud });
  await signUp(program, { ...ACCOUNT, email: 'joon@example.com' });
  await switchToEnglish(page);
  await newBoard(page);
  const frames = { width: 40, height: 80, channels: 3, pageHeight: 40 } as const;
  const script = '<script>document.title = "taken over"</script>';
  await drop(page, {
    'odd rotated.jpg': await paint('teal', 80, 40).withMetadata({ orientation: 6 }).jpeg().toBuffer(),
    'odd mislabelled.png': await paint('teal').jpeg().toBuffer(),
    'odd animated.gif': await sharp(randomBytes(40 * 80 * 3), { raw: frames })
      .gif()
      .toBuffer(),
    'odd drawing.svg': Buffer.from(
      `<?xml version="1.0"?>\n<!-- Generator: Adobe Illustrator -->\n<svg xmlns="http://www.w3.org/2000/svg" width="80"
        height="40">${script}<rect width="80" height="40"/></svg>`,
    ),
    'odd plan.tif': await paint('teal').tiff().toBuffer(),
    'odd symbol.ico': iconOf(await paint('teal', 32, 32).png().toBuffer()),
    'damaged.jpg': randomBytes(5_000),
    'contract.docx': Buffer.from('PK'),
    'bomb.png': emptyPng(60_000),
  });
  await page.getByText('damaged.jpg, bomb.png').waitFor();
  await vi.waitFor(async () => expect(await savedNodes('odd')).toHaveLength(6), PATIENCE);

  const saved = new Map((await savedNodes('odd')).map((node) => [node.data.fileName, node]));
  const shapeOf = (name: string) => {
    const { width = 0, height = 0 } = saved.get(name)?.style ?? {};
    return `${saved.get(name)?.data.mimeType} ${width}x${height}`;
  };
  expect([...saved.keys()].sort().map(shapeOf)).toEqual([
    'image/png 360x360',
    'image/png 360x180',
    'image/jpeg 360x240',
    'image/png 360x240',
    'image/jpeg 180x360',
    'image/png 360x360',
  ]);
  expect(await page.title()).not.toContain('taken over');
});

test('shows photos with the same colors and proportions at each zoom', async () => {
  const [program, page] = await openProgram({ cloud });
  await signUp(program, { ...ACCOUNT, email: 'hana@example.com' });
  await switchToEnglish(page);
  await newBoard(page);
  const photo = (size: number) => paint('rgb(30, 110, 200)', size, (size * 3) / 4);
  const turned = await photo(1_200).webp().withMetadata({ orientation: 6 }).toBuffer();
  await drop(page, {
    'zoom turned.webp': turned,
    'zoom small cmyk.jpg': await photo(400).toColourspace('cmyk').jpeg().toBuffer(),
    'zoom large cmyk.jpg': await photo(1_200).withIccProfile('cmyk').toColourspace('cmyk').jpeg().toBuffer(),
  });
  await vi.waitFor(async () => expect(await savedNodes('zoom')).toHaveLength(3), PATIENCE);

  for (const { style, data } of await savedNodes('zoom')) {
    const isTurned = data.fileName.includes('turned');
    expect(style.height / style.width, data.fileName).toBeCloseTo(isTurned ? 4 / 3 : 3 / 4);
    const whole = await shownImage(program, page, data.assetId);
    expect(whole.height / whole.width, data.fileName).toBeCloseTo(style.height / style.width);
    const small = await shownImage(program, page, data.assetId, 200);
    expect(small.height / small.width, data.fileName).toBeCloseTo(style.height / style.width);
    for (const [index, value] of whole.color.entries()) expect(Math.abs(value - small.color[index]!)).toBeLessThan(4);
  }

  await button(page, 'Library').first().click();
  await page.getByRole('menuitem', { name: 'My library' }).click();
  const library = await program.page('library');
  await button(library, 'Add files').first().waitFor();
  await drop(library, { 'turned.webp': turned, 'plan.tif': await photo(400).tiff().toBuffer() });
  await library.getByText('900 × 1200').waitFor();
  await library.getByText('400 × 300').waitFor();

  // The file library refuses new images, except with this extension.
  const old = join(folder, 'turned.jfif');
  await writeFile(old, turned);
  await button(page, 'Library').first().click();
  await page.getByRole('menuitem', { name: 'Files' }).click();
  program.dialogs.answer('open', old);
  await button(page, 'Upload files').first().click();
  const row = page.getByRole('complementary').getByRole('button', { name: /^turned\.jfif/ });
  await row.first().dblclick(PATIENCE);
  const shown = page.getByRole('dialog').getByRole('img', { name: 'turned.jfif' });
  await expect
    .poll(() => shown.evaluate((image: HTMLImageElement) => image.naturalHeight / image.naturalWidth), PATIENCE)
    .toBeCloseTo(4 / 3);
});

/** Loads an image like a board does, and decodes it in the browser. */
async function shownImage(program: Program, page: Page, assetId: string, longestSide?: number) {
  const loaded = await program.invoke('asset:load', { assetId, longestSide });
  if (!('dataUrl' in loaded)) throw new Error(JSON.stringify(loaded));
  return page.evaluate(async (src) => {
    const image = new Image();
    image.src = src;
    await image.decode();
    const pen = new OffscreenCanvas(1, 1).getContext('2d');
    pen?.drawImage(image, 0, 0, 1, 1);
    const color = [...(pen?.getImageData(0, 0, 1, 1).data ?? [])];
    return { width: image.naturalWidth, height: image.naturalHeight, color };
  }, loaded.dataUrl);
}

test('crops a photo that would be too large for the storage as PNG', async () => {
  const [program, page] = await openProgram({ cloud });
  await signUp(program, { ...ACCOUNT, email: 'sora@example.com' });
  await switchToEnglish(page);
  await newBoard(page);
  const [width, height] = [3_600, 3_000];
  const grain = sharp(randomBytes(width * height * 3), { raw: { width, height, channels: 3 } });
  await drop(page, { 'large.webp': await grain.webp({ quality: 60 }).toBuffer() });
  await vi.waitFor(async () => expect(await savedNodes('large')).toHaveLength(1), PATIENCE);
  const [before] = await savedNodes('large');

  await page.locator('.react-flow__node').click({ force: true });
  await page.getByRole('button', { name: 'Crop' }).click();
  await page.getByLabel(/^Area to keep/).press('Shift+ArrowLeft');
  await page.getByRole('button', { name: 'Crop' }).last().click();
  await vi.waitFor(async () => {
    const [after] = await savedNodes('large');
    expect(after?.data.assetId).not.toBe(before?.data.assetId);
    expect(after?.data.mimeType).toBe('image/webp');
  }, PATIENCE);
});

/** A PNG of a few bytes whose pixels need gigabytes of memory. */
function emptyPng(side: number): Buffer {
  const chunk = (type: string, data: Buffer) => {
    const named = Buffer.concat([Buffer.from(type), data]);
    const [length, check] = [Buffer.alloc(4), Buffer.alloc(4)];
    length.writeUInt32BE(data.length);
    check.writeUInt32BE(crc32(named));
    return Buffer.concat([length, named, check]);
  };
  const header = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0]);
  header.writeUInt32BE(side, 0);
  header.writeUInt32BE(side, 4);
  const pixels = deflateSync(Buffer.alloc((side / 8 + 1) * side));
  const parts = [chunk('IHDR', header), chunk('IDAT', pixels), chunk('IEND', Buffer.alloc(0))];
  return Buffer.concat([Buffer.from('\x89PNG\r\n\x1a\n', 'latin1'), ...parts]);
}

/** An icon file with one PNG of 32 by 32 pixels. */
function iconOf(png: Buffer): Buffer {
  const header = Buffer.from([0, 0, 1, 0, 1, 0, 32, 32, 0, 0, 1, 0, 32, 0, 0, 0, 0, 0, 22, 0, 0, 0]);
  header.writeUInt32LE(png.length, 14);
  return Buffer.concat([header, png]);
}
