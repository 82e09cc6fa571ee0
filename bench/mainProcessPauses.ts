/** Prints the longest time for which the main process does nothing else, while it saves and imports much. */
import { join } from 'node:path';
import sharp from 'sharp';
import { makeTestFolder } from '../src/desktop/testFolders.ts';
import { initDb, type LocalDatabase } from '../src/main/db/index.ts';
import { prepareAssetLocally } from '../src/main/services/file/assets/save/assetPreparation.ts';
import { bindAppPaths } from '../src/main/utils/appPaths.ts';
import { type Measured, median } from './table.ts';
import { watched } from './watched.ts';

const HISTORY_ROWS = 50_000;
const PHOTOGRAPHS = 6;
const UNNOTICED_MS = 50;
const ROUNDS = 5;

async function measurePauses(): Promise<Measured[]> {
  const folder = makeTestFolder('tarvexbrd-pauses');
  bindAppPaths({ userDataFolder: folder, packaged: false, platform: process.platform });
  const database = await initDb({ DB_FILE_PATH: join(folder, 'history.db') });
  database.init();
  addHistory(database);
  const photographs = await Promise.all(Array.from({ length: PHOTOGRAPHS }, (_, index) => makePhotograph(index)));
  const saving: number[] = [];
  const importing: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    saving.push(await longestStatementDuringSave(database));
    // A comment behind the end of the picture makes it a new one.
    const fresh = photographs.map((photograph) => Buffer.concat([photograph, Buffer.from(`${round}`)]));
    const imports = () =>
      Promise.all(fresh.map((sourceBytes) => prepareAssetLocally({ sourceBytes, mimeType: 'image/jpeg' })));
    importing.push((await watched(imports)).pauseMs);
  }
  const row = { bare: UNNOTICED_MS, unit: 'ms', goal: 1 };
  return [
    { ...row, what: `saving ${HISTORY_ROWS} history entries`, ours: median(saving) },
    { ...row, what: `importing ${PHOTOGRAPHS} photographs`, ours: median(importing) },
  ];
}

/** Statements may have to wait for the disk, which costs no processor time. */
async function longestStatementDuringSave(database: LocalDatabase): Promise<number> {
  let longest = 0;
  const timer = setInterval(() => {
    const start = performance.now();
    database.run("UPDATE history SET is_favorite = 1 WHERE id = 'entry_7'");
    longest = Math.max(longest, performance.now() - start);
  }, 1);
  await database.save();
  clearInterval(timer);
  return longest;
}

function addHistory(database: LocalDatabase): void {
  const prompt = 'A living room with an oak floor, brass handles and morning light. '.repeat(15);
  database.transaction(() => {
    for (let index = 0; index < HISTORY_ROWS; index += 1) {
      const values = [`entry_${index}`, 'upscale', prompt, 'success', new Date(index).toISOString()];
      database.run('INSERT INTO history (id, type, prompt, status, created_at) VALUES (?, ?, ?, ?, ?)', values);
    }
  });
}

/** 24 megapixels. */
async function makePhotograph(index: number): Promise<Buffer> {
  const noise = { type: 'gaussian', mean: 128, sigma: 60 } as const;
  const background = { r: 40 * index, g: 120, b: 100 };
  const shapes = await sharp({ create: { width: 600, height: 400, channels: 3, background, noise } })
    .png()
    .toBuffer();
  return sharp(shapes).resize(6000, 4000).jpeg({ quality: 95 }).toBuffer();
}

process.stdout.write(JSON.stringify(await measurePauses()));
