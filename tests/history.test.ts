/** The generation history in the whole program: one list for all computers of an account. */
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { HistoryFilters, HistoryPageAnswer, HistorySaveAnswer } from '../src/shared/channels/history.ts';
import { type Program, signUp, startProgram } from './support/program.ts';

/**
 * All tests share this program and its account, and they build on each other. The last test
 * expects exactly the one VIDEO entry that the second test stored, so neither can run alone or
 * move.
 */
let program: Program;
beforeAll(async () => {
  program = await startProgram();
  await signUp(program, { email: 'mina@example.com', password: 'correct horse 1' });
});
afterAll(() => program.kill());

/**
 * Two ids that differ, so that an answer shows which of them ended up in a field.
 */
const picture = 'a'.repeat(64);
const thumbnail = 'b'.repeat(64);
const save = (entry: object) => program.invoke('history:save', { entry }) as Promise<HistorySaveAnswer>;
/**
 * The tests read `source`, `total` and `hasMore` beside the entries, so the query asks for the
 * metadata. The casts here and in `save` check nothing at runtime.
 */
const list = async (filters: HistoryFilters = {}) =>
  (await program.invoke('history:query', { returnMeta: true, ...filters })) as HistoryPageAnswer;
const prompts = async (filters: HistoryFilters) =>
  (await list({ payload: 'detail', ...filters })).entries.map(({ prompt }) => prompt);

it('finds an entry by its text, feature and day', async () => {
  // The prompt holds characters with a meaning in search patterns or quoted values: a comma,
  // quotes, parentheses, a percent sign and one backslash. The time is the last millisecond of
  // March 1 in UTC.
  const sofa = {
    type: 'IMG2IMG',
    status: 'success',
    createdAt: '2026-03-01T23:59:59.999Z',
    prompt: 'sofa, "oak" (100%) a\\b',
  };
  await save({ ...sofa, options: { feature: 'imgEdit', img2imgEdit: { focusExtendMode: 'extend' } } });
  // One millisecond later than the sofa, and thus on the next day. This pair tests both the limits
  // of a day and the order of the list.
  await save({ ...sofa, type: 'UPSCALE', createdAt: '2026-03-02T00:00:00.000Z', prompt: 'lamp' });
  // The newest entry comes first. Pages count from 0, so page 1 with one entry per page holds the
  // second newest, the sofa.
  const found: [HistoryFilters, string[]][] = [
    [{}, ['lamp', sofa.prompt]],
    [{ search: '"OAK"' }, [sofa.prompt]],
    [{ search: 'a\\b' }, [sofa.prompt]],
    [{ historyFeature: 'upscaler' }, ['lamp']],
    [{ historyFeature: 'imgEdit', focusExtendMode: true }, [sofa.prompt]],
    [{ startDate: '2026-03-01', endDate: '2026-03-01' }, [sofa.prompt]],
    [{ page: 1, pageSize: 1 }, [sofa.prompt]],
  ];
  // The filters serve as the message of a failure, because the line is the same for each case.
  for (const [filters, expected] of found) expect(await prompts(filters), JSON.stringify(filters)).toEqual(expected);
  // `count` is the size of this page and not of the whole history. The second entry is what makes
  // `hasMore` true.
  expect(await list({ purpose: 'sidebar', pageSize: 1 })).toMatchObject({ source: 'remote', count: 1, hasMore: true });
});

it('stores an entry once although the response to its insert was lost', async () => {
  // The server stores the entry, but its answer is lost. One failure is enough, since the repeated
  // save must get through.
  await program.cloud.fault({ path: '/api/history/mutations/insert', effect: 'drop-answer', times: 1 });
  const entry = { type: 'VIDEO', status: 'success', nodeId: 'node_1', resultAssetId: picture };
  const lost = await save(entry);
  expect(lost).toMatchObject({ success: false, remote: { code: 'history_mutation_response_uncertain' } });
  // The failed answer still carries an id. Saving again under this id lets the server recognize
  // the entry, which it reports with `replayed` instead of storing a second one.
  expect(await save({ ...entry, id: lost.id })).toMatchObject({ success: true, remote: { replayed: true } });
  expect(await list({ type: 'VIDEO' })).toMatchObject({
    total: 1,
    entries: [{ id: lost.id, historySurface: 'video' }],
  });
});

it('adds a thumbnail to an entry, and deletes the entry permanently', async () => {
  const { id } = await save({ type: 'THREED', status: 'success', nodeId: 'node_2', resultAssetId: picture });
  const update = {
    historyId: String(id),
    nodeId: 'node_2',
    metadataUpdates: { previewAssetId: thumbnail, options: { thumbnailAssetId: thumbnail } },
  };
  expect(await program.invoke('history:update-by-id', update)).toMatchObject({ success: true, source: 'remote' });
  const shown = await program.invoke('history:get-display-by-id', { nodeId: 'node_2' });
  // The update put the thumbnail into `options`, but the entry for display has it at the top
  // level.
  expect(shown).toMatchObject({ id, previewAssetId: thumbnail, resultKind: 'model', thumbnailAssetId: thumbnail });

  // Without `purge`, deleting only hides the entry: it leaves the normal list and is still found
  // with `includeHidden`.
  const hidden = await program.invoke('history:delete', { nodeId: 'node_2' });
  expect(hidden).toMatchObject({ success: true, source: 'remote', changes: 1 });
  expect(await list({ type: 'THREED' })).toMatchObject({ total: 0 });
  expect(await list({ type: 'THREED', includeHidden: true })).toMatchObject({ total: 1 });
  // The hidden entry can still be addressed by its id. After the purge, even a query by id finds
  // nothing.
  const purged = await program.invoke('history:delete-bulk', { keys: [String(id)], purge: true });
  expect(purged).toMatchObject({ success: true, assetReferences: { ok: true } });
  expect(await program.invoke('history:get-by-id', { historyId: id })).toBeNull();
});

it('lists cached entries while the server fails', async () => {
  // Several requests may fail in a row, so that a repeated request does not reach a working server
  // at once. A fault left over disturbs no other test, because this one is the last.
  await program.cloud.fault({ path: '/rest/v1/history', effect: 'status', status: 500, times: 9 });
  const answer = await list({ type: 'VIDEO' });
  expect(answer).toMatchObject({ source: 'sqlite-fallback', reason: 'supabase-error', total: 1 });
});
