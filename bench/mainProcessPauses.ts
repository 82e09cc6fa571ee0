/** Prints how long the event loop is blocked while a large database is opened and saved and photos are imported. */
import { join } from 'node:path';
import { makeTestFolder } from '../src/desktop/testFolders.ts';
import { type LocalDatabase, openDatabase } from '../src/main/db/localDatabase.ts';
import { prepareAssetLocally } from '../src/main/services/file/assets/save/assetPreparation.ts';
import { bindAppPaths } from '../src/main/utils/appPaths.ts';
import { makePhotograph } from './photographs.ts';
import { type Measured, median } from './table.ts';
import { watched } from './watched.ts';

const HISTORY_ROWS = 50_000;
const PHOTOGRAPHS = 6;
const UNNOTICED_MS = 50;
const ROUNDS = 5;

async function measurePauses(): Promise<Measured[]> {
  const folder = makeTestFolder('tarvexbrd-pauses');
  bindAppPaths({ userDataFolder: folder, packaged: false, platform: process.platform });
  const file = join(folder, 'history.db');
  const database = await openDatabase(file);
  database.init();
  addHistory(database);
  const photographs = await Promise.all(Array.from({ length: PHOTOGRAPHS }, (_, index) => makePhotograph(index)));
  const opening: number[] = [];
  const saving: number[] = [];
  const importing: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    saving.push(await longestStatementDuringSave(database));
    opening.push((await watched(() => openDatabase(file))).pauseMs);
    // Extra bytes after the end of the image make it a new file in each round.
    const fresh = photographs.map((photograph) => Buffer.concat([photograph, Buffer.from(`${round}`)]));
    const imports = () =>
      Promise.all(fresh.map((sourceBytes) => prepareAssetLocally({ sourceBytes, mimeType: 'image/jpeg' })));
    importing.push((await watched(imports)).pauseMs);
  }
  const row = { bare: UNNOTICED_MS, unit: 'ms', goal: 1 };
  return [
    { ...row, what: `opening ${HISTORY_ROWS} history entries`, ours: median(opening) },
    { ...row, what: `saving ${HISTORY_ROWS} history entries`, ours: median(saving) },
    { ...row, what: `importing ${PHOTOGRAPHS} photographs`, ours: median(importing) },
  ];
}

/** Measures elapsed time instead of processor time, because statements may have to wait for the disk. */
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

process.stdout.write(JSON.stringify(await measurePauses()));
