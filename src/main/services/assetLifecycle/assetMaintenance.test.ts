/*
 * Tests the maintenance of local files, logs and jobs with a real database and real files in a
 * temporary folder. Each test gets a new folder and database, and the parts under test receive
 * them together with a fixed time, so ages and limits can be checked to the millisecond. The cases
 * cover the scan for unused files, its schedule and settings, the size of the logs, the choice of
 * repairs to log and the clearing of old jobs at startup. The folder is removed only after the
 * database has been saved.
 */
import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { ALL_AI_JOBS, typesOf } from '../../../shared/ai/aiJobTable.ts';
import { connect, type LocalDatabase } from '../../db/localDatabase.ts';
import { bindAppPaths } from '../../utils/appPaths.ts';
import { createAssetCacheMaintenanceLogRepository } from './assetCacheMaintenanceLogRepository.ts';
import { finishRepair } from './assetCacheRepairLogService.ts';
import { createLocalCacheCleanupScheduler, resolveLocalCacheCleanupConfig } from './localAssetCacheCleanupScheduler.ts';
import { createLocalAssetCacheCleanupService } from './localAssetCacheCleanupService.ts';
import { createMaintenanceService } from './maintenanceService.ts';

const NOW = Date.parse('2026-03-04T05:06:07.000Z');
const HOUR = 60 * 60 * 1000;
const DAY = 24 * HOUR;

let folder: string;
let images: string;
let database: LocalDatabase;
/**
 * The cleanup reads this through a function, so a test can sign the user out after the parts have
 * been created.
 */
let userId: string | null;
const isoAt = (ms: number) => new Date(NOW + ms).toISOString();

beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tarvexbrd-maintenance-'));
  // The app paths have to point to the new folder before a part looks for its files there.
  bindAppPaths({ userDataFolder: folder, packaged: false, platform: 'linux' });
  images = path.join(folder, 'assets', 'images');
  fs.mkdirSync(images, { recursive: true });
  database = connect(path.join(folder, 'tarvex.db'));
  database.init();
  userId = 'somebody';
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(console, 'log').mockImplementation(() => {});
});
afterEach(async () => {
  // Waits for the save first, so that no write reaches the folder after it has been removed.
  await database.save();
  vi.restoreAllMocks();
  fs.rmSync(folder, { recursive: true, force: true });
});

function addFile(name: string, ageMs = 2 * DAY): void {
  // The modification time is set after writing, since writing would set it to the real time. The
  // default of two days makes a file old enough to be a candidate.
  fs.writeFileSync(path.join(images, name), name);
  fs.utimesSync(path.join(images, name), new Date(NOW - ageMs), new Date(NOW - ageMs));
}
function createParts() {
  // Both parts use the same database, so a test can check with SQL what the cleanup has logged.
  const logs = createAssetCacheMaintenanceLogRepository({ database: () => database, now: () => NOW });
  const cleanup = createLocalAssetCacheCleanupService({
    logs,
    database: () => database,
    currentUserId: () => userId,
    now: () => NOW,
  });
  return { logs, cleanup };
}

describe('the cleanup of the asset folder', () => {
  it('finds files that no record of any account refers to, and deletes nothing', async () => {
    // The references are one revision behind, which the result reports as one unsynced board.
    const board = { id: 'b', name: '', created_at: '', updated_at: '', revision: 5, references_synced_revision: 4 };
    const insert = (table: string, row: Record<string, string | number>) =>
      database.run(
        `INSERT INTO ${table} (${Object.keys(row)}) VALUES (${Object.keys(row).map(() => '?')})`,
        Object.values(row),
      );
    // The board was deleted a day ago, but its image must still count as used.
    insert('boards', { ...board, nodes_json: '[{"data":{"assetId":"on-board"}}]', deleted_at: isoAt(-DAY) });
    // The entry belongs to another account than the current one. One id lies deep in the options
    // and the other in edges that are stored as an object, so both formats are searched.
    insert('history', {
      id: 'h',
      type: 't',
      status: 's',
      created_at: '',
      user_id: 'another',
      options: '{"passes":[{"maskAssetId":"deep-in-history"}]}',
      edges: '{"first":{"assetId":"on-edge"}}',
    });
    insert('library_items', { id: 'l', name: '', asset_type: '', created_at: '', asset_id: 'in-library' });
    for (const used of ['on-board', 'deep-in-history', 'on-edge', 'in-library']) addFile(`${used}.png`);
    // One millisecond too young to be a candidate. The next file is exactly a day old and does
    // count, although it is an unfinished download.
    addFile('young.png', DAY - 1);
    addFile('orphan.png.part', DAY);
    // With the partial file this makes 61 candidates. The four used files and the young one are
    // not among them.
    for (let index = 0; index < 60; index += 1) addFile(`${index}.png`);
    const before = fs.readdirSync(images);

    const { cleanup } = createParts();
    expect(cleanup.getLocalCacheCleanupSnapshot()).toMatchObject({ reason: 'not_scanned', ok: true });
    const snapshot = await cleanup.cleanLocalAssetCache();
    expect(snapshot).toMatchObject({
      ok: true,
      skipped: true,
      reason: 'supabase_admin_unavailable',
      candidateCount: 61,
      protectedCount: 61,
      deleted: 0,
      rowsTruncated: true,
      localProtectionCounts: { boards: { scanned: 1, added: 1, unsynced: 1 }, history: { added: 2 } },
    });
    // The snapshot is cut to 50 rows, but the log below has an item for each of the 61 candidates.
    expect(snapshot.rows).toHaveLength(50);
    expect(fs.readdirSync(images)).toEqual(before);
    const [logged] = database.query('SELECT status, candidate_count FROM local_cache_cleanup_runs');
    expect(logged).toMatchObject({ status: 'skipped', candidate_count: 61 });
    expect(database.query('SELECT 1 FROM local_cache_cleanup_run_items')).toHaveLength(61);

    // Without a user, the scan still runs and is not skipped; only the remote guard reports the
    // missing session.
    userId = null;
    expect(await cleanup.scanLocalAssetCacheCleanup()).toMatchObject({
      skipped: false,
      remoteGuard: { ok: false, reason: 'no_user_session' },
    });
  });

  it('returns errors, and logs only scans', async () => {
    addFile('1.png');
    // The collection of used ids now fails, which must stop the cleanup instead of making the file
    // look unused.
    database.exec('DROP TABLE history');
    const { cleanup } = createParts();
    const strict = await cleanup.cleanLocalAssetCache();
    expect(strict).toMatchObject({ ok: false, skipped: true });
    expect(strict.reason).toMatch(/^local_asset_reference_lookup_failed: /);
    // The failed cleanup leaves no run in the log, while the failed scan below is stored with its
    // status.
    expect(database.query('SELECT 1 FROM local_cache_cleanup_runs')).toHaveLength(0);
    expect(await cleanup.scanLocalAssetCacheCleanup()).toMatchObject({ ok: false });
    expect(database.query('SELECT status FROM local_cache_cleanup_runs')).toEqual([{ status: 'failed' }]);
  });

  // With the interval of one day, a run exactly a day ago is due again. A time in the future, as
  // after a change of the clock, does not start a run.
  it.each([
    ['no run yet', null, 1],
    ['a run an hour ago', isoAt(-HOUR), 0],
    ['a run a day ago', isoAt(-DAY), 1],
    ['a run in the future', isoAt(HOUR), 0],
  ])('runs automatically after %s: %s', async (_case, finishedAt, runs) => {
    vi.useFakeTimers();
    const cleanLocalAssetCache = vi.fn().mockResolvedValue({ deleted: 0, failedCount: 0, skipped: false });
    const scheduler = createLocalCacheCleanupScheduler({
      env: {},
      cleanup: { cleanLocalAssetCache },
      logs: { getLatestLocalCacheCleanupRun: () => ({ ok: true, row: finishedAt && { finishedAt } }) as never },
      // The scheduler compares this fixed time with the last run. The fake timers only move its
      // start delay.
      now: () => NOW,
    });
    expect(scheduler.startLocalCacheCleanupScheduler()).toMatchObject({ started: true });
    // A second start must not set another timer; otherwise the count below would be 2.
    expect(scheduler.startLocalCacheCleanupScheduler()).toMatchObject({ started: false });
    // Two minutes is the default start delay of 120,000 ms, so a run that is due has just begun.
    await vi.advanceTimersByTimeAsync(2 * 60 * 1000);
    vi.useRealTimers();
    expect(cleanLocalAssetCache).toHaveBeenCalledTimes(runs);
  });

  it('reads its settings with both prefixes', () => {
    expect(resolveLocalCacheCleanupConfig({}, {})).toEqual({
      enabled: true,
      killSwitch: false,
      intervalMs: DAY,
      startDelayMs: 120_000,
    });
    const settings = {
      TARVEXBRD_LOCAL_CACHE_CLEANUP_INTERVAL_MS: '5',
      TARVEXBRD_LOCAL_CACHE_CLEANUP_ENABLED: '',
      SORN_LOCAL_CACHE_CLEANUP_ENABLED: 'off',
    };
    // The interval of 5 ms is raised to one hour. The empty setting counts as not given, so the
    // one with the other prefix turns the cleanup off.
    expect(resolveLocalCacheCleanupConfig({}, settings)).toMatchObject({ enabled: false, intervalMs: HOUR });
  });
});

it('keeps the maintenance logs small', async () => {
  const { logs, cleanup } = createParts();
  addFile('1.png');
  // The scan logs itself, with one item and the fixed time. The loop adds 39 older runs with the
  // same row, which makes 40 runs and 40 items.
  const snapshot = await cleanup.scanLocalAssetCacheCleanup();
  for (let day = 1; day < 40; day += 1) {
    await logs.recordLocalCacheCleanupRun({ finishedAt: isoAt(-day * DAY), snapshot, rows: snapshot.rows });
  }
  // One entry on each side of the limit of 30 days, so exactly one of them is deleted.
  for (const age of [29, 31]) logs.recordAssetCacheRepairLog({ createdAt: isoAt(-age * DAY), assetId: ' ' });
  const pruned = logs.pruneAssetCacheMaintenanceLogs();
  // 30 of 40 runs and the items of 5 runs stay. The 46 deleted rows are far below the 1,000 that
  // start a VACUUM.
  expect(pruned).toMatchObject({ ok: true, deleted: { runs: 10, items: 35, repairLogs: 1 }, vacuumed: false });
  // The other runs were logged without a mode and are stored as "clean", so "scan" shows that the
  // newest one was kept and found.
  expect(logs.getLatestLocalCacheCleanupRun().row).toMatchObject({ mode: 'scan', finishedAt: isoAt(0) });
  expect(logs.pruneAssetCacheMaintenanceLogs()).toMatchObject({ saved: false });
});

it('logs a repaired asset once, for the reader that requests it', async () => {
  const recordRepairLog = vi.fn();
  const result = { status: 'repaired_from_remote', assetId: 'a', repaired: true };
  const load = { source: 'asset_load' };
  // An image that is merely displayed does not log a repair that succeeded.
  await finishRepair([load], result, { recordRepairLog });
  expect(recordRepairLog).not.toHaveBeenCalled();
  const history = { source: 'history_asset', historyId: 'h', references: [{ refType: 'x' }, { refType: 'x' }] };
  // Three requests share the read, and two of them want a log line, but only one is written. The
  // caller gets the same result object back, not a copy.
  expect(await finishRepair([load, history, history], result, { recordRepairLog })).toBe(result);
  expect(recordRepairLog.mock.calls).toEqual([
    [expect.objectContaining({ source: 'history_asset', historyId: 'h', refTypes: ['x'], repaired: true })],
  ]);
});

it('keeps only those jobs at startup that can still produce a result', async () => {
  // path.join resolves this to the assets folder, which is also where the job id "../assets" would
  // lead from the temp folder. It must still exist at the end.
  const neighbour = path.join(folder, 'temp', '..', 'assets');
  // This folder must go although the job of the same name keeps its row.
  fs.mkdirSync(path.join(folder, 'temp', 'old-success'), { recursive: true });
  // The last element is the status expected after the start. If it is missing, the row must be
  // gone, as for jobs with ack 1, the cancelled one and the running one that is drawn here.
  const jobs: [id: string, type: string, status: string, ack: number, left?: string][] = [
    ['drawn here', 'tile_manager', 'running', 0],
    ...ALL_AI_JOBS.filter(({ runsOn }) => runsOn === 'server')
      .flatMap(typesOf)
      .map((type): [string, string, string, number, string] => [`runs as ${type}`, type, 'running', 0, 'running']),
    ['team-tile', 'team_tile_manager', 'running', 0, 'failed'],
    ['team-failed', 'team_upscaler', 'failed', 0, 'failed'],
    ['team-seen', 'team_upscaler', 'failed', 1],
    ['cancelled', 'upscale', 'cancelled', 0],
    ['old-success', 'upscale', 'success', 0, 'success'],
    ['seen-success', 'upscale', 'success', 1],
    ['../assets', 'upscale', 'success', 0, 'success'],
  ];
  for (const [id, type, status, ack] of jobs) {
    // Created two days ago, yet the running server jobs are expected to stay running. Only the
    // running team tile job is expected to change to failed.
    const values = [id, type, status, ack, isoAt(-2 * DAY)];
    database.run('INSERT INTO jobs (id, type, status, ack, created_at) VALUES (?, ?, ?, ?, ?)', values);
  }
  // Leftovers of printing and downloading that belong to no job and must be removed as well.
  for (const name of ['print-', 'download-']) fs.writeFileSync(path.join(folder, 'temp', name + randomUUID()), 'x');
  await createMaintenanceService({ database: () => database, now: () => NOW }).runStartupMaintenance();
  // Keeps the order of insertion, which the query restores with rowid, so the two lists can be
  // compared directly.
  const left = jobs.flatMap(([id, , , , status]) => (status ? [{ id, status }] : []));
  expect(database.query('SELECT id, status FROM jobs ORDER BY rowid')).toEqual(left);
  expect(fs.readdirSync(path.join(folder, 'temp'))).toEqual([]);
  expect(fs.existsSync(neighbour)).toBe(true);
});
