import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { connect, type LocalDatabase } from '../../db/localDatabase.ts';
import { createErrorLogServerClient } from './errorLogServerClient.ts';
import { createErrorLogService, type ErrorLogEntry } from './errorLogService.ts';
import { createRendererErrorIntake } from './rendererErrorIntake.ts';
import { createResizeLoopLog } from './resizeLoopLog.ts';

const USER = '11111111-1111-4111-8111-111111111111';
let folder: string;
let database: LocalDatabase;
let time: number;
let userId: string | null;

const request = vi.fn();
const answerWith =
  (count: number) =>
  async (_path: string, { body }: { body: { operation: string; id: string } }) => ({
    success: true,
    operation: body.operation,
    id: body.id,
    count,
  });

beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tarvexbrd-errors-'));
  database = connect(path.join(folder, 'tarvex.db'));
  database.init();
  time = Date.parse('2026-01-02T03:04:05.678Z');
  userId = USER;
  request.mockReset().mockImplementation(answerWith(1));
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(async () => {
  await database.save();
  vi.restoreAllMocks();
  fs.rmSync(folder, { recursive: true, force: true });
});

function createLog() {
  const log = createErrorLogService({ database: () => database, now: () => time });
  const scope = () => ({ userId, generation: 3 });
  const provider = {
    captureAccountScope: scope,
    isAccountScopeCurrent: (given: { userId: string | null }) => given.userId === userId,
  };
  const server = createErrorLogServerClient({ requestJsonImpl: request, accountScopeProviderImpl: provider as never });
  log.connect({ currentUserId: () => userId, appVersion: '1.0', server });
  return log;
}

const rows = () => database.query<Record<string, string | number | null>>('SELECT * FROM error_logs ORDER BY rowid');
const sent = () => request.mock.calls.map(([, { body }]) => body);

it('counts quick repeats in one row, locally and on the server', async () => {
  const log = createLog();
  for (const wait of [0, 400, 900, 1000]) {
    time += wait;
    log.persist({ message: 'Out of ink', context: { try: wait } });
  }
  log.persist({ message: 'Out of ink', level: 'warn' });
  expect(rows().map(({ message, level, count }) => [message, level, count])).toEqual([
    ['Out of ink', 'error', 3],
    ['Out of ink', 'error', 1],
    ['Out of ink', 'warn', 1],
  ]);
  const { id } = rows()[0] ?? {};
  expect(sent()).toMatchObject([
    { operation: 'insert', id, source: 'main', appVersion: '1.0', context: { try: 0 }, stack: null },
    { operation: 'increment', id },
    { operation: 'increment', id },
    { operation: 'insert' },
    { operation: 'insert' },
  ]);
  expect(sent()[0]).not.toHaveProperty('userId');
});

describe('secrets', () => {
  const jwt = `eyJ${'a'.repeat(20)}.b.c`;

  it.each<[unknown, string]>([
    ['header Bearer abc.def-1 sent', 'header Bearer *** sent'],
    ['apikey=abc&x=1', 'apikey=***&x=1'],
    ["apikey:'abc' next", "apikey=***' next"],
    ['GET /a?b=1&key=abc#x', 'GET /a?b=1?key=***#x'],
    ['no key sk-proj-ab_12 here', 'no key sk-*** here'],
    [`token ${jwt}`, 'token eyJ***'],
  ])('%s', (message, kept) => {
    createLog().persist({ message });
    expect(rows()[0]?.message).toBe(kept);
  });

  it('are masked before the text is truncated', () => {
    const start = 'x'.repeat(1980);
    createLog().persist({ message: `${start} Bearer ${'secret'.repeat(50)} end` });
    createLog().persist({ message: 'y'.repeat(2500) });
    expect(rows().map(({ message }) => message)).toEqual([
      `${start} Bearer *** end`,
      `${'y'.repeat(2000)}...[truncated]`,
    ]);
  });

  it('are masked in a context, which stays valid JSON', () => {
    const nested = JSON.stringify({ apikey: 'inner-secret' });
    createLog().persist({
      message: 'x',
      context: { headers: { apikey: 'my-secret', Authorization: `Bearer ${jwt}` }, nested },
    });
    expect(JSON.parse(String(rows()[0]?.context))).toEqual({
      headers: { apikey: '***', Authorization: 'Bearer ***' },
      nested: '{"apikey":"***"}',
    });
  });
});

it('stores an error that occurs inside a transaction, even if the transaction fails', async () => {
  const log = createLog();
  const work = () => {
    database.run("INSERT INTO projects (id, name, created_at) VALUES ('p', 'Home', '')");
    log.persist({ message: 'Half way' });
    throw new Error('undone');
  };
  expect(() => database.transaction(work)).toThrow('undone');
  await log.saved();
  expect(rows()).toHaveLength(1);
  expect(database.query('SELECT * FROM projects')).toEqual([]);
});

it('sends nothing while nobody is signed in, and logs no warning', async () => {
  userId = null;
  createLog().persist({ message: 'Offline' });
  await new Promise(setImmediate);
  expect(rows()).toMatchObject([{ user_id: null }]);
  expect(request).not.toHaveBeenCalled();
  expect(console.warn).not.toHaveBeenCalled();
});

it.each([
  ['a refusal', async () => Promise.reject(Object.assign(new Error('http_500'), { code: 'http_500' })), 'http_500'],
  ['an answer of another form', async () => ({ success: true }), 'error_log_response_invalid'],
])('only logs %s by the server to the console', async (_case, answer, code) => {
  request.mockImplementation(answer);
  createLog().persist({ message: 'x' });
  await new Promise(setImmediate);
  expect(console.warn).toHaveBeenCalledWith('[errorLogService.insertRemote] remote ingest failed:', code, code);
});

it('never throws', () => {
  const log = createErrorLogService({
    database: () => {
      throw new Error('DB not initialized');
    },
  });
  const circular: Record<string, unknown> = {};
  circular.self = circular;
  for (const entry of [{ message: 'x' }, { message: null }, { message: 'x', context: circular }] as ErrorLogEntry[]) {
    expect(() => log.persist(entry)).not.toThrow();
  }
});

it('deletes rows that are too old or too many', () => {
  const log = createLog();
  const insert = (id: string, daysAgo: number) => {
    const at = new Date(time - daysAgo * 86_400_000).toISOString();
    database.run(
      "INSERT INTO error_logs (id, occurred_at, source, level, message, created_at) VALUES (?, ?, '', '', '', '')",
      [id, at],
    );
  };
  database.transaction(() => {
    for (let row = 0; row < 10_005; row += 1) insert(`recent-${row}`, row / 1000);
    insert('old', 31);
  });
  expect(log.pruneOld()).toMatchObject({ ok: true, days: 30 });
  const kept = rows();
  expect([kept.length, kept.at(-1)?.id]).toEqual([10_000, 'recent-9999']);
});

describe('error reports from pages', () => {
  it('are saved before the page gets its answer', async () => {
    const report = createRendererErrorIntake({ errorLog: createLog() });
    expect(
      await report({ message: 'Broken node', level: 'warn', stack: 'at x', context: { screen: 'board' } }),
    ).toEqual({ ok: true });
    const onDisk = connect(path.join(folder, 'tarvex.db'));
    expect(onDisk.query('SELECT source, level, message, stack FROM error_logs')).toEqual([
      { source: 'renderer', level: 'warn', message: 'Broken node', stack: 'at x' },
    ]);
    expect(await report(null)).toEqual({ ok: true });
    expect(rows()).toHaveLength(1);
  });

  it('count notices of the resize observer separately', async () => {
    const resizeLoopLog = createResizeLoopLog({ getDirectory: () => folder, enabled: true, now: () => new Date(0) });
    const report = createRendererErrorIntake({ errorLog: createLog(), resizeLoopLog });
    const notice = 'ResizeObserver loop completed with undelivered notifications.';
    expect(await report({ message: notice, context: { screen: 'board' } })).toEqual({ ok: true, recorded: false });
    expect(await report({ message: notice, context: { screen: '../etc' } })).toEqual({ ok: true, recorded: false });
    expect(resizeLoopLog.counts()).toEqual({ board: 1, unknown: 1 });
    expect(fs.readFileSync(path.join(folder, 'resize-observer-loop.log'), 'utf8')).toMatch(
      /^\{"at":".*","screen":"board","n":1\}\n/,
    );
    expect(await report({ message: notice.padEnd(161, '.') })).toEqual({ ok: true });
  });
});
