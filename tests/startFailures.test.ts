/** Problems at the start lead to a message or a repair, never to a process that hangs. */
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { beforeAll, expect, it, vi } from 'vitest';
import { browserFolders, discardAfterRun, makeTestFolder } from '../src/desktop/testFolders.ts';
import { type LocalCloud, launchProgram, signUp, startLocalCloud, startProgram } from './support/program.ts';

let cloud: LocalCloud;
/**
 * Replaced by each call of databaseIn, so a test has to call that before it starts a program.
 */
let profile: string;

beforeAll(async () => {
  cloud = await startLocalCloud();
});

/**
 * Makes a new profile and returns the place of the database in it. The folders exist afterwards
 * but the file does not, so each test decides whether to leave it out, damage it or fill it.
 */
function databaseIn(userData: string): string {
  profile = makeTestFolder('tarvexbrd-start');
  discardAfterRun(...browserFolders(join(profile, '.config', userData)));
  const file = join(profile, '.config', userData, 'tarvexboard', 'tarvex.db');
  mkdirSync(dirname(file), { recursive: true });
  return file;
}

/**
 * The boards have no revision column here. The last test relies on this to see that the tables
 * were upgraded.
 */
const OLDER_TABLES = `
  CREATE TABLE projects (id TEXT PRIMARY KEY, name TEXT NOT NULL, created_at TEXT NOT NULL);
  CREATE TABLE boards (id TEXT PRIMARY KEY, project_id TEXT NOT NULL, name TEXT NOT NULL,
    created_at TEXT NOT NULL, updated_at TEXT NOT NULL);`;
const OLDER_BOARD = `
  INSERT INTO boards VALUES ('b', 'p', 'Plan', '2020-01-01T00:00:00.000Z', '2020-01-01T00:00:00.000Z');`;

/**
 * A view takes the name that the table needs. SQLite does not let a table and a view share a name,
 * and a view cannot be altered like a table.
 */
function writeViewInsteadOfTable(file: string): void {
  const database = new DatabaseSync(file);
  database.exec("CREATE VIEW boards AS SELECT 'b' AS id");
  database.close();
}

// Each row gives the name of the case, the code in the message, the environment that causes the
// problem and a change to the database.
it.each<[string, string, Record<string, string>, (database: string) => void]>([
  ['no browser', 'browser_not_found', { TARVEXBRD_BROWSER: '/none' }, () => {}],
  ['no display', 'display_missing', { TARVEXBRD_HEADLESS: '0', DISPLAY: '', WAYLAND_DISPLAY: '' }, () => {}],
  [
    'an invalid setting',
    'team_asset_protocol_v2_configuration_invalid',
    { TEAM_PLAN_ASSET_PROTOCOL_V2_ENABLED: 'yes' },
    () => {},
  ],
  ['a database that it cannot migrate', 'startup_initialization_failed', {}, writeViewInsteadOfTable],
])('shows an error and exits when it finds %s', async (_case, code, env, spoil) => {
  // The database has to be prepared before the program is launched, since the start is what is
  // tested.
  spoil(databaseIn('tarvexbrd'));
  // Outside of tests, the message is written to the console if no dialog can be shown.
  const noBox = { TARVEXBRD_TESTING: '0', DISPLAY: '' };
  // The settings of the case come last and win over the common ones.
  const { exited, log } = await launchProgram({ cloud, profile, env: { ...noBox, ...env } });
  // Waiting for the exit is the actual check against hanging: a process that stays would let the
  // test run into its time limit.
  expect(await exited).toBe(1);
  expect(log()).toContain(`앱을 시작하지 못했습니다.`);
  expect(log()).toContain(`문의하실 때 알려 주세요: ${code}`);
});

it('shows an error if the running program does not respond', async () => {
  databaseIn('tarvexbrd');
  const frozen = await startProgram({ cloud, profile });
  // The first program must be fully open before it is stopped, so that the second one finds it
  // running.
  await frozen.page('main');
  // A stopped process still exists and holds what it has opened, but it answers nothing.
  frozen.process.kill('SIGSTOP');
  const second = await launchProgram({ cloud, profile, env: { TARVEXBRD_TESTING: '0', DISPLAY: '' } });
  expect(await second.exited).toBe(1);
  expect(second.log()).toContain('program_not_responding');
  // A stopped process cannot carry out a normal quit, so it is killed.
  await frozen.kill();
});

it('stays on the home page if the program ended while a document hung, and says which one', async () => {
  databaseIn('tarvexbrd');
  const program = await startProgram({ cloud, profile });
  const { userId } = await signUp(program, { email: 'mina@example.com', password: 'correct horse 1' });
  await program.invoke('project:create-catalog', { expectedUserId: userId, projectId: 'proj_a', name: 'Home' });
  const board = { id: 'board_a', name: 'Kitchen', nodes: [] } as never;
  await program.invoke('board:create', { expectedUserId: userId, projectId: 'proj_a', board });
  const created = await program.invoke('pages:create', { boardId: 'board_a', title: 'Endless' });
  const id = 'page' in created ? created.page?.id : '';
  const page = await program.page('main');
  await page.evaluate((place) => location.assign(place), `#/pages?id=board_a&page=${id}`);
  // The loop blocks the page for good, so the call is not awaited. The error that it gives when
  // the program is killed is expected and dropped.
  void page.evaluate('for (;;);').catch(() => {});
  // The kill has to wait for this file. Without it, the next start would have no record of the
  // page that hung.
  await vi.waitUntil(() => existsSync(join(program.userData, 'broken-page')), { timeout: 60_000 });
  await program.kill();

  const next = await startProgram({ cloud, profile });
  const home = await next.page('main');
  await home.getByText('Endless').waitFor();
  // Accepts the home page both with its address and with an empty one.
  expect(await home.evaluate(() => location.hash.replace('#/home', ''))).toBe('');
  expect(await next.quit()).toBe(0);
});

it('starts again right after closing, and opens the link that started it', async () => {
  databaseIn('tarvexbrd');
  const closing = await startProgram({ cloud, profile });
  const page = await closing.page('main');
  // The listener is set before quitting, because the window could close before a later one is
  // ready.
  const closed = page.waitForEvent('close');
  const ended = closing.quit();
  // The window is gone, but the process may still be busy with ending. The next start is meant to
  // fall into this gap.
  await closed;
  const program = await startProgram({ cloud, profile, args: [`tarvexboard://invite/${'A'.repeat(43)}`] });
  await program.page('main');
  await vi.waitFor(() => expect(program.log()).toContain('[LinkInvite] Invite link received'));
  // Both processes must end normally: the old one despite the new start, and the new one after it.
  expect([await ended, await program.quit()]).toEqual([0, 0]);
});

it('starts with an empty database if the old one is damaged and the user agrees', async () => {
  const database = databaseIn('tarvexbrd');
  // 19 characters repeated 500 times make 9,500 bytes. They lack the header of an SQLite file, so
  // it cannot be opened as a database.
  writeFileSync(database, 'no database at all '.repeat(500));
  const program = await startProgram({ cloud, profile });
  // The main window is expected only after this question has been answered, so the answer comes
  // before the wait for it.
  program.dialogs.answer('message', '비우고 시작');
  await program.page('main');
  expect(await program.quit()).toBe(0);
  // The damaged file must be kept under a new name, exactly once, and not be deleted.
  const kept = readdirSync(dirname(database)).filter((name) => name.startsWith('tarvex.db.damaged-'));
  expect(kept).toHaveLength(1);
});

it('uses the data folder and database of an older version if its own path is not usable', async () => {
  const older = new DatabaseSync(databaseIn('sorn-app'));
  older.exec(`${OLDER_TABLES}
    INSERT INTO projects VALUES ('p', 'Home', '2020-01-01T00:00:00.000Z');
    ${OLDER_BOARD}`);
  older.close();
  // A plain file stands where the folder would have to be, so the folder cannot be created.
  writeFileSync(join(profile, '.config', 'tarvexbrd'), 'in the way');

  const program = await startProgram({ cloud, profile });
  await program.page('main');
  expect(await program.quit()).toBe(0);
  const upgraded = new DatabaseSync(join(profile, '.config', 'sorn-app', 'tarvexboard', 'tarvex.db'));
  // The board is still there and has a revision of 0, a column that the old table lacked. The old
  // database was therefore upgraded in place.
  expect(upgraded.prepare('SELECT id, name, revision FROM boards').all()).toEqual([
    { id: 'b', name: 'Plan', revision: 0 },
  ]);
  upgraded.close();
});
