/*
 * Runs the recovery on real files in a temporary folder. Before each test a database with one
 * folder row, Oak, is saved until a backup lies beside it, and the modules are loaded anew. A test
 * then spoils the file, answers the dialog through a fake host and checks which rows can be read
 * and which files remain. The variables `db` and `openLocalDatabase` are replaced by `restart()`,
 * so the helpers must read them at call time.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { MessageBox } from '../../desktop/contract.ts';

let folder: string;
let file: string;
let db: typeof import('../db/index.ts');
let openLocalDatabase: typeof import('./databaseRecovery.ts').openLocalDatabase;

/** Loads fresh modules, like a new start of the program, so that the database is opened again. */
async function restart() {
  // Without the reset, the imports would return the cached modules, which still hold the open
  // database. Nothing is opened here; that is left to `initDb` or `openLocalDatabase`.
  vi.resetModules();
  db = await import('../db/index.ts');
  ({ openLocalDatabase } = await import('./databaseRecovery.ts'));
}

beforeEach(async () => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tarvexbrd-recovery-'));
  file = path.join(folder, 'tarvex.db');
  vi.stubEnv('DB_FILE_PATH', file);
  await restart();
  await db.initDb();
  db.getDb().init();
  db.getDb().run("INSERT INTO library_folders (id, name, created_at) VALUES ('f', 'Oak', '')");
  // Saves nine times, because the tests read `tarvex.db.bak` and expect Oak in it.
  for (let save = 2; save <= 10; save += 1) await db.getDb().save();
  await restart();
});
afterEach(() => {
  vi.unstubAllEnvs();
  fs.rmSync(folder, { recursive: true, force: true });
});

/** Simulates a user who clicks the button with this label, if it exists. */
function userPressing(label: string) {
  const shown: MessageBox[] = [];
  // Has to throw: after a plain return, the recovery would go on and replace the file although the
  // user quit.
  const exit = vi.fn((): never => {
    throw new Error('exited');
  });
  const message = async (box: MessageBox) => {
    shown.push(box);
    // A label that isn't offered gives -1, which the recovery treats as quitting.
    return box.buttons.indexOf(label);
  };
  return { shown, exit, host: { application: { locale: 'en-US', exit }, dialogs: { message } } };
}

const folders = () => db.getDb().query('SELECT name FROM library_folders');
const overwriteWithText = () => fs.writeFileSync(file, 'no database at all '.repeat(500));
const overwriteLastPages = () => {
  const image = fs.readFileSync(file);
  // The first half stays intact, so the start of the file still looks like a database.
  fs.writeFileSync(file, image.fill(7, image.length / 2));
};
/**
 * Leaves a file of 0 bytes, which counts as damaged and not as missing.
 */
const truncate = () => fs.truncateSync(file);
/** What a crash between the two steps of a recovery leaves. */
const remove = () => fs.renameSync(file, `${file}.damaged`);

it.each([
  ['Start from the copy', 'another content', overwriteWithText, [{ name: 'Oak' }]],
  ['Start from the copy', 'damaged pages', overwriteLastPages, [{ name: 'Oak' }]],
  ['Start from the copy', 'no content', truncate, [{ name: 'Oak' }]],
  ['Start from the copy', 'another name', remove, [{ name: 'Oak' }]],
  ['Start empty', 'another content', overwriteWithText, []],
  ['Start empty', 'another name', remove, []],
])('offers "%s" for a file with %s, and keeps the original file', async (label, _damage, spoil, expected) => {
  const copy = fs.readFileSync(`${file}.bak`);
  spoil();
  const isMissing = !fs.existsSync(file);
  // A missing file has no damaged bytes to look for, so the backup's content stands in and both
  // checks below look for the same bytes.
  const damaged = isMissing ? copy : fs.readFileSync(file);
  const { host, shown } = userPressing(label);
  await openLocalDatabase(host);
  expect(folders()).toEqual(expected);
  expect(shown).toHaveLength(1);
  expect(shown[0]?.message).toContain(isMissing ? 'missing' : 'damaged');
  expect(shown[0]?.detail?.includes('damaged file')).toBe(!isMissing);
  // Compares contents and not names, so the test doesn't depend on how the kept file is called.
  const kept = fs.readdirSync(folder).map((name) => fs.readFileSync(path.join(folder, name)));
  expect([kept.some((file) => file.equals(damaged)), kept.some((file) => file.equals(copy))]).toEqual([true, true]);

  // The second start uses the same host, so a count that stays at 1 proves that the recovery was
  // completed and no dialog came back.
  await restart();
  await openLocalDatabase(host);
  expect([folders(), shown.length]).toEqual([expected, 1]);
});

it('asks again at the next start if the disk was too full to restore the copy', async () => {
  overwriteWithText();
  const { host, shown } = userPressing('Start from the copy');
  // The failure comes after the user's choice, while the files are being replaced. The next start
  // must still see an unfinished recovery, hence two dialogs in total.
  const flush = vi.spyOn(fs, 'fsyncSync').mockImplementation(() => {
    throw new Error('no space left on device');
  });
  await expect(openLocalDatabase(host)).rejects.toThrow('no space left on device');
  flush.mockRestore();

  await restart();
  await openLocalDatabase(host);
  expect([folders(), shown.length]).toEqual([[{ name: 'Oak' }], 2]);
});

it('changes nothing when the user quits, and does not offer a damaged backup', async () => {
  overwriteWithText();
  // Both files now hold the same text, so there is no usable copy and its button must be absent.
  fs.copyFileSync(file, `${file}.bak`);
  const { host, shown, exit } = userPressing('Quit');
  await expect(openLocalDatabase(host)).rejects.toThrow('exited');
  expect(exit).toHaveBeenCalledWith(0);
  expect(shown[0]?.buttons).toEqual(['Start empty', 'Quit']);
  expect(fs.readdirSync(folder).sort()).toEqual(['tarvex.db', 'tarvex.db.bak']);
});
