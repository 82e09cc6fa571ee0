/*
 * Checks which source a history read answers from, and what it leaves in the local copy for later
 * reads. `test.state` stands for the server and the session: a test sets `rows` to an answer or a
 * refusal, or `userId` to null to be signed out, and then calls `test.history`. Several tests
 * depend on the order of their calls, because a list from the server is saved and read back once
 * the server refuses.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { HistoryPageAnswer } from '../../../shared/channels/history.ts';
import { refusal } from '../project/testClient.ts';
import { createTestHistory, desktopId, USER } from './testHistory.ts';

/**
 * Made anew before each test, because reads save rows that could otherwise show up in the next
 * one.
 */
let test: ReturnType<typeof createTestHistory>;
beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
  test = createTestHistory();
});
afterEach(async () => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  await test.remove();
});

/**
 * The cast holds only for filters that ask for metadata, such as `returnMeta`, `sidebar` or
 * `page`. Other queries return a bare array.
 */
const query = async (filters: object) => (await test.history.query(filters)) as HistoryPageAnswer;
const list = async (filters: object) => {
  const answer = await test.history.query(filters);
  return (Array.isArray(answer) ? answer : answer.entries).map(({ id }) => Number(id.slice(-12)));
};
/**
 * Entry n is created on day n of March 2026 in UTC (months count from 0), so a larger number is a
 * newer entry. Fields in `more` replace the defaults.
 */
const add = (n: number, more: object = {}) =>
  test.local.insertLocalHistoryEntry({
    id: desktopId(n),
    type: 'IMG2IMG',
    status: 'success',
    userId: USER,
    engineName: 'Engine',
    createdAt: new Date(Date.UTC(2026, 2, n)).toISOString(),
    ...more,
  });

it('answers from the server, and from the local copy when the server fails, but not when it denies access', async () => {
  add(1);
  // Only a request with a condition on the user gets the row, so a query without it would miss the
  // expected total of 1.
  test.state.rows = ({ query }) => (query.has('user_id') ? [{ id: desktopId(2), type: 'VIDEO' }] : []);
  expect(await query({ returnMeta: true })).toMatchObject({
    source: 'remote',
    total: 1,
    entries: [{ id: desktopId(2) }],
  });
  // This code is not a denial, so the copy answers. It lists entry 2 as well, because the first
  // query saved it.
  test.state.rows = () => refusal('out of order', 'XX000');
  expect(await query({ returnMeta: true })).toMatchObject({
    source: 'sqlite-fallback',
    reason: 'supabase-error',
    fallbackReason: 'out of order',
    entries: [{ id: desktopId(2) }, { id: desktopId(1) }],
  });
  // 42501 is PostgreSQL's code for insufficient privilege. The copy still holds both entries, but
  // neither may be returned.
  test.state.rows = () => refusal('permission denied for table history', '42501');
  expect(await query({ returnMeta: true })).toMatchObject({
    source: 'supabase-error',
    reason: 'rls-denied',
    entries: [],
  });
  expect(await test.history.getById({ historyId: desktopId(1) })).toBeNull();
});

it('lists offline what an earlier list showed, without losing the details', async () => {
  add(1, { prompt: 'oak floor' });
  // Entry 1 comes back with another type and no prompt. The copy must take over the type, which
  // the VIDEO filter shows, and keep its prompt.
  test.state.rows = () =>
    [1, 2].map((n) => ({ id: desktopId(n), type: 'VIDEO', status: 'success', updated_at: 'later' }));
  expect(await list({ purpose: 'sidebar' })).toEqual([1, 2]);
  test.state.rows = () => refusal('out of order', 'XX000');
  expect((await list({ purpose: 'sidebar', type: 'VIDEO' })).sort()).toEqual([1, 2]);
  expect(await test.history.getById({ historyId: desktopId(1) })).toMatchObject({ prompt: 'oak floor' });
});

it('never answers a listed entry without its settings as a whole one', async () => {
  test.state.rows = () => [{ id: desktopId(1), type: 'TEXT_TO_IMAGE', status: 'success' }];
  await list({ purpose: 'sidebar' });
  test.state.rows = () => refusal('out of order', 'XX000');
  // The copy has this entry only with the columns of a list, so the full read rejects. The display
  // form can still be built, and an unknown id gives null.
  await expect(test.history.getById({ historyId: desktopId(1) })).rejects.toThrow('history_details_unavailable');
  expect(await test.history.getDisplayById({ historyId: desktopId(1) })).toMatchObject({ type: 'TEXT_TO_IMAGE' });
  expect(await test.history.getById({ historyId: desktopId(2) })).toBeNull();
});

it('completes offline entries that only the home page has listed before', async () => {
  const row = { id: desktopId(1), type: 'VIDEO', status: 'success', updated_at: 'later' };
  test.state.rows = () => [row];
  await query({ purpose: 'home', returnMeta: true });
  // The home columns lack `source_asset_id`. `updated_at` is equal in both rows, so the copy must
  // add the field although the entry looks unchanged.
  test.state.rows = () => [{ ...row, source_asset_id: 'frame' }];
  await query({ purpose: 'sidebar', returnMeta: true });
  test.state.rows = () => refusal('out of order', 'XX000');
  const { entries } = await query({ purpose: 'sidebar', returnMeta: true });
  expect(entries).toMatchObject([{ id: desktopId(1), sourceAssetId: 'frame' }]);
});

it('returns nothing if the account signs out meanwhile', async () => {
  add(1);
  // The account changes while the request runs, after access was granted. Neither the fetched row
  // nor local entry 1 may appear.
  test.state.rows = () => {
    test.state.generation += 1;
    return [{ id: desktopId(1) }];
  };
  expect(await query({ home: true, returnMeta: true })).toMatchObject({ source: 'account-changed', entries: [] });
});

it('repeats a query without the newer columns for an older server', async () => {
  test.state.rows = ({ query }) =>
    query.get('select')?.includes('history_feature')
      ? refusal("Could not find the 'history_feature' column", 'PGRST204')
      : [{ id: desktopId(1) }];
  expect(await list({ historyFeature: 'upscaler', search: 'a,b(c)*', searchedTools: ['UPSCALE'] })).toEqual([1]);
  const conditions = test.calls[1]?.query.getAll('or') ?? [];
  // The search becomes "a b c *", each space turns into %, and the star is sent as _, which
  // matches any one character.
  expect(conditions[0]).toContain('prompt.ilike."%a%b%c%_%"');
  expect(conditions[0]).toContain('type.eq."UPSCALE"');
  expect(conditions[0]).not.toContain('history_feature');
  expect(conditions[1]).toContain('options->requestPolicy->>feature.eq."upscaler"');
  expect(conditions[1]).not.toContain('history_feature');
});

it('never sends a URL that servers refuse, even if a whole prompt is searched', async () => {
  test.state.rows = () => [{ id: desktopId(1) }];
  // A Korean syllable takes nine characters when percent-encoded. Uncut, these 680 characters
  // would need more than 20,000 in the five text columns.
  const search = '남향 거실에 밝은 오크 바닥을 깔고 벽은 흰색으로 칠해 줘. '.repeat(20);
  expect(await list({ search })).toEqual([1]);
  // They usually accept 16 KB, including the headers.
  expect(test.calls[0]?.query.toString().length).toBeLessThan(12_000);
});

it('filters the local copy like the server', async () => {
  test.state.userId = null;
  add(1, { options: { img2imgEdit: { focusExtendMode: 'Extend' }, feature: 'imgEdit' } });
  add(2, { type: 'UPSCALE', prompt: 'oak floor' });
  // The column says interior and the options say exterior. The column decides, so 'exterior' finds
  // nothing and 'indoor', which means interior, finds this entry.
  add(3, { imageEditDomain: 'interior', prompt: 'oak, oiled (matte)', options: { domain: 'exterior' } });
  add(4, { type: 'UPSCALE', hasLocalHistory: false });
  // Expected ids are newest first. Pages start at 0, so page 1 of size 2 over [3, 2, 1] is [1]. No
  // entry contains 'Enlarge', which matches only through the searched tool's type.
  const cases: [object, number[]][] = [
    [{}, [3, 2, 1]],
    [{ includeHidden: true, type: 'UPSCALE' }, [4, 2]],
    [{ historyFeature: 'upscaler' }, [2]],
    [{ historyFeature: 'IMGEDIT' }, [1]],
    [{ domain: 'exterior' }, []],
    [{ domain: 'indoor' }, [3]],
    [{ focusExtendMode: 'extend' }, [1]],
    [{ search: 'OAK' }, [3, 2]],
    [{ search: 'oak, oiled (matte)' }, [3]],
    [{ search: 'Enlarge', searchedTools: ['UPSCALE'] }, [2]],
    [{ startDate: '2026-03-02', endDate: '2026-03-02' }, [2]],
    [{ page: 1, pageSize: 2 }, [1]],
    [{ home: true }, []],
  ];
  for (const [filters, expected] of cases) expect(await list(filters), JSON.stringify(filters)).toEqual(expected);
  expect(await query({ sidebar: true, pageSize: 2 })).toMatchObject({ hasMore: true, count: 2, reason: 'no-user' });
  expect(await query({ page: 0, pageSize: 2 })).toMatchObject({ hasMore: true, total: 3 });
});

it('reads a long history in batches, so that other windows are not blocked', async () => {
  test.state.userId = null;
  test.db.transaction(() => {
    for (let n = 1; n <= 2_000; n += 1) add(n);
  });
  let turns = 0;
  // Counts turns of the event loop. A read in one synchronous step would give this callback no
  // turn. It reschedules itself, so it must be cleared afterwards.
  const count = () => {
    turns += 1;
    running = setImmediate(count);
  };
  let running = setImmediate(count);
  expect(await list({})).toHaveLength(2_000);
  clearImmediate(running);
  expect(turns).toBeGreaterThan(20);
});

it('deletes local entries only after the server has confirmed that they are gone', async () => {
  for (const n of [1, 2, 3]) add(n);
  add(4, { status: 'pending', createdAt: '2026-01-01T00:00:00.000Z' });
  const since = '2026-03-03T00:00:00.000Z';
  test.state.retention = { enabled: true, known: true, insertCutoff: since, now: '2026-03-09T00:00:00.000Z' };
  // Entries 1 and 2 are older than the cutoff, but the server still has 2, so only 1 may go. Entry
  // 4 is old and absent from the server, yet stays because it is pending.
  test.state.rows = ({ query }) => (query.has('id') ? [{ id: desktopId(2) }] : []);
  await test.history.query({});
  // The query does not wait for the pruning that it starts.
  await vi.waitFor(() => expect(test.local.getLocalHistoryEntryById(desktopId(1))).toBeNull());
  test.state.userId = null;
  expect(await list({})).toEqual([3, 2, 4]);
});

it('returns recipes only while the retention period is known', async () => {
  const wanted = { historyIds: [desktopId(1), desktopId(1)] };
  expect(await test.history.getOwnRecipes(wanted)).toEqual({ ok: false, reason: 'history_retention_unknown' });
  // A retention period that is switched off counts as known. The repeated id must give one entry.
  test.state.retention = { enabled: false };
  test.state.rows = () => [{ id: desktopId(1), user_id: USER, status: 'success', options: { areas: [1] } }];
  expect(await test.history.getOwnRecipes(wanted)).toMatchObject({ ok: true, entries: [{ options: { areas: [1] } }] });
});

it('counts entries and lists months from the server or from the local copy', async () => {
  add(2, { status: 'failed' });
  // The rows are oldest first, but months must come newest first.
  test.state.rows = () => [
    { id: 'a', status: 'success', engine_name: 'E', created_at: '2024-11-02T00:00:00+00:00' },
    { id: 'b', status: 'error', engine_name: 'E', created_at: '2025-01-02T00:00:00+00:00' },
  ];
  expect(await test.history.listMonths()).toEqual(['2025-01', '2024-11']);
  expect(await test.history.stats()).toMatchObject({ totalRenders: 2, successCount: 1, byEngine: { E: 2 } });
  test.state.userId = null;
  expect(await test.history.listMonths()).toEqual(['2026-03']);
  expect(await test.history.stats()).toMatchObject({ totalRenders: 1, failedCount: 1, byMonth: { '2026-03': 1 } });
});

it('lists months in local time, because the history filters by local months', async () => {
  vi.stubEnv('TZ', 'Asia/Seoul');
  // Seoul is nine hours ahead of UTC, so this is 05:00 on 1 November there, and the next entry is
  // 23:00 on 30 November. Both belong to 2024-11.
  add(1, { createdAt: '2024-10-31T20:00:00.000Z' });
  add(2, { createdAt: '2024-11-30T14:00:00.000Z' });
  test.state.rows = () => [{ id: 'a', created_at: '2024-12-31T20:00:00+00:00' }];
  expect(await test.history.listMonths()).toEqual(['2025-01']);
  test.state.userId = null;
  expect(await test.history.listMonths()).toEqual(['2024-11']);
});
