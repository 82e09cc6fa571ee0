/** Exports a large tour, compared with only hashing and copying the same files. */
import { createHash, randomBytes } from 'node:crypto';
import { constants, createReadStream } from 'node:fs';
import { copyFile, mkdir, open, readdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { ChannelEvent } from '../src/desktop/contract.ts';
import { runVrAccountOperation } from '../src/main/services/vr/account/vrAccountScope.ts';
import { vrAssetDir } from '../src/main/services/vr/account/vrPaths.ts';
import { createVrProjectArchiveService } from '../src/main/services/vr/archives/vrProjectArchiveService.ts';
import { createAssetId } from '../src/main/services/vr/assets/vrImportAssetCopy.ts';
import type { DialogHost } from '../src/main/services/vr/exports/exportDestination.ts';
import type { ExportTask } from '../src/main/services/vr/exports/exportTask.ts';
import { createVrExportZipService } from '../src/main/services/vr/exports/vrExportZipService.ts';
import { createVrBuilderCoordinator } from '../src/main/services/vr/projects/vrBuilderCoordinator.ts';
import { openAccount } from './account.ts';
import { type Measured, median, timed } from './table.ts';
import { type Costs, watched } from './watched.ts';

const ROUNDS = 3;
const FILES = 8;
/**
 * 8 files of 128 MiB make the 1 GiB that the report names. Change the label too if you change one
 * of them.
 */
const FILE_BYTES = 128 * 1024 ** 2;
/**
 * This limit and the next one are reported as the bare value with a goal of 1, so a ratio above 1
 * means that the limit was exceeded. With 150 MB the ratio is 0.75.
 */
const MOST_MEMORY_MB = 200;
const LONGEST_PAUSE_MS = 50;

export async function measureTourExports(): Promise<Measured[]> {
  const { folder } = await openAccount();
  const target = join(folder, 'exported');
  await mkdir(target);
  const viewer = join(folder, 'viewer');
  await mkdir(viewer);
  await writeFile(join(viewer, 'index.html'), '');
  const { projectId, files } = await runVrAccountOperation(makeLargeTour);
  // Replaces the desktop program: the save dialog accepts the suggested path at once, and every
  // folder asked for is `target`. The cast is needed because only these members exist.
  const host = {
    application: { folder: () => target },
    windows: { fromPage: () => null },
    dialogs: { save: async ({ defaultPath = '' }) => defaultPath },
  } as unknown as DialogHost;
  const event = { sender: {} } as ChannelEvent;
  // Nobody keeps the controller, so the signal never aborts. Progress is ignored.
  const task: ExportTask = { signal: new AbortController().signal, begin: () => {}, advance: () => {} };
  const { exportVrproj } = createVrProjectArchiveService(host);
  const { exportZip } = createVrExportZipService(host, viewer);

  const ours: number[] = [];
  const bare: number[] = [];
  const costs: Costs[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const backup = () => runVrAccountOperation(() => exportVrproj(event, { projectId }, task));
    // `watched` runs inside the clock, so its own work counts towards the time of the backup.
    ours.push(await timed(async () => costs.push(await watched(backup))));
    // Emptying after each side is necessary: `hashAndCopy` uses the same names in each round and
    // refuses to overwrite. It also keeps the disk from filling up with copies of 1 GiB.
    await emptyFolder(target);
    bare.push(await timed(() => hashAndCopy(files, target)));
    await emptyFolder(target);
  }
  // The ZIP export runs once and without a clock. Only its memory and pauses count, together with
  // those of the three backups.
  costs.push(await watched(() => runVrAccountOperation(() => exportZip(event, projectId, task))));
  const memoryMb = Math.max(...costs.map((cost) => cost.memoryMb));
  const pauseMs = Math.max(...costs.map((cost) => cost.pauseMs));
  return [
    { what: 'backup of a 1 GiB tour', ours: median(ours), bare: median(bare), unit: 'ms', goal: 1.3 },
    { what: 'extra memory, beside what is allowed', ours: memoryMb, bare: MOST_MEMORY_MB, unit: 'MB', goal: 1 },
    { what: 'longest pause, beside what is allowed', ours: pauseMs, bare: LONGEST_PAUSE_MS, unit: 'ms', goal: 1 },
  ];
}

/**
 * Creates one scene with a video hotspot per file. Each hotspot names the asset whose folder holds
 * the file, which ties the files to the project. The paths are returned so that the baseline can
 * read exactly the same data.
 */
async function makeLargeTour() {
  const store = createVrBuilderCoordinator({ scheduleUnreferencedVrAssetsExclusive: async () => {} });
  const { project } = await store.createProject({ title: 'Large', persist: true });
  const files: string[] = [];
  const infoHotspots: object[] = [];
  for (let index = 0; index < FILES; index += 1) {
    const assetId = createAssetId();
    await mkdir(vrAssetDir(assetId), { recursive: true });
    const file = join(vrAssetDir(assetId), 'original.mp4');
    await writeRandomFile(file);
    files.push(file);
    infoHotspots.push({ id: `${index}`, mediaType: 'video', video: { assetId, fileName: 'film.mp4' } });
  }
  await store.saveConfig({ ...project, scenes: { hall: { name: 'Hall', infoHotspots } } });
  return { projectId: project.id, files };
}

/**
 * Writes the same random piece 128 times. Random bytes hardly compress, and the repetition is 1
 * MiB apart, too far for deflate to find. `wx` fails if the file already exists.
 */
async function writeRandomFile(path: string): Promise<void> {
  const piece = randomBytes(1024 ** 2);
  const handle = await open(path, 'wx');
  for (let written = 0; written < FILE_BYTES; written += piece.length) await handle.write(piece);
  // Flushes now, so that the disk isn't still busy with these files during the first measurement.
  await handle.sync();
  await handle.close();
}

/** Does the minimum for a safe backup: hash, copy and flush. */
async function hashAndCopy(files: readonly string[], target: string): Promise<void> {
  for (const [index, file] of files.entries()) {
    const hash = createHash('sha256');
    for await (const bytes of createReadStream(file, { highWaterMark: 1024 ** 2 })) hash.update(bytes);
    // The result isn't needed, only the work of calculating it.
    hash.digest();
    const copy = join(target, `${index}`);
    await copyFile(file, copy, constants.COPYFILE_EXCL);
    // `r+` opens the copy for writing and keeps its content, while `w` would empty it before the
    // flush.
    const handle = await open(copy, 'r+');
    await handle.sync();
    await handle.close();
  }
}

/**
 * Removes files only. `rm` without `recursive` throws on a folder.
 */
async function emptyFolder(folder: string): Promise<void> {
  for (const name of await readdir(folder)) await rm(join(folder, name));
}
