/** ZIP archives in memory. */
import { PassThrough, Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { crc32 } from 'node:zlib';
import yauzl from 'yauzl';
import yazl from 'yazl';

export interface ZipEntry {
  readonly name: string;
  readonly folder: boolean;
  /** The uncompressed size from the header. Reading fails if the content has another length. */
  readonly size: number;
  bytes(): Promise<Uint8Array>;
  stream(): Readable;
  text(): Promise<string>;
  /** Reads only the first bytes, to recognize the type of a large file. */
  start(): Promise<Uint8Array>;
}

export interface ZipArchive {
  /** In the order of the archive. */
  entries(): readonly ZipEntry[];
  entry(name: string): ZipEntry | null;
  /** Replaces an entry at its position, or adds it at the end. */
  set(name: string, content: string | Uint8Array): void;
  remove(name: string): boolean;
}

export interface ZipOptions {
  /** From 0 (no compression) to 9 (best compression). */
  compressionLevel?: number;
  /** The time of every entry. With a fixed time, equal archives are identical in every byte. */
  modified?: Date;
}

/** A small file of somebody else can contain entries of many gigabytes, so only smaller ones are kept in memory. */
const MOST_BYTES_IN_MEMORY = 16 * 1024 * 1024;

export function createZipArchive(entries: Iterable<ZipEntry> = []): ZipArchive {
  const byName = new Map([...entries].map((entry) => [entry.name, entry]));
  return {
    entries: () => [...byName.values()],
    entry: (name) => byName.get(name) ?? null,
    set: (name, content) => void byName.set(name, heldEntry(name, content)),
    remove: (name) => byName.delete(name),
  };
}

/** Lists the entries without decompressing them. Throws if a name leads out of the archive. */
export async function loadZipArchive(bytes: Uint8Array): Promise<ZipArchive> {
  const buffer = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  return archiveOf(await yauzl.fromBufferPromise(buffer, { lazyEntries: true }));
}

/** Like `loadZipArchive`, but reads from the file only what is needed. The archive is closed when `use` has finished. */
export async function withZipArchive<Result>(
  path: string,
  use: (archive: ZipArchive) => Promise<Result>,
): Promise<Result> {
  const file = await yauzl.openPromise(path, { lazyEntries: true, autoClose: false });
  try {
    return await use(await archiveOf(file));
  } finally {
    file.close();
  }
}

export async function generateZip(archive: ZipArchive, options: ZipOptions = {}): Promise<Buffer> {
  const { compressionLevel = 9, modified: mtime = new Date() } = options;
  const file = new yazl.ZipFile();
  const output = file.outputStream.pipe(new PassThrough());
  const fail = (error: Error) => output.destroy(error);
  file.on('error', fail);
  const written = buffer(output);
  written.catch(() => {}); // It may fail before it is returned.
  for (const entry of archive.entries()) {
    if (entry.folder) {
      file.addEmptyDirectory(entry.name, { mtime });
      continue;
    }
    // OpenDocument and Hangul files are recognized by this entry, which must be uncompressed and without extra fields.
    const format = entry.name === 'mimetype' ? { compressionLevel: 0, forceDosTimestamp: true } : { compressionLevel };
    if (entry.size > MOST_BYTES_IN_MEMORY) {
      file.addReadStreamLazy(entry.name, { mtime, ...format }, (add) => add(null, entry.stream().on('error', fail)));
    } else file.addBuffer(Buffer.from(await entry.bytes()), entry.name, { mtime, ...format });
  }
  file.end();
  return written;
}

async function archiveOf(file: yauzl.ZipFile): Promise<ZipArchive> {
  const entries: ZipEntry[] = [];
  for await (const entry of file.eachEntry()) entries.push(packedEntry(file, entry));
  const names = entries.filter(({ folder }) => !folder).map(({ name }) => name);
  // Other programs may read the first of two entries with the same name, and this one the last.
  if (new Set(names).size < names.length) throw new Error('zip: two entries have the same name');
  return createZipArchive(entries);
}

function heldEntry(name: string, content: string | Uint8Array): ZipEntry {
  const bytes = typeof content === 'string' ? Buffer.from(content) : content;
  return {
    name,
    folder: false,
    size: bytes.byteLength,
    bytes: async () => bytes,
    stream: () => Readable.from([bytes]),
    text: async () => Buffer.from(bytes).toString('utf8'),
    start: async () => bytes,
  };
}

function packedEntry(file: yauzl.ZipFile, entry: yauzl.Entry): ZipEntry {
  async function* content(): AsyncGenerator<Buffer> {
    let checksum = 0;
    for await (const chunk of await file.openReadStreamPromise(entry)) {
      checksum = crc32(chunk, checksum);
      yield chunk;
    }
    if (checksum !== entry.crc32) throw new Error(`zip entry is damaged: ${entry.fileName}`);
  }
  const bytes = () => buffer(content());
  return {
    name: entry.fileName,
    folder: entry.fileName.endsWith('/'),
    size: entry.uncompressedSize,
    bytes,
    stream: () => Readable.from(content()),
    text: async () => (await bytes()).toString('utf8'),
    async start() {
      for await (const chunk of await file.openReadStreamPromise(entry)) return chunk;
      return new Uint8Array();
    },
  };
}
