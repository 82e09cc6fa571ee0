/**
 * Images and documents on every kind of board, added by everybody who can edit it: another person, or another computer of
 * the same account, must see them, and no upload may stay open. Most faults on one kind of board came from code that was
 * only tried on another kind.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { beforeAll, expect, test, vi } from 'vitest';
import { makeModel } from '../cloud/api/ai/drawing/model.ts';
import { makeVideo } from '../cloud/api/ai/drawing/video.ts';
import { writeDocx } from '../server/shared/officeFormats/docxWrite.ts';
import { primaryBoardCanvasId } from '../src/shared/board/rows/boardCanvasIds.ts';
import { createDocuments, nodesOn, problemOf } from './support/carriedItems/items.ts';
import { type LocalCloud, type Program, signIn, signUp } from './support/program.ts';
import {
  button,
  dropFiles,
  inviteToBoard,
  makeSharedFolder,
  openCloud,
  openProgram,
  signOut,
} from './support/screens.ts';

type Name = 'mina' | 'jun' | 'eva';
type Board = 'private' | 'shared' | 'team' | 'external';

interface Computer {
  program: Program;
  page: Page;
  name: Name | null;
  userId: string;
}

const PASSWORD = 'correct horse 1';
const SOON = { timeout: 120_000, interval: 200 };
const boards = {} as Record<Board, string>;
let cloud: LocalCloud;
let first: Computer;
let second: Computer;
let folder: string;

const accountOf = (name: Name) => ({ email: `${name}@example.com`, password: PASSWORD });

async function useAs(computer: Computer, name: Name): Promise<void> {
  if (computer.name === name) return;
  if (computer.name) await signOut(computer.program);
  computer.userId = (await signIn(computer.program, accountOf(name))).userId;
  computer.name = name;
}

async function createBoard({ page }: Computer, kind: Board, inFolder?: string): Promise<void> {
  if (inFolder) await page.getByRole('link', { name: inFolder }).last().click();
  await button(page, '새 프로젝트').first().click();
  await button(page, '텍스트').waitFor();
  boards[kind] = new URL(page.url()).hash.split('id=')[1] ?? '';
}

async function openBoard({ page }: Computer, kind: Board): Promise<void> {
  await page.evaluate((id) => {
    location.hash = `#/board?id=${id}`;
  }, boards[kind]);
  await button(page, '텍스트').waitFor();
}

const pictures = ({ page }: Computer) => page.locator('.react-flow__node img');

beforeAll(async () => {
  [cloud, folder] = await Promise.all([openCloud(), makeSharedFolder()]);
  [first, second] = (await Promise.all(
    [1, 2].map(async () => {
      const [program, page] = await openProgram({ cloud });
      return { program, page, name: null, userId: '' };
    }),
  )) as [Computer, Computer];
  for (const name of ['eva', 'jun'] as const) {
    second.userId = (await signUp(second.program, accountOf(name))).userId;
    second.name = name;
    if (name === 'eva') await signOut(second.program);
  }
  first.userId = (await signUp(first.program, accountOf('mina'))).userId;
  first.name = 'mina';

  await createBoard(first, 'private');
  await button(first.page, '홈으로').click();
  await createBoard(first, 'shared');
  await inviteToBoard(first.page, second.page, { account: 'jun' });
  await button(first.page, '홈으로').click();

  await button(first.page, '팀 만들기').click();
  await first.page.getByLabel('팀 이름').fill('스튜디오');
  await button(first.page, '만들기').click();
  await first.page.getByRole('combobox', { name: '이름이나 이메일로 초대' }).fill('jun@example.com');
  await first.page.getByRole('option').first().click();
  await first.page.getByText('초대 취소').waitFor();
  await first.page.keyboard.press('Escape');
  await button(second.page, '받은 초대 1개').click();
  await button(second.page, '참여하기').click();
  await createBoard(first, 'team', '일반');
  await button(first.page, '홈으로').click();
  await createBoard(first, 'external', '일반');
  await useAs(second, 'eva');
  await inviteToBoard(first.page, second.page, { account: 'eva' });
});

test.each<[Board, author: Name, reader: Name]>([
  ['external', 'eva', 'mina'],
  ['team', 'jun', 'mina'],
  ['team', 'mina', 'jun'],
  ['shared', 'jun', 'mina'],
  ['shared', 'mina', 'jun'],
  ['private', 'mina', 'mina'],
])('%s board: what %s adds reaches %s', async (kind, author, reader) => {
  const [from, to] = author === 'mina' ? [first, second] : [second, first];
  await useAs(from, author);
  await useAs(to, reader);
  await openBoard(from, kind);
  const before = await pictures(from).count();
  const earlier = new Set((await nodesOn(cloud, boards[kind])).map(({ id }) => id));

  const file = join(folder, `${kind}-${author}.png`);
  const background = { r: kind.length * 20, g: author.length * 30, b: reader.length * 40 };
  await sharp({ create: { width: 300, height: 200, channels: 3, background } })
    .png()
    .toFile(file);
  await dropFiles(from.page, [file], { x: 700, y: 450 });
  await expect.poll(() => pictures(from).count(), SOON).toBe(before + 1);
  await from.page.keyboard.press('Control+z');
  await expect.poll(() => pictures(from).count(), SOON).toBe(before);
  await from.page.keyboard.press('Control+Shift+z');
  const { userId: expectedUserId } = from;
  const unfinished = async () => {
    const onBoard = { expectedUserId, boardId: boards[kind] };
    if (kind === 'private' || kind === 'shared') {
      const boardId = primaryBoardCanvasId(boards[kind]);
      return (await from.program.invoke('asset:local-first-list', { ...onBoard, boardId })).records;
    }
    const expectedAuthorityKind = kind === 'team' ? 'team_member' : 'external_editor';
    const request = { ...onBoard, expectedAuthorityKind };
    return (await from.program.invoke('asset:team-upload-v2-recovery-list', request)).records;
  };
  await expect.poll(unfinished, SOON).toEqual([]);

  const offer = join(folder, `${kind}-${author}.docx`);
  await writeFile(offer, writeDocx({ title: author, blocks: [] }));
  await dropFiles(from.page, [offer], { x: 300, y: 450 });
  const newest = async (type: string) =>
    (await nodesOn(cloud, boards[kind])).findLast((node) => node.type === type && !earlier.has(node.id));
  const officeFile = await vi.waitUntil(() => newest('officeFileNode'), SOON);
  const picture = await vi.waitUntil(() => newest('referenceNode'), SOON);
  const assetId = String(picture.data.assetId);
  const documents = await createDocuments(from, { boardId: boards[kind], assetId, libraryItemId: '' });

  await to.page.reload();
  await openBoard(to, kind);
  await expect.poll(() => pictures(to).count(), SOON).toBe(before + 1);
  const cards = documents.filter(({ type }) => ['noteNode', 'sheetNode', 'slideDocumentNode'].includes(type));
  for (const card of [officeFile, ...cards])
    await expect.poll(() => problemOf(to, boards[kind], card), { ...SOON, message: card.type }).toBeNull();
});

test.each<[Board, author: Name]>([
  ['external', 'eva'],
  ['team', 'jun'],
  ['shared', 'jun'],
])('%s board: the owner can open and keep the videos and models that %s adds', async (kind, author) => {
  await useAs(second, author);
  await useAs(first, 'mina');
  const { page } = second;
  await openBoard(second, kind);
  const background = { r: 0, g: kind.length * 30, b: 90 };
  const photo = sharp({ create: { width: 320, height: 180, channels: 4, background: { ...background, alpha: 1 } } });
  const [start, pixels] = [await photo.png().toBuffer(), await photo.raw().toBuffer()];
  const film = await makeVideo({ start, end: null, seconds: 1, resolution: 180, aspect: null, prompt: '' });
  const { model } = await makeModel({ pixels, width: 320, height: 180 });
  const phoneVideo = join(folder, `${kind}.mp4`);
  await writeFile(phoneVideo, film.bytes);

  await page.setViewportSize({ width: 390, height: 844 });
  const chooser = page.waitForEvent('filechooser');
  await button(page, '사진').click();
  await button(page, '사진 보내기').click();
  await (await chooser).setFiles(phoneVideo);
  await page.getByText('파일 1개를 보냈어요.').waitFor(SOON);
  await page.setViewportSize({ width: 1400, height: 900 });
  const media = async () => (await nodesOn(cloud, boards[kind])).filter(({ type }) => type === 'mediaNode').length;
  await expect.poll(media, SOON).toBe(1);

  const files = [
    { fileExt: '.mp4', assetType: 'video', mimeType: film.mime, bytes: film.bytes },
    { fileExt: '.webm', assetType: 'video', mimeType: 'video/webm', bytes: await recordWebm(page) },
    { fileExt: '.glb', assetType: 'model_3d', mimeType: model.mime, bytes: model.bytes },
  ] as const;
  const { program, userId: expectedUserId } = second;
  const dragged = await Promise.all(
    files.map(async ({ bytes, ...item }) => {
      const base64Data = Buffer.from(bytes).toString('base64');
      const stored = { expectedUserId, base64Data, mimeType: item.mimeType, includeRemoteMetadata: true };
      const { assetId } = await program.invoke('asset:save', stored);
      const named = { ...item, id: `library_${kind}${item.fileExt}`, name: kind, assetId };
      await program.invoke('library:save-item', { item: named, expectedUserId });
      return named;
    }),
  );
  await page.locator('[data-board-canvas]').evaluate((board, items) => {
    const dataTransfer = new DataTransfer();
    dataTransfer.setData('application/x-tarvexbrd-library-items', JSON.stringify(items));
    board.dispatchEvent(new DragEvent('drop', { bubbles: true, clientX: 400, clientY: 500, dataTransfer }));
  }, dragged);
  await expect.poll(media, SOON).toBe(4);

  await first.page.reload();
  await openBoard(first, kind);
  await first.page.keyboard.press('Shift+1');
  await button(first.page, '재생').first().click();
  await expect
    .poll(() => first.page.locator('video').evaluate((video: HTMLVideoElement) => video.videoWidth), SOON)
    .toBeGreaterThan(0);
  await first.page.locator('[data-board-canvas]').focus();
  await first.page.keyboard.press('Control+a');
  await button(first.page, '라이브러리에 담기').click();
  const kept = async () => (await first.program.invoke('library:get-all')).items.map(({ assetId }) => assetId);
  await expect.poll(kept, SOON).toEqual(expect.arrayContaining(dragged.map(({ assetId }) => assetId)));
});

/** Records a short video in the format of browsers. */
async function recordWebm(page: Page): Promise<Buffer> {
  const base64 = await page.evaluate(async () => {
    const canvas = document.createElement('canvas');
    const context = canvas.getContext('2d') as CanvasRenderingContext2D;
    const recorder = new MediaRecorder(canvas.captureStream(), { mimeType: 'video/webm' });
    const parts: Blob[] = [];
    recorder.ondataavailable = ({ data }) => parts.push(data);
    recorder.start(50);
    // On a busy computer, the first frames arrive late, and a video without any can't be shown.
    while (new Blob(parts).size < 5_000) {
      context.fillStyle = `hsl(${Math.random()}turn 80% 50%)`;
      context.fillRect(Math.random() * 300, Math.random() * 150, 40, 40);
      await new Promise(requestAnimationFrame);
    }
    const stopped = new Promise((resolve) => {
      recorder.onstop = resolve;
    });
    recorder.stop();
    await stopped;
    return new Uint8Array(await new Blob(parts).arrayBuffer()).toBase64();
  });
  return Buffer.from(base64, 'base64');
}

test('shows the tabs of all boards again after the next sign-in', async () => {
  await useAs(first, 'mina');
  for (const kind of ['private', 'shared', 'team'] as const) await openBoard(first, kind);
  const tabs = () => first.page.getByRole('tab').count();
  const before = await tabs();
  expect(before).toBeGreaterThanOrEqual(3);
  await signOut(first.program);
  await signIn(first.program, accountOf('mina'));
  await expect.poll(tabs, SOON).toBe(before);
});
