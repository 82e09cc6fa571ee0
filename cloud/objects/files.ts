/**
 * Stores objects as files that are named by their checksum, so that equal content is stored once. A file is written and
 * flushed completely before a database row refers to it. Incomplete files are therefore never served.
 */
import { createHash, randomUUID } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { access, mkdir, open, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Database, StoredObject } from '../contract.ts';
import { renameDurably, replaceFile } from '../folder.ts';

export interface ObjectFacts extends StoredObject {
  cacheControl: string | null;
  storedAt: Date;
}

/** A written file that no key refers to yet. */
export interface StagedFile {
  path: string;
  size: number;
  sha256: string;
  md5: string;
}

export type ObjectFiles = Awaited<ReturnType<typeof openObjectFiles>>;

interface ObjectRow {
  key: string;
  sha256: string;
  size: number;
  content_type: string;
  cache_control: string | null;
  stored_at: Date;
}

const COLUMNS = 'key, sha256, size, content_type, cache_control, stored_at';

export async function openObjectFiles({ folder, database }: { folder: string; database: Database }) {
  const contents = join(folder, 'contents');
  const staging = join(folder, 'staging');
  await rm(staging, { recursive: true, force: true });
  await Promise.all([contents, staging].map((path) => mkdir(path, { recursive: true, mode: 0o700 })));
  await sweep(folder, contents, database);

  const pathOf = (sha256: string) => join(contents, sha256);

  async function head(bucket: string, key: string): Promise<ObjectFacts | null> {
    const [row] = await database.sql<ObjectRow>(`select ${COLUMNS} from api.objects where bucket = $1 and key = $2`, [
      bucket,
      key,
    ]);
    return row ? factsOf(row) : null;
  }

  async function stage(source: AsyncIterable<Uint8Array> | Iterable<Uint8Array>): Promise<StagedFile> {
    const path = join(staging, randomUUID());
    const sha256 = createHash('sha256');
    const md5 = createHash('md5');
    const file = await open(path, 'wx', 0o600);
    let size = 0;
    try {
      for await (const bytes of source) {
        sha256.update(bytes);
        md5.update(bytes);
        size += bytes.length;
        await file.writeFile(bytes);
      }
      await file.sync();
    } catch (error) {
      await file.close();
      await rm(path, { force: true });
      throw error;
    }
    await file.close();
    return { path, size, sha256: sha256.digest('hex'), md5: md5.digest('base64') };
  }

  const discard = (staged: StagedFile) => rm(staged.path, { force: true });

  /** Assigns the file to a key. Returns null if the key exists and may not be replaced. */
  async function publish(
    bucket: string,
    key: string,
    staged: StagedFile,
    options: { contentType: string; cacheControl?: string; replace: boolean },
  ): Promise<StoredObject | null> {
    const target = pathOf(staged.sha256);
    if (await exists(target)) await discard(staged);
    else await renameDurably(staged.path, target);
    const taken = options.replace
      ? `do update set sha256 = excluded.sha256, size = excluded.size, content_type = excluded.content_type,
           cache_control = excluded.cache_control, stored_at = excluded.stored_at`
      : 'do nothing';
    const [row] = await database.sql<ObjectRow>(
      `insert into api.objects (bucket, key, sha256, size, content_type, cache_control)
         values ($1, $2, $3, $4, $5, $6) on conflict (bucket, key) ${taken} returning ${COLUMNS}`,
      [bucket, key, staged.sha256, staged.size, options.contentType, options.cacheControl ?? null],
    );
    return row ? factsOf(row) : null;
  }

  return {
    head,
    stage,
    discard,
    publish,

    async read(bucket: string, key: string): Promise<Uint8Array | null> {
      const facts = await head(bucket, key);
      return facts && (await readFile(pathOf(facts.sha256)));
    },

    /** `end` is the last byte. */
    open(facts: StoredObject, range: { start?: number; end?: number } = {}) {
      return createReadStream(pathOf(facts.sha256), range);
    },

    async *stream(bucket: string, key: string, range?: { start: number; end: number }): AsyncIterable<Uint8Array> {
      const facts = await head(bucket, key);
      if (!facts) throw new Error(`No object ${key} in ${bucket}.`);
      yield* createReadStream(pathOf(facts.sha256), range);
    },

    async write(
      bucket: string,
      key: string,
      bytes: Uint8Array | AsyncIterable<Uint8Array>,
      contentType: string,
    ): Promise<StoredObject> {
      const staged = await stage(bytes instanceof Uint8Array ? [bytes] : bytes);
      const stored = await publish(bucket, key, staged, { contentType, replace: true });
      if (!stored) throw new Error(`${key} could not be stored in ${bucket}.`);
      return stored;
    },

    async copy(bucket: string, from: string, to: string): Promise<StoredObject | null> {
      const [row] = await database.sql<ObjectRow>(
        `insert into api.objects (bucket, key, sha256, size, content_type, cache_control)
           select bucket, $3, sha256, size, content_type, cache_control from api.objects where bucket = $1 and key = $2
           on conflict (bucket, key) do update set sha256 = excluded.sha256, size = excluded.size,
             content_type = excluded.content_type, cache_control = excluded.cache_control
           returning ${COLUMNS}`,
        [bucket, from, to],
      );
      return row ? factsOf(row) : null;
    },

    async remove(bucket: string, key: string): Promise<void> {
      await database.sql('delete from api.objects where bucket = $1 and key = $2', [bucket, key]);
    },
  };
}

/**
 * Deletes files without a key. Must run before the store accepts requests, because it would delete files of running
 * uploads. Deletes nothing once a second database has used the folder, for example since `TARVEXBRD_DATABASE_URL` was
 * set: each database knows only its own files, so it would delete all files of the other one.
 */
async function sweep(folder: string, contents: string, database: Database): Promise<void> {
  const rows = await database.sql<{ sha256: string }>('select distinct sha256 from api.objects');
  const files = await readdir(contents);
  const sharedMark = join(folder, 'used-by-several-databases');
  // A database without objects is new, so existing files belong to another one.
  if (rows.length === 0 && files.length > 0) await replaceFile(sharedMark, '');
  if (await exists(sharedMark)) return;
  const named = new Set(rows.map((row) => row.sha256));
  await Promise.all(files.filter((file) => !named.has(file)).map((file) => rm(join(contents, file))));
}

async function exists(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}

function factsOf(row: ObjectRow): ObjectFacts {
  return {
    key: row.key,
    size: row.size,
    contentType: row.content_type,
    sha256: row.sha256,
    cacheControl: row.cache_control,
    storedAt: row.stored_at,
  };
}
