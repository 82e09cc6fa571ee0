/** The local database. It is held in memory while the program runs; each save writes all of it to one file. */
import { DatabaseSync, type StatementSync } from 'node:sqlite';
import { codedError } from '../../shared/errors/codedError.ts';
import { localFileStorageService as files } from '../services/storage/localFileStorageService.ts';
import { backupPathOf, DATABASE_DAMAGED, loadImage, loadInBackground } from './damagedFile.ts';
import { createImageWriter } from './imageWriter.ts';
import { migrateSchema } from './migrateSchema.ts';

export type SqlValue = string | number | bigint | null | Uint8Array;
export type SqlRow = Record<string, SqlValue>;

export interface LocalDatabase {
  /** Updates the tables to the current schema, and saves if that changed anything. */
  init(): void;
  /** Runs one statement. `params` are the values for its "?" placeholders. */
  run(sql: string, params?: readonly SqlValue[]): void;
  query<Row extends object = SqlRow>(sql: string, params?: readonly SqlValue[]): Row[];
  /** Runs one or more statements without parameters. */
  exec(sql: string): void;
  /** Commits if `work` returns and rolls back if it throws. `work` must be synchronous. */
  transaction<Result>(work: () => Result): Result;
  readonly inTransaction: boolean;
  /**
   * Saves synchronously: when it returns, the data survives a crash. It blocks the event loop meanwhile, so use `save`
   * wherever the caller can wait.
   */
  saveDb(): void;
  /** Saves without blocking the event loop. Calls made while another save is running share the next one. */
  save(): Promise<void>;
  /**
   * Saves synchronously if a call of `save` has not finished yet. For the end of the program: a background save of a
   * large database can take many seconds, and the program would exit before that.
   */
  finishSaves(): void;
}

/** The program uses far fewer different statements; the limit only keeps generated SQL from filling the memory. */
const MAX_PREPARED = 300;

/**
 * Larger files are loaded on another thread, because reading them here would block the event loop. For smaller files
 * this thread is faster.
 */
const LARGE_FILE_BYTES = 8 * 1024 * 1024;

export async function openDatabase(filePath: string): Promise<LocalDatabase> {
  const isLarge = files.existsSync(filePath) && files.statSync(filePath).size > LARGE_FILE_BYTES;
  return isLarge ? operationsOn(await loadInBackground(filePath), { filePath, isStored: true }) : connect(filePath);
}

export function connect(filePath: string): LocalDatabase {
  files.ensureDirSync(files.dirname(filePath));
  const database = new DatabaseSync(':memory:');
  const image = files.existsSync(filePath) ? files.readFileSync(filePath) : null;
  // Some disks leave an empty file or none after a power failure. Treating it as a new database would soon overwrite the
  // backup copy.
  const isLost = !image?.length && files.existsSync(backupPathOf(filePath));
  if (isLost) throw codedError(DATABASE_DAMAGED, { message: 'the file is empty or missing' });
  // A new database must also be loaded from an image: SQLite can only back up such a database while statements run.
  loadImage(database, image?.length ? image : emptyImage());
  return operationsOn(database, { filePath, isStored: Boolean(image?.length) });
}

function operationsOn(
  database: DatabaseSync,
  { filePath, isStored }: { filePath: string; isStored: boolean },
): LocalDatabase {
  database.exec('PRAGMA foreign_keys = ON');
  const { saveDb, save, finishSaves } = createImageWriter(database, filePath);
  const prepared = new Map<string, StatementSync>();

  function prepare(sql: string): StatementSync {
    const known = prepared.get(sql);
    if (known) return known;
    if (prepared.size >= MAX_PREPARED) prepared.clear();
    const statement = database.prepare(sql);
    prepared.set(sql, statement);
    return statement;
  }

  const layoutVersion = () => database.prepare('PRAGMA schema_version').get()?.schema_version;

  const self: LocalDatabase = {
    init() {
      const before = layoutVersion();
      migrateSchema(self);
      if (!isStored || layoutVersion() !== before) saveDb();
    },
    run(sql, params = []) {
      prepare(sql).run(...params.map(bindable));
    },
    query<Row>(sql: string, params: readonly SqlValue[] = []) {
      return prepare(sql).all(...params.map(bindable)) as Row[];
    },
    exec(sql) {
      database.exec(sql);
    },
    transaction(work) {
      database.exec('BEGIN IMMEDIATE');
      try {
        const result = work();
        database.exec('COMMIT');
        return result;
      } catch (error) {
        if (database.isTransaction) database.exec('ROLLBACK');
        throw error;
      }
    },
    get inTransaction() {
      return database.isTransaction;
    },
    saveDb,
    save,
    finishSaves,
  };
  return self;
}

function emptyImage(): Uint8Array {
  const database = new DatabaseSync(':memory:');
  database.exec('PRAGMA user_version = 0');
  return database.serialize();
}

/** SQLite stores every JavaScript number as a float, and a text column would then contain "5.0" instead of "5". */
function bindable(value: SqlValue): SqlValue {
  return Number.isSafeInteger(value) ? BigInt(value as number) : value;
}
