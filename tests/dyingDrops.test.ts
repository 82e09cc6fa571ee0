/**
 * The computer crashes repeatedly while dropped images are being saved. Every image whose save was confirmed must
 * appear on the account's other computer, without opening the board again.
 */
import { createHash } from 'node:crypto';
import { expect, test, vi } from 'vitest';
import { type LocalCloud, type Program, signIn, signUp } from './support/program.ts';
import { openCloud, openProgram } from './support/screens.ts';
import { seededRandom } from './support/seededRandom.ts';

const PHOTOGRAPHS = 40;
const KILLS = 2;
const BOARD = 'board_photographs';
const ACCOUNT = { email: 'mina@example.com', password: 'correct horse 1' };
const random = seededRandom(process.env.TEST_SEED ?? 'photographs');

let cloud: LocalCloud;

/** Saves all images at once, as the board does after a drop. Every confirmed image is added to `shown`. */
async function drop(program: Program, userId: string, count: number, shown: Set<string>): Promise<void> {
  const page = await program.page('main');
  page.on('console', (message) => {
    const [mark, assetId = ''] = message.text().split(' ');
    if (mark === 'shown') shown.add(assetId);
  });
  await page.evaluate(async (wanted) => {
    const canvas = new OffscreenCanvas(1200, 900);
    const drawing = canvas.getContext('2d');
    const photographs: Uint8Array[] = [];
    for (let taken = 0; taken < wanted; taken += 1) {
      const picture = new ImageData(1200, 900);
      const pixels = new Uint32Array(picture.data.buffer);
      for (let index = 0; index < pixels.length; index += 1) pixels[index] = 0xff000000 | (Math.random() * 0xffffff);
      drawing?.putImageData(picture, 0, 0);
      const file = await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.8 });
      photographs.push(new Uint8Array(await file.arrayBuffer()));
    }
    Object.assign(globalThis, { photographs });
  }, count);
  const dropped = page.evaluate(
    async ([expectedUserId, boardId]) => {
      const { photographs } = globalThis as unknown as { photographs: Uint8Array[] };
      const place = { expectedUserId, boardId, geometry: { x: 0, y: 0, width: 400, height: 300 } };
      const starts = photographs.map(async (bytes) => {
        const id = crypto.randomUUID();
        const picture = { transferId: id, nodeId: id, bytes, mimeType: 'image/jpeg', storageFormatRole: 'import' };
        const answer = await globalThis.tarvexbrdBridge?.invoke('asset:save-local-first-start', {
          ...place,
          ...picture,
        });
        console.log('shown', (answer as { assetId: string }).assetId);
      });
      await Promise.all(starts);
    },
    [userId, BOARD] as [string, string],
  );
  dropped.catch(() => {}); // The computer crashes in the meantime.
}

test('uploads photos that were dropped right before a crash', async () => {
  // All leases of the laptop have expired by the next day.
  cloud = await openCloud({ TARVEXBRD_WRITE_LEASE_SECONDS: '20' });
  const shown = new Set<string>();
  let [laptop] = await openProgram({ cloud });
  const { userId } = await signUp(laptop, ACCOUNT);
  const { profile } = laptop;
  for (let kill = 0; kill < KILLS; kill += 1) {
    const missing = PHOTOGRAPHS - shown.size;
    const enough = shown.size + Math.floor(random() * missing);
    await drop(laptop, userId, missing, shown);
    await vi.waitFor(() => expect(shown.size).toBeGreaterThanOrEqual(enough), { timeout: 240_000, interval: 5 });
    await laptop.kill();
    [laptop] = await openProgram({ cloud, profile });
  }
  await drop(laptop, userId, PHOTOGRAPHS - shown.size, shown);
  await vi.waitFor(() => expect(shown.size).toBe(PHOTOGRAPHS), { timeout: 240_000 });
  await laptop.kill();

  // The next day the laptop is started, but nobody uses it.
  [laptop] = await openProgram({ cloud, profile });
  await vi.waitFor(
    async () => {
      const { records } = await laptop.invoke('asset:local-first-list', { expectedUserId: userId, boardId: BOARD });
      const unfinished = records.filter(({ state }) => state !== 'succeeded_unacked');
      expect(unfinished.filter(({ assetId }) => shown.has(assetId))).toEqual([]);
      // These images were not written to disk before the crash, so they were never shown.
      expect(unfinished.filter(({ errorCode }) => errorCode !== 'asset_local_first_local_file_unavailable')).toEqual(
        [],
      );
    },
    { timeout: 240_000, interval: 500 },
  );

  const [otherComputer] = await openProgram({ cloud });
  await signIn(otherComputer, ACCOUNT);
  for (const assetId of shown) {
    const loaded = await otherComputer.invoke('asset:load', { assetId });
    const bytes = Buffer.from('dataUrl' in loaded ? (loaded.dataUrl.split(',')[1] ?? '') : '', 'base64');
    expect(createHash('sha256').update(bytes).digest('hex')).toBe(assetId);
  }
});
