/** The local database: held in memory for the whole run, on disk as one whole image of the last save. */
import { DatabaseSync, type StatementSync } from 'node:sqlite';
import { codedError, messageOf } from '../../shared/errors/codedError.ts';
import { localFileStorageService as files } from '../services/storage/localFileStorageService.ts';
import { copyPathOf, DATABASE_DAMAGED, loadImage, loadInBackground } from './damagedFile.ts';
import { createImageWriter } from './imageWriter.ts';
import { bringToCurrentLayout } from './layout.ts';

export type SqlValue = string | number | bigint | null | Uint8Array;
export type SqlRow = Record<string, SqlValue>;

export interface LocalDatabase {
  /** Brings the tables to the current layout and saves, in the background if the layout was current already. */
  init(): void;
  /** One statement with its values for the "?" in it. */
  run(sql: string, params?: readonly SqlValue[]): void;
  query<Row extends object = SqlRow>(sql: string, params?: readonly SqlValue[]): Row[];
  /** One or more statements without values. */
  exec(sql: string): void;
  /** All or nothing. The work must not wait for anything. */
  transaction<Result>(work: () => Result): Result;
  readonly inTransaction: boolean;
  /**
   * Writes the whole image; when it returns, the image outlives a crash. It holds up the event loop for as long as it
   * takes: use `save` wherever the caller can wait.
   */
  saveDb(): void;
  /** The same promise without holding up the loop. All calls made while an image is being written share the next one. */
  save(): Promise<void>;
}

/** Statements in steady use are few; the limit only guards against texts that are built anew each time. */
const MAX_PREPARED = 300;

/** Reading more than this at once would block the event loop. Smaller files are opened sooner without another thread. */
const LARGE_FILE_BYTES = 8 * 1024 * 1024;

export async function openDatabase(filePath: string): Promise<LocalDatabase> {
  const isLarge = files.existsSync(filePath) && files.statSync(filePath).size > LARGE_FILE_BYTES;
  return isLarge ? operationsOn(await loadInBackground(filePath), { filePath, isStored: true }) : connect(filePath);
}

export function connect(filePath: string): LocalDatabase {
  files.ensureDirSync(files.dirname(filePath));
  const database = new DatabaseSync(':memory:');
  const image = files.existsSync(filePath) ? files.readFileSync(filePath) : null;
  // Some disks leave an empty file after a power cut. Started as new, it would soon replace the copy, too.
  const isLost = image?.length === 0 && files.existsSync(copyPathOf(filePath));
  if (isLost) throw codedError(DATABASE_DAMAGED, { message: 'the file is empty' });
  // A new database starts from an image, too: only such a one can be copied while statements go on.
  loadImage(database, image?.length ? image : emptyImage());
  return operationsOn(database, { filePath, isStored: Boolean(image?.length) });
}

function operationsOn(
  database: DatabaseSync,
  { filePath, isStored }: { filePath: string; isStored: boolean },
): LocalDatabase {
  database.exec('PRAGMA foreign_keys = ON');
  const { saveDb, save } = createImageWriter(database, filePath);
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
      bringToCurrentLayout(self);
      // A large file takes seconds, which the start need not wait for when the file is as good as the new one.
      if (isStored && layoutVersion() === before) save().catch(reportUnsaved);
      else saveDb();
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
  };
  return self;
}

function reportUnsaved(error: unknown): void {
  console.error('[localDatabase] the first save has failed:', messageOf(error));
}

function emptyImage(): Uint8Array {
  const database = new DatabaseSync(':memory:');
  database.exec('PRAGMA user_version = 0');
  return database.serialize();
}

/** The engine takes every number for a fraction, and a text column would then keep 5 as "5.0". */
function bindable(value: SqlValue): SqlValue {
  return Number.isSafeInteger(value) ? BigInt(value as number) : value;
}
