/** Imports and reads photos through the asset service, compared with a minimal loop that processes the same bytes. */
import { createHash, randomBytes } from 'node:crypto';
import { mkdir, open, rename } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import { resolveAssetForRead } from '../src/main/services/file/assets/read/assetHealthRepairService.ts';
import { prepareAssetLocally } from '../src/main/services/file/assets/save/assetPreparation.ts';
import { IMAGE_STORAGE_JPEG_QUALITY } from '../src/shared/assets/imageStorageFormatPolicy.ts';
import { openAccount } from './account.ts';
import { type Measured, timed } from './table.ts';

const PHOTOGRAPHS = 100;
const AT_ONCE = 4;
const ENCODED = 12;
/**
 * The reads cycle through the 100 photographs, so each one is read ten times, on our side and on
 * the bare side alike.
 */
const READS = 1_000;
const SIZE = { width: 4000, height: 3000 };

/**
 * The order of the steps matters. The import fills `ids`, the bare import fills `bareFolder`, and
 * the two read loops at the end depend on what these left behind.
 */
export async function measureAssets(): Promise<Measured[]> {
  const { folder } = await openAccount();
  const photographs = await makePhotographs(PHOTOGRAPHS);
  const bareFolder = join(folder, 'bare');
  await mkdir(bareFolder);

  const ids: string[] = [];
  // Up to four imports overlap here, while the bare loop below stores one file after another.
  // Generating the photographs is finished before the clock starts.
  const imported = await timed(async () => {
    await runConcurrently(photographs, async (sourceBytes) => {
      // Ids arrive in the order in which imports finish, which can differ from the order of the
      // photographs. The read loop only cycles through them, so it doesn't need the two to match.
      ids.push((await prepareAssetLocally({ sourceBytes, mimeType: 'image/jpeg' })).assetId);
    });
  });
  const kept = await timed(async () => {
    for (const bytes of photographs) await storeFile(bareFolder, bytes);
  });

  const [sample] = photographs;
  // The PNG is made outside the timed work, so neither side pays for it. Level 1 compresses little
  // but quickly, and PNG loses no pixels, so both sides encode the same picture.
  const png = await sharp(sample).png({ compressionLevel: 1 }).toBuffer();
  const encoded = await timed(async () => {
    // `fill` repeats a reference to one buffer, so the twelve items share their bytes instead of
    // holding twelve copies.
    await runConcurrently(Array(ENCODED).fill(png), (sourceBytes) =>
      prepareAssetLocally({
        sourceBytes,
        mimeType: 'image/png',
        storageFormatRole: 'result',
        skipSingleFileLimit: true,
      }),
    );
  });
  const bareEncoded = await timed(async () => {
    for (let index = 0; index < ENCODED; index += 1)
      await storeFile(
        bareFolder,
        await sharp(png).autoOrient().jpeg({ quality: IMAGE_STORAGE_JPEG_QUALITY }).toBuffer(),
      );
  });

  const read = await timed(async () => {
    for (let index = 0; index < READS; index += 1) {
      await resolveAssetForRead({ assetId: ids[index % ids.length] ?? '', r2Context: 'bench', repairSource: 'bench' });
    }
  });
  const bareRead = await timed(async () => {
    for (let index = 0; index < READS; index += 1) {
      // Files in the bare folder are named by their hash, so the name is computed again from the
      // bytes in the same way as in `storeFile`. This happens inside the timed loop and is part of
      // the bare time.
      const file = await open(join(bareFolder, hashOf(photographs[index % photographs.length] ?? png)));
      await file.readFile();
      await file.close();
    }
  });
  return [
    { what: `import of ${PHOTOGRAPHS} photographs`, ours: imported, bare: kept, unit: 'ms', goal: 1.15 },
    { what: `${ENCODED} pictures that are encoded`, ours: encoded, bare: bareEncoded, unit: 'ms', goal: 1.15 },
    { what: `${READS} cached pictures read`, ours: read, bare: bareRead, unit: 'ms' },
  ];
}

/** Runs a few items concurrently, as when several files are dropped at once. */
async function runConcurrently<Item>(items: readonly Item[], work: (item: Item) => Promise<unknown>): Promise<void> {
  // All workers draw from this one iterator, so each item goes to exactly one of them. With twelve
  // items, the workers start on items 0 to 3, and whichever finishes first takes item 4. If one
  // item fails, the call rejects, but the other workers go on taking items.
  const waiting = items.values();
  await Promise.all(
    Array.from({ length: AT_ONCE }, async () => {
      for (const item of waiting) await work(item);
    }),
  );
}

/** Does the minimum to store a file safely: hash, write, flush and rename. */
async function storeFile(folder: string, bytes: Uint8Array): Promise<void> {
  const name = hashOf(bytes);
  const staging = join(folder, `${name}.part`);
  const file = await open(staging, 'w');
  await file.writeFile(bytes);
  // Flushing has to come before the rename. Otherwise, a crash could leave a file under its final
  // name whose content never reached the disk.
  await file.sync();
  await file.close();
  // Staging and final file are in the same folder, so the rename stays within one file system and
  // replaces an existing file of the same name in a single step.
  await rename(staging, join(folder, name));
}

function hashOf(bytes: Uint8Array): string {
  return createHash('sha256').update(bytes).digest('hex');
}

/**
 * Creates copies of one 12-megapixel photo. Random bytes after the end of the image make each copy a different file.
 */
async function makePhotographs(count: number): Promise<Buffer[]> {
  // Noise compresses badly, so the JPEG stays large, like a detailed photo. It is encoded only
  // once, because encoding a separate picture for each copy would take much longer.
  const noise = await sharp({
    create: { ...SIZE, channels: 3, background: '#887766', noise: { type: 'gaussian', mean: 128, sigma: 30 } },
  })
    .jpeg({ quality: 80 })
    .toBuffer();
  return Array.from({ length: count }, () => Buffer.concat([noise, randomBytes(16)]));
}
