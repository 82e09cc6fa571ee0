import { spawn } from 'node:child_process';
import { once } from 'node:events';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { DatabaseSync } from 'node:sqlite';
import { setImmediate } from 'node:timers/promises';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { DATABASE_DAMAGED } from './damagedFile.ts';
import { connect, openDatabase } from './localDatabase.ts';
import { INDEXES, TABLES } from './schema.ts';

let folder: string;
let file: string;

beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tarvexbrd-db-'));
  file = path.join(folder, 'tarvexboard', 'tarvex.db');
});
afterEach(() => {
  vi.restoreAllMocks();
  fs.rmSync(folder, { recursive: true, force: true });
});

const now = '2026-01-02T03:04:05.678Z';
const addProject = 'INSERT INTO projects (id, name, created_at) VALUES (?, ?, ?)';

function onDisk<Row>(sql: string): Row[] {
  const database = new DatabaseSync(file, { readOnly: true });
  try {
    return database.prepare(sql).all() as Row[];
  } finally {
    database.close();
  }
}

function writeLarge(): void {
  const database = connect(file);
  database.exec('CREATE TABLE photographs (bytes BLOB)');
  for (let row = 0; row < 250; row += 1) database.run('INSERT INTO photographs VALUES (?)', [new Uint8Array(50_000)]);
  database.saveDb();
}

/** Creates a database file as an older version of the program would have left it. */
function writeOlder(sql: string): void {
  fs.mkdirSync(path.dirname(file), { recursive: true });
  const older = new DatabaseSync(file);
  older.exec(sql);
  older.close();
}

describe('schema', () => {
  it('is created for a new file and unchanged when the file is opened again', async () => {
    connect(file).init();
    const layout = onDisk("SELECT type, name, sql FROM sqlite_master WHERE name NOT LIKE 'sqlite_%' ORDER BY rowid");
    expect(layout).toHaveLength(Object.keys(TABLES).length + Object.keys(INDEXES).length);
    expect(fs.readdirSync(path.dirname(file))).toEqual(['tarvex.db']);
    const again = connect(file);
    again.init();
    await again.save();
    expect(onDisk("SELECT type, name, sql FROM sqlite_master WHERE name NOT LIKE 'sqlite_%' ORDER BY rowid")).toEqual(
      layout,
    );
  });

  it('adds missing columns to older tables', () => {
    writeOlder(`
      CREATE TABLE jobs (id TEXT PRIMARY KEY, type TEXT NOT NULL, status TEXT NOT NULL, task_id TEXT, ack INTEGER, created_at TEXT);
      CREATE TABLE library_items (id TEXT PRIMARY KEY, name TEXT, asset_type TEXT, folder_id TEXT, source TEXT, asset_id TEXT, created_at TEXT);
      INSERT INTO library_items (id, name) VALUES ('kept', 'Oak')`);
    const database = connect(file);
    database.init();
    database.run("INSERT INTO jobs (id, type, status, board_id, user_id) VALUES ('j', 'video', 'done', 'b', 'u')");
    expect(database.query('SELECT id, name, user_id FROM library_items')).toEqual([
      { id: 'kept', name: 'Oak', user_id: null },
    ]);
  });

  const olderBoards = `
    CREATE TABLE projects (id TEXT PRIMARY KEY, name TEXT NOT NULL, created_at TEXT NOT NULL);
    CREATE TABLE boards (id TEXT PRIMARY KEY, project_id TEXT NOT NULL, name TEXT NOT NULL, nodes_json TEXT,
      created_at TEXT NOT NULL, updated_at TEXT NOT NULL, canvas_id TEXT, canvases_json TEXT, forgotten TEXT);
    INSERT INTO projects VALUES ('p', 'Home', '${now}');`;

  it('rebuilds the boards table of older versions and keeps all values', () => {
    writeOlder(`${olderBoards}
      INSERT INTO boards VALUES ('b', 'p', 'Plan', '[1]', '${now}', '${now}', 'second', '[{"id":"second"}]', 'x')`);
    const database = connect(file);
    database.init();
    expect(database.query('SELECT * FROM boards')).toMatchObject([
      {
        id: 'b',
        project_id: 'p',
        name: 'Plan',
        nodes_json: '[1]',
        canvas_id: 'second',
        canvases_json: '[{"id":"second"}]',
        revision: 0,
      },
    ]);
    database.run('UPDATE boards SET project_id = NULL');
    expect(
      database.query("SELECT name FROM sqlite_master WHERE tbl_name = 'boards' AND name LIKE 'idx%'"),
    ).toHaveLength(5);
  });

  it('keeps old rows without a name, and those whose folder no longer exists', () => {
    writeOlder(`${olderBoards.replace('name TEXT NOT NULL, nodes_json', 'name TEXT, nodes_json')}
      CREATE TABLE library_folders (id TEXT PRIMARY KEY, name TEXT NOT NULL, created_at TEXT NOT NULL);
      CREATE TABLE library_items (id TEXT PRIMARY KEY, name TEXT NOT NULL, asset_type TEXT, source TEXT, asset_id TEXT,
        folder_id TEXT REFERENCES library_folders(id), created_at TEXT);
      PRAGMA foreign_keys = OFF;
      INSERT INTO library_items (id, name, folder_id) VALUES ('oak', 'Oak', 'gone');
      INSERT INTO boards VALUES ('b', 'gone', NULL, '', '${now}', '${now}', '', '', '')`);
    const database = connect(file);
    database.init();
    expect(database.query('SELECT id, name, project_id FROM boards')).toEqual([
      { id: 'b', name: 'Untitled Board', project_id: null },
    ]);
    expect(database.query('SELECT id, folder_id FROM library_items')).toEqual([{ id: 'oak', folder_id: null }]);
  });
});

it('detects damage in a file that is loaded in the background', async () => {
  writeLarge();
  const image = fs.readFileSync(file);
  const half = image.length / 2;
  for (const damaged of [image.subarray(0, half), Buffer.from(image).fill(7, half)]) {
    fs.writeFileSync(file, damaged);
    await expect(openDatabase(file)).rejects.toMatchObject({ code: DATABASE_DAMAGED });
  }
});

describe('statements', () => {
  it('stores whole numbers without a fraction in text columns', () => {
    const database = connect(file);
    database.exec('CREATE TABLE t (text TEXT, real REAL, bytes BLOB)');
    database.run('INSERT INTO t VALUES (?, ?, ?)', [5, 0.5, new Uint8Array([1, 2])]);
    expect(database.query('SELECT * FROM t')).toEqual([{ text: '5', real: 0.5, bytes: new Uint8Array([1, 2]) }]);
  });

  it('rolls back a transaction that fails', () => {
    const database = connect(file);
    database.init();
    const work = () => {
      database.run(addProject, ['p', 'Home', now]);
      database.run(addProject, ['p', 'Again', now]);
    };
    expect(() => database.transaction(work)).toThrow(/UNIQUE constraint failed/);
    expect(database.query('SELECT * FROM projects')).toEqual([]);
  });
});

describe('saves', () => {
  it('writes a backup copy at every tenth save and enforces foreign keys after saving', async () => {
    const database = connect(file);
    database.init();
    database.run(addProject, ['p', 'Home', now]);
    database.run("INSERT INTO boards (id, project_id, name, created_at, updated_at) VALUES ('b', 'p', 'Plan', '', '')");
    for (let save = 2; save <= 9; save += 1) save % 2 ? database.saveDb() : await database.save();
    expect(fs.existsSync(`${file}.bak`)).toBe(false);
    await database.save();
    expect(fs.readFileSync(`${file}.bak`).equals(fs.readFileSync(file))).toBe(true);
    database.run("DELETE FROM projects WHERE id = 'p'");
    expect(database.query('SELECT * FROM boards')).toEqual([]);
  });

  it('refuses to save inside a transaction', () => {
    const database = connect(file);
    database.init();
    expect(() =>
      database.transaction(() => {
        database.run(addProject, ['p', 'Home', now]);
        database.saveDb();
      }),
    ).toThrow(/inside a transaction/);
    expect(onDisk('SELECT * FROM projects')).toEqual([]);
  });

  it('combines simultaneous saves into one and rejects all of them when it fails', async () => {
    const database = connect(file);
    database.init();
    const renames = vi.spyOn(fs, 'renameSync');
    await Promise.all(Array.from({ length: 20 }, () => database.save()));
    expect(renames).toHaveBeenCalledTimes(1);
    fs.rmSync(path.dirname(file), { recursive: true });
    fs.writeFileSync(path.dirname(file), 'in the way');
    const outcomes = await Promise.allSettled([database.save(), database.save()]);
    expect(outcomes.map(({ status }) => status)).toEqual(['rejected', 'rejected']);
    fs.rmSync(path.dirname(file));
    await database.save();
    expect(onDisk('SELECT * FROM projects')).toEqual([]);
  });

  it('finishes background saves at once when the program quits, and writes nothing without one', async () => {
    const database = connect(file);
    database.init();
    database.run(addProject, ['p', 'Home', now]);
    database.finishSaves();
    expect(onDisk('SELECT id FROM projects')).toEqual([]);
    const running = database.save();
    await setImmediate();
    await setImmediate();
    database.finishSaves();
    expect(onDisk('SELECT id FROM projects')).toEqual([{ id: 'p' }]);
    database.run(addProject, ['q', 'Office', now]);
    const waiting = database.save();
    database.finishSaves();
    expect(onDisk('SELECT id FROM projects')).toEqual([{ id: 'p' }, { id: 'q' }]);
    await Promise.all([running, waiting]);
    expect(onDisk('SELECT id FROM projects')).toEqual([{ id: 'p' }, { id: 'q' }]);
  });

  it('does not overwrite a blocking save with an older image', async () => {
    const database = connect(file);
    database.init();
    const gathered = database.save();
    await setImmediate();
    await setImmediate();
    // The backup is complete by now, but its promise hasn't been resolved yet.
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 200);
    database.run(addProject, ['p', 'Home', now]);
    database.saveDb();
    await gathered;
    expect(onDisk('SELECT id FROM projects')).toEqual([{ id: 'p' }]);
  });

  it.each([
    ['a new database', async () => connect(file)],
    [
      'a database loaded in the background',
      async () => {
        writeLarge();
        return openDatabase(file);
      },
    ],
  ])('saves only complete transactions of %s while other statements run', async (_name, open) => {
    const database = await open();
    database.exec("CREATE TABLE accounts (owner TEXT, amount INTEGER); INSERT INTO accounts VALUES ('a', 0), ('b', 0)");
    database.exec('CREATE TABLE ballast (page BLOB)');
    for (let page = 0; page < 250; page += 1) database.run('INSERT INTO ballast VALUES (?)', [new Uint8Array(50_000)]);
    let amount = 0;
    for (let round = 0; round < 10; round += 1) {
      const asked = amount;
      let done = false;
      const saved = database.save().then(() => {
        done = true;
      });
      while (!done) {
        amount += 1;
        database.run('BEGIN TRANSACTION');
        database.run("UPDATE accounts SET amount = ? WHERE owner = 'a'", [amount]);
        database.run("UPDATE accounts SET amount = ? WHERE owner = 'b'", [-amount]);
        database.run('COMMIT');
        await setImmediate();
      }
      await saved;
      const [a, b] = onDisk<{ amount: number }>('SELECT amount FROM accounts ORDER BY owner');
      expect((a?.amount ?? 0) + (b?.amount ?? 1)).toBe(0);
      expect(a?.amount).toBeGreaterThanOrEqual(asked);
    }
  });

  it('keeps every completed save when the process is killed at any moment', async () => {
    const script = `
      import fs from 'node:fs';
      import { connect } from ${JSON.stringify(path.join(import.meta.dirname, 'localDatabase.ts'))};
      const database = connect(${JSON.stringify(file)});
      database.exec('CREATE TABLE IF NOT EXISTS saved (number INTEGER PRIMARY KEY, ballast BLOB)');
      const report = (number) => fs.writeSync(1, number + '\\n');
      for (let number = Number(process.argv[1]); ; number += 1) {
        database.run('INSERT INTO saved VALUES (?, ?)', [number, new Uint8Array(5_000)]);
        if (number % 3 === 0) database.saveDb();
        else await database.save();
        report(number);
      }`;
    let reported = 0;
    while (reported < 200) {
      const child = spawn(process.execPath, ['--no-warnings', '--input-type=module', '-e', script, `${reported + 1}`]);
      const lastLine = reported + Math.ceil(Math.random() * 40);
      const lines = createInterface({ input: child.stdout });
      lines.on('line', (line) => {
        reported = Number(line);
        if (reported === lastLine) setTimeout(() => child.kill('SIGKILL'), Math.random() * 10);
      });
      await Promise.all([once(child, 'close'), once(lines, 'close')]);
      expect(child.signalCode).toBe('SIGKILL');
      const kept = onDisk<{ number: number }>('SELECT number FROM saved ORDER BY number').map(({ number }) => number);
      expect(kept.slice(0, reported)).toEqual(Array.from({ length: reported }, (_, index) => index + 1));
      // The last save may have reached the disk before the process could report it.
      reported = kept.length;
    }
  }, 240_000);
});
