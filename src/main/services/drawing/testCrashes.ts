/**
 * For tests: interrupts the repository at a chosen file operation, as if the process had ended, and checks the files on
 * disk.
 */
import { cpSync, existsSync, mkdtempSync, readdirSync, rmSync, statSync, truncateSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { PublicDrawingDocument } from '../../../shared/drawing/drawingDocument.ts';
import { codedError, messageOf } from '../../../shared/errors/codedError.ts';
import { localFileStorageService as disk, type LocalFileStorage } from '../storage/localFileStorageService.ts';
import { mediaIdForBuffer } from './drawingImages.ts';
import { drawingDocumentAssetPath } from './drawingPaths.ts';
import { createDrawingMultiPageRepository } from './drawingRepository.ts';
import type { DrawingRepository } from './repositoryContract.ts';

export interface CrashScenario {
  name: string;
  /** The folder with the documents. It is never changed. */
  template: string;
  /** True if a crash may leave the new page in a document that is otherwise unchanged. */
  mayMix?: boolean;
  /** Changes the documents in a folder once. */
  operate(repository: DrawingRepository): Promise<unknown>;
}

/** The end of the process, or an operation that the system refuses, for example because the disk is full. */
export type Interruption = 'kill' | 'failure';

type Random = () => number;

/** Returns the same numbers for the same seed. */
export function seededRandom(seed: number): Random {
  let state = seed;
  return () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 32;
  };
}

/**
 * Interrupts the operation at some of its file operations, each time on a fresh copy of the folder, and opens the
 * documents again. They must be in the state before or after the operation, and only after it if the operation had
 * already reported success.
 */
export async function interruptAtSteps(
  { name, template, operate, mayMix = false }: CrashScenario,
  {
    random,
    interruption,
    chooseSteps,
    rounds = 1,
  }: { random: Random; interruption: Interruption; chooseSteps: (count: number) => number[]; rounds?: number },
): Promise<number> {
  const counting = createCrashingFiles(random);
  const first = {
    before: await contentOf(template),
    after: await withCopy(template, async (rootDir) => {
      await operate(createDrawingMultiPageRepository({ rootDir, localFiles: counting.files }));
      return contentOf(rootDir);
    }),
  };
  const count = counting.steps();

  async function interrupt(rootDir: string, step: number, { before, after }: typeof first): Promise<void> {
    const interrupted = createCrashingFiles(random, step, interruption);
    const operation = operate(createDrawingMultiPageRepository({ rootDir, localFiles: interrupted.files }));
    const outcome = await Promise.race([
      operation.then(
        () => 'done',
        () => 'failed',
      ),
      interrupted.crashed.then(() => 'killed'),
    ]);
    const found = await contentOf(rootDir);
    const isMixed = mayMix && found.every((line) => before.includes(line) || after.includes(line));
    if (isSame(found, after) || (outcome !== 'done' && (isMixed || isSame(found, before)))) return;
    const unexpected = found.filter((line) => !after.includes(line));
    const missing = after.filter((line) => !found.includes(line));
    throw new Error([`${outcome}, found`, ...unexpected, 'instead of', ...missing].join('\n'));
  }

  for (const firstStep of chooseSteps(count)) {
    const steps = [firstStep, ...Array.from({ length: rounds - 1 }, () => 1 + Math.floor(random() * count))];
    await withCopy(template, async (rootDir) => {
      for (const [round, step] of steps.entries()) {
        const expected = round === 0 ? first : await expectedNext(rootDir);
        await interrupt(rootDir, step, expected);
        await assertWritable(rootDir);
      }
    }).catch((cause) => {
      throw new Error(`${name}, ${interruption} at steps ${steps.join(', ')} of ${count}: ${messageOf(cause)}`, {
        cause,
      });
    });
  }
  return count;

  async function expectedNext(rootDir: string): Promise<typeof first> {
    const after = withCopy(rootDir, async (copy) => {
      // This may fail because nothing is left to do, for example if a page is already restored.
      await operate(openForTest(copy)).catch(() => {});
      return contentOf(copy);
    });
    return { before: await contentOf(rootDir), after: await after };
  }
}

/** Creates a file layer that never answers after the crash. Data that was not flushed before is damaged. */
export function createCrashingFiles(
  random: Random,
  crashAt = Number.POSITIVE_INFINITY,
  interruption: Interruption = 'kill',
) {
  const { promise: crashed, resolve: noteCrash } = Promise.withResolvers<void>();
  const unflushed = new Set<string>();
  const closeOpenFiles = new Set<() => Promise<void>>();
  let steps = 0;
  let isCrashed = false;

  function never<Result>(): Promise<Result> {
    return new Promise(() => {});
  }

  async function step<Result>(change: () => Promise<Result>, changePartly: () => void = () => {}): Promise<Result> {
    if (isCrashed) return never();
    steps += 1;
    if (interruption === 'failure' && steps === crashAt) throw codedError('ENOSPC');
    if (interruption === 'failure' || steps < crashAt) return read(change);
    isCrashed = true;
    changePartly();
    for (const file of unflushed) {
      if (existsSync(file)) truncateSync(file, Math.floor(random() * statSync(file).size));
    }
    for (const close of closeOpenFiles) await close();
    noteCrash();
    return never();
  }

  async function read<Result>(look: () => Promise<Result>): Promise<Result> {
    if (isCrashed) return never();
    const result = await look().catch((error) => (isCrashed ? never<Result>() : Promise.reject(error)));
    return isCrashed ? never() : result;
  }

  function removeSome(folder: string): void {
    if (!existsSync(folder)) return;
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) removeSome(path);
      else if (random() < 0.5) rmSync(path);
    }
  }

  const files: LocalFileStorage = {
    ...disk,
    exists: (file) => read(() => disk.exists(file)),
    lstat: (file) => read(() => disk.lstat(file)),
    stat: (file) => read(() => disk.stat(file)),
    readJson: (file, fallback) => read(() => disk.readJson(file, fallback)),
    readFile: ((file: string) => read(() => disk.readFile(file))) as LocalFileStorage['readFile'],
    readDir: ((folder: string, options: { withFileTypes: true }) =>
      read(() => disk.readDir(folder, options))) as LocalFileStorage['readDir'],
    makeDir: (folder, options) => step(() => disk.makeDir(folder, options)),
    removeDir: (folder, options) =>
      step(
        () => disk.removeDir(folder, options),
        () => removeSome(folder),
      ),
    removeFile: (file, options) =>
      existsSync(file) ? step(() => disk.removeFile(file, options)) : read(async () => false),
    link: (existing, created) => step(() => disk.link(existing, created)),
    rename: (source, target) =>
      step(async () => {
        if (unflushed.delete(source)) unflushed.add(target);
        return disk.rename(source, target);
      }),
    async open(file, flags, mode) {
      const isWritten = flags === 'wx';
      const open = async () => {
        const opened = await disk.open(file, flags, mode);
        if (isCrashed) await opened.close();
        return opened;
      };
      const handle = await (isWritten ? step(open) : read(open));
      const close = handle.close.bind(handle);
      const writeFile = handle.writeFile.bind(handle);
      closeOpenFiles.add(close);
      if (isWritten) unflushed.add(file);
      return Object.assign(handle, {
        close: () => (closeOpenFiles.delete(close) && !isCrashed ? close() : never<void>()),
        writeFile: (data: Uint8Array) => step(() => writeFile(data)),
        // The test needs no real flush, which would take most of the time.
        sync: () => (isWritten ? step(async () => void unflushed.delete(file)) : read(async () => {})),
      });
    },
  };
  return { files, crashed, steps: () => steps };
}

/** Returns everything that a user would see, with one line for each manifest and page, and without generated ids. */
async function contentOf(rootDir: string): Promise<string[]> {
  return withCopy(rootDir, async (copy) => {
    const repository = openForTest(copy);
    const names = readdirSync(copy).filter((name) => name.startsWith('drawing_'));
    const rows = await repository.list();
    if (rows.length !== names.length) throw new Error(`only ${rows.length} of ${names.length} documents open`);
    const lines: string[] = [];
    for (const { id } of rows) {
      const first = await repository.load(id);
      for (const media of first.overlayMedia) {
        const bytes = await disk.readFile(drawingDocumentAssetPath(id, media.fileName, copy));
        if ((await mediaIdForBuffer(bytes)) !== media.id) throw new Error('a picture is damaged');
      }
      const { title, documentBackground, pageSetup, pageChrome, masterPage, overlayMedia, pages } = first;
      const master = masterPage.overlayJson;
      lines.push(JSON.stringify({ title, documentBackground, pageSetup, pageChrome, master, overlayMedia }));
      for (const [position, page] of pages.entries()) {
        lines.push(JSON.stringify({ position, ...pageContentOf(await repository.load(id, { pageId: page.id })) }));
      }
    }
    return lines.sort();
  });
}

function pageContentOf({ page }: PublicDrawingDocument): object {
  const { title, canvasBackground, overlayJson, measure, importBatchId, canvasWidth } = page;
  return { title, canvasBackground, overlayJson, measure, importBatchId, canvasWidth };
}

/** Opens the folder like a new start of the program, but without real flushes, which would take most of the time. */
export function openForTest(rootDir: string): DrawingRepository {
  return createDrawingMultiPageRepository({ rootDir, localFiles: createCrashingFiles(Math.random).files });
}

function isSame(first: readonly string[], second: readonly string[]): boolean {
  return first.length === second.length && first.every((line, position) => line === second[position]);
}

/** Checks that a document that can be opened can also be saved. */
async function assertWritable(rootDir: string): Promise<void> {
  await withCopy(rootDir, async (copy) => {
    const repository = openForTest(copy);
    for (const { id } of await repository.list()) {
      const { revision, pageRevision } = await repository.load(id);
      const title = 'Saved after the crash';
      await repository.save({ id, expectedRevision: revision, expectedPageRevision: pageRevision, title });
      const reloaded = await openForTest(copy).load(id);
      if (reloaded.title !== title) throw new Error('the next save was not kept');
    }
  });
}

async function withCopy<Result>(folder: string, task: (copy: string) => Promise<Result>): Promise<Result> {
  const copy = mkdtempSync(join(tmpdir(), 'drawing-crash-'));
  try {
    cpSync(folder, copy, { recursive: true });
    return await task(copy);
  } finally {
    rmSync(copy, { recursive: true, force: true });
  }
}
