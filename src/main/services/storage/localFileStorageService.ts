/** The only module through which the main process accesses local files. */
import fs, { type Dirent, type MakeDirectoryOptions, type StatsFs } from 'node:fs';
import path from 'node:path';
import { type Readable, Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { pathToFileURL } from 'node:url';
import { type WriteOptions, writeFileAtomicSync } from './atomicWrite.ts';
import { fault, required } from './requiredPath.ts';
import {
  createZipArchive,
  generateZip,
  loadZipArchive,
  withZipArchive,
  type ZipArchive,
  type ZipOptions,
} from './zipArchive.ts';

type Content = string | Uint8Array;
type RemoveDirOptions = { recursive?: boolean; force?: boolean };
type RemoveFileOptions = { missingOk?: boolean };
/**
 * The flag is passed on to Node, so 'wx' makes a write fail if the file exists and 'a' appends to
 * it.
 */
type WriteFileOptions = WriteOptions & { flag?: string };

export type LocalFileStorage = typeof localFileStorageService;

/**
 * Frozen, so a method cannot be replaced on this object; a test has to mock node:fs instead, as a
 * spy on fs.renameSync does. No method uses this, so each can be passed on as a plain function. In
 * the async methods a missing path gives a rejected promise, in the sync ones an immediate throw.
 */
export const localFileStorageService = Object.freeze({
  // Any failure of access counts as false, including an empty path or a folder that may not be
  // entered, so false does not prove that the name is free.
  async exists(file: string): Promise<boolean> {
    return fs.promises.access(file).then(
      () => true,
      () => false,
    );
  },
  existsSync: (file: string): boolean => fs.existsSync(file),

  async ensureDir(folder: string): Promise<string> {
    await fs.promises.mkdir(required(folder, 'dirPath'), { recursive: true });
    return folder;
  },
  ensureDirSync(folder: string): string {
    fs.mkdirSync(required(folder, 'dirPath'), { recursive: true });
    return folder;
  },
  // Without the recursive option this fails with EEXIST if the folder exists and with ENOENT if
  // its parent does not, unlike ensureDir. A caller can use that to learn whether it was the one
  // that created the folder.
  async makeDir(folder: string, options?: MakeDirectoryOptions): Promise<string> {
    await fs.promises.mkdir(required(folder, 'dirPath'), options);
    return folder;
  },
  /** Creates a new folder whose name is the prefix followed by random characters. */
  async makeTempDir(prefix: string): Promise<string> {
    // Creates only the part before the last name: for '/a/b/job-' that is '/a/b'. With a prefix of
    // '/a/b/' it creates just '/a', so 'b' must already exist.
    await makeParent(required(prefix, 'prefixPath'));
    return fs.promises.mkdtemp(prefix);
  },
  readDir,
  readDirSync,
  async findFileByPrefix(folder: string, prefix: string): Promise<string | null> {
    // Takes the first match in the order the system lists the names, so a prefix should fit one
    // entry. Folders match too, and a missing folder rejects instead of giving null.
    const name = (await readDir(folder)).find((entry) => entry.startsWith(prefix));
    return name === undefined ? null : path.join(folder, name);
  },
  async removeDir(folder: string, { recursive = true, force = true }: RemoveDirOptions = {}): Promise<true> {
    required(folder, 'dirPath');
    // The recursive case deletes the folder with all its content. The other uses rmdir, which has
    // no force option, so forgiveMissing supplies it; a folder that is not empty still fails.
    if (recursive) await fs.promises.rm(folder, { recursive, force });
    else await fs.promises.rmdir(folder).catch((error) => forgiveMissing(error, force));
    return true;
  },
  removeDirSync(folder: string, { recursive = true, force = true }: RemoveDirOptions = {}): true {
    required(folder, 'dirPath');
    if (recursive) {
      fs.rmSync(folder, { recursive, force });
      return true;
    }
    try {
      fs.rmdirSync(folder);
    } catch (error) {
      forgiveMissing(error, force);
    }
    return true;
  },

  readFile,
  readFileSync,
  /** Returns the fallback after any error: a missing file, an unreadable one, or invalid JSON. */
  async readJson(file: string, fallback: unknown = null): Promise<unknown> {
    try {
      // Reading happens inside the try as well, so an empty path also gives the fallback.
      return JSON.parse(await readFile(file, 'utf8'));
    } catch {
      return fallback;
    }
  },
  createReadStream(file: string, options?: Parameters<typeof fs.createReadStream>[1]): fs.ReadStream {
    // An empty path throws here, but a missing file shows up later as an 'error' event of the
    // stream, which the caller must handle.
    return fs.createReadStream(required(file, 'filePath'), options);
  },

  async writeFile(file: string, data: Content, options?: WriteFileOptions): Promise<string> {
    // Writes into the file itself, so an interruption can leave it half written. For content that
    // must stay whole, use writeFileAtomicSync.
    return writeFile(file, data, options);
  },
  writeFileSync(file: string, data: Content, options?: WriteFileOptions): string {
    makeParentSync(required(file, 'filePath'));
    fs.writeFileSync(file, data, options);
    return file;
  },
  appendFileSync(file: string, data: Content, options?: WriteOptions): string {
    makeParentSync(required(file, 'filePath'));
    fs.appendFileSync(file, data, options);
    return file;
  },
  writeFileAtomicSync,
  async writeJson(file: string, value: unknown): Promise<string> {
    // Although the method is async, the write is finished before the promise is returned, so two
    // calls in a row cannot mix. It blocks the process meanwhile, for up to 60 ms of waiting if
    // the destination is locked.
    return writeFileAtomicSync(file, JSON.stringify(value, null, 2));
  },
  createWriteStream(file: string, options?: Parameters<typeof fs.createWriteStream>[1]): fs.WriteStream {
    // The folder is made synchronously because the stream starts to open the file as soon as it is
    // created.
    makeParentSync(required(file, 'filePath'));
    return fs.createWriteStream(file, options);
  },
  async open(file: string, flags?: string | number, mode?: number): Promise<fs.promises.FileHandle> {
    // Does not create the parent folder, and the caller owns the returned handle and must close
    // it.
    return fs.promises.open(required(file, 'filePath'), flags, mode);
  },

  async copyFile(source: string, destination: string): Promise<string> {
    requiredPair(source, destination);
    await makeParent(destination);
    await fs.promises.copyFile(source, destination);
    return destination;
  },
  copyFileSync(source: string, destination: string): string {
    requiredPair(source, destination);
    makeParentSync(destination);
    fs.copyFileSync(source, destination);
    return destination;
  },
  async copyFileExclusive(source: string, destination: string): Promise<string> {
    requiredPair(source, destination);
    // COPYFILE_EXCL lets the system refuse an existing destination with EEXIST, so no separate
    // check is needed that another writer could slip past. The parent folder must already exist.
    await fs.promises.copyFile(source, destination, fs.constants.COPYFILE_EXCL);
    return destination;
  },
  async rename(source: string, destination: string): Promise<string> {
    requiredPair(source, destination);
    await makeParent(destination);
    // A plain rename without the retries of renameOverSync, so a locked destination fails at once.
    // Moving to another volume fails with EXDEV.
    await fs.promises.rename(source, destination);
    return destination;
  },
  renameSync(source: string, destination: string): string {
    requiredPair(source, destination);
    makeParentSync(destination);
    fs.renameSync(source, destination);
    return destination;
  },
  async link(existing: string, created: string): Promise<string> {
    // Creates a hard link: both names then share the same content, so a write in place through one
    // is seen through the other. It fails if the new name exists or lies on another volume.
    await fs.promises.link(required(existing, 'existingPath'), required(created, 'newPath'));
    return created;
  },

  /** Returns false if the file did not exist. */
  async removeFile(file: string, { missingOk = true }: RemoveFileOptions = {}): Promise<boolean> {
    // With missingOk a missing file resolves to false; other errors, such as a refused permission,
    // still reject.
    return fs.promises.unlink(required(file, 'filePath')).then(
      () => true,
      (error) => forgiveMissing(error, missingOk),
    );
  },
  removeFileSync(file: string, { missingOk = true }: RemoveFileOptions = {}): boolean {
    required(file, 'filePath');
    try {
      fs.unlinkSync(file);
      return true;
    } catch (error) {
      return forgiveMissing(error, missingOk);
    }
  },

  // These arrow functions are async so that a missing path rejects instead of throwing at the
  // call. The lstat forms describe a symbolic link itself, the stat forms its target.
  stat: async (file: string): Promise<fs.Stats> => fs.promises.stat(required(file, 'filePath')),
  statSync: (file: string): fs.Stats => fs.statSync(required(file, 'filePath')),
  lstat: async (file: string): Promise<fs.Stats> => fs.promises.lstat(required(file, 'filePath')),
  lstatSync: (file: string): fs.Stats => fs.lstatSync(required(file, 'filePath')),
  async statFs(file: string): Promise<StatsFs | null> {
    required(file, 'filePath');
    return fs.promises.statfs(file).catch((error) => {
      // Null means that the system does not offer this call. Other errors, such as a missing path,
      // are passed on.
      if (error.code === 'ENOSYS') return null;
      throw error;
    });
  },
  realpath: async (file: string): Promise<string> => fs.promises.realpath(required(file, 'filePath')),
  realpathSync: (file: string): string => fs.realpathSync(required(file, 'filePath')),
  async chmod(file: string, mode: number): Promise<string> {
    await fs.promises.chmod(required(file, 'filePath'), mode);
    return file;
  },
  updateTimesSync(file: string, accessed: Date | number, modified: Date | number): string {
    // Plain numbers are seconds since 1970, not milliseconds, so a value from Date.now() must be
    // divided by 1000 or passed as a Date.
    fs.utimesSync(required(file, 'filePath'), accessed, modified);
    return file;
  },

  join: path.join,
  resolve: path.resolve,
  normalize: path.normalize,
  relative: path.relative,
  dirname: path.dirname,
  basename: path.basename,
  extname: path.extname,
  isAbsolute: path.isAbsolute,
  sep: path.sep,
  toNamespacedPath: path.toNamespacedPath,
  parseRoot: (file: string): string => path.parse(file).root,
  toFileUrl: (file: string): string => pathToFileURL(file).href,

  createZipArchive: (): ZipArchive => createZipArchive(),
  loadZipArchive,
  withZipArchive,
  async readZipArchive(file: string): Promise<ZipArchive> {
    return loadZipArchive(await readFile(file));
  },
  generateZipBuffer,
  async writeZipArchive(file: string, archive: ZipArchive, options?: ZipOptions) {
    // The whole archive is built in memory before the file is touched, so an archive that cannot
    // be generated leaves an existing file as it was.
    const bytes = await generateZipBuffer(archive, options);
    return { filePath: await writeFile(file, bytes), size: bytes.length };
  },
  /** Writes the output of a ZIP writer to a new file. If it fails, the caller must delete the incomplete file. */
  async writeZipArchiveStream(file: string, archive: Readable, { maxBytes = Infinity }: { maxBytes?: number } = {}) {
    // Checked before the folder is created, so a wrong argument leaves nothing on disk.
    if (typeof archive?.pipe !== 'function') throw fault('streaming zip archive is required');
    await makeParent(required(file, 'filePath'));
    let size = 0;
    // Sits between the archive and the file and counts the bytes that pass, because the total is
    // not known in advance.
    const counter = new Transform({
      transform(chunk: Uint8Array, _encoding, done) {
        size += chunk.byteLength;
        // The chunk that crosses the limit is not passed on, so the file never grows beyond
        // maxBytes. A total exactly equal to the limit is accepted.
        if (size > maxBytes) done(new Error('vrproj_archive_size_limit_exceeded'));
        else done(null, chunk);
      },
    });
    // The pipeline destroys the other streams when one fails, which closes the file. With 'wx' an
    // existing file gives EEXIST; in that case the file is not from this call, so the caller must
    // not delete it as incomplete.
    await pipeline(archive, counter, fs.createWriteStream(file, { flags: 'wx' }));
    return { filePath: file, size };
  },
});

function readFile(file: string, encoding: BufferEncoding): Promise<string>;
function readFile(file: string): Promise<Buffer>;
/**
 * Without an encoding Node returns the raw bytes; the overloads above make that visible to callers
 * as Buffer or string.
 */
async function readFile(file: string, encoding?: BufferEncoding): Promise<string | Buffer> {
  return fs.promises.readFile(required(file, 'filePath'), { encoding });
}

function readFileSync(file: string, encoding: BufferEncoding): string;
function readFileSync(file: string): Buffer;
function readFileSync(file: string, encoding?: BufferEncoding): string | Buffer {
  return fs.readFileSync(required(file, 'filePath'), { encoding });
}

function readDir(folder: string, options: { withFileTypes: true }): Promise<Dirent[]>;
function readDir(folder: string): Promise<string[]>;
/**
 * The options are passed only if given, so that the result is either plain names or Dirent
 * objects, matching the two overloads.
 */
async function readDir(folder: string, options?: { withFileTypes: true }): Promise<string[] | Dirent[]> {
  required(folder, 'dirPath');
  return options ? fs.promises.readdir(folder, options) : fs.promises.readdir(folder);
}

function readDirSync(folder: string, options: { withFileTypes: true }): Dirent[];
function readDirSync(folder: string): string[];
function readDirSync(folder: string, options?: { withFileTypes: true }): string[] | Dirent[] {
  required(folder, 'dirPath');
  return options ? fs.readdirSync(folder, options) : fs.readdirSync(folder);
}

async function writeFile(file: string, data: Content, options?: WriteFileOptions): Promise<string> {
  await makeParent(required(file, 'filePath'));
  await fs.promises.writeFile(file, data, options);
  return file;
}

async function generateZipBuffer(archive: ZipArchive, options?: ZipOptions): Promise<Buffer> {
  // Tests for the method and not for a class, so any object with an entries function gets through
  // to generateZip.
  if (typeof archive?.entries !== 'function') throw fault('zip archive is required');
  return generateZip(archive, options);
}

async function makeParent(file: string): Promise<void> {
  // Recursive mkdir accepts a folder that already exists, so this can run before each write. For a
  // bare file name the parent is '.', the current folder.
  await fs.promises.mkdir(path.dirname(file), { recursive: true });
}

function makeParentSync(file: string): void {
  fs.mkdirSync(path.dirname(file), { recursive: true });
}

/**
 * Checks both paths before anything is created or changed, and the name in the error tells which
 * one is missing.
 */
function requiredPair(source: string, destination: string): void {
  required(source, 'srcPath');
  required(destination, 'destPath');
}

/**
 * Returns false or throws, never true. The file removals return that false as their answer, while
 * the folder removals ignore it and report true.
 */
function forgiveMissing(error: unknown, forgiven: boolean): false {
  if (forgiven && (error as NodeJS.ErrnoException).code === 'ENOENT') return false;
  throw error;
}
