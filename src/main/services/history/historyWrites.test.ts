/*
 * Runs the history against a test database and a simulated server, and checks what each side holds
 * after inserts, updates, deletions and renames. A test sets `test.state` first: `userId` is the
 * signed-in account, `rows` answers reads, and `failure` gets each write request and returns an
 * error or null. `test.mutations` records the write requests, including those that fail, so its
 * length shows whether something was sent at all. Because `failure` sees the request body, some
 * tests also use it to imitate the server's storage or to start another call in the middle of a
 * write.
 */
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { codedError } from '../../../shared/errors/codedError.ts';
import { createTestHistory, desktopId, serverId, USER, unreachable } from './testHistory.ts';

let test: ReturnType<typeof createTestHistory>;
beforeEach(() => {
  // The failure paths log warnings, which would otherwise fill the test output.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  test = createTestHistory();
});
afterEach(async () => {
  vi.restoreAllMocks();
  await test.remove();
});

const ids = () => test.db.query<{ id: string }>('SELECT id FROM history ORDER BY id').map(({ id }) => id);
const row = (id: string) => test.db.query('SELECT * FROM history WHERE id = ?', [id])[0];
/**
 * `n` must be a single digit from 1 to 9, because it is put into the day of `createdAt`. A higher
 * number means a newer entry. Entries share one node and account unless `more` says otherwise.
 */
const entry = (n: number, more: object = {}) => ({
  id: desktopId(n),
  type: 'IMG2IMG',
  status: 'success',
  userId: USER,
  nodeId: 'node',
  resultAssetId: 'picture',
  createdAt: `2026-03-0${n}T00:00:00.000Z`,
  ...more,
});

describe('a new entry', () => {
  it('is the same on the server and on this computer, without image data in its addresses', async () => {
    // The capital letters in `DATA:` check that image data is recognized in any case. No status or
    // preview is given, so both expected values below have to be filled in by the insert.
    const given = { type: 'UPSCALE', resultAssetId: 'picture', thumbnailUrl: 'DATA:image/png;base64,AA' };
    const stored = await test.history.insertHistoryEntry(given);
    const { history, references } = test.mutations[0]?.body ?? {};
    expect(history).toMatchObject({
      id: stored.id,
      thumbnail_url: null,
      status: 'pending',
      preview_asset_id: 'picture',
    });
    // The account is left out of the request but is stored in the local row.
    expect(history).not.toHaveProperty('user_id');
    expect(references).toEqual([
      { assetId: 'picture', refType: 'history_result', refId: `history:${stored.id}:result`, nodeId: null },
    ]);
    expect(row(stored.id)).toMatchObject({ user_id: USER, created_at: stored.createdAt, history_surface: 'upscaler' });
    expect(stored.persistence).toMatchObject({
      success: true,
      source: 'kestrow',
      assetReferences: { ok: true, count: 1 },
    });
  });

  // `success` and `kept` are independent. After an uncertain answer the entry is kept locally, yet
  // counts as saved only if the server need not have it. An expired entry or one of another
  // account is not kept at all.
  it.each<[string, (state: typeof test.state) => void, object, { success: boolean; reason: string; kept: boolean }]>([
    [
      'while nobody is signed in',
      (state) => Object.assign(state, { userId: null }),
      {},
      { success: true, reason: 'no-user', kept: true },
    ],
    [
      'while the server fails',
      (state) => Object.assign(state, { failure: unreachable }),
      {},
      { success: false, reason: 'history_mutation_response_uncertain', kept: true },
    ],
    [
      'while the server fails and need not have it',
      (state) => Object.assign(state, { failure: unreachable, isLeaseEnabled: false }),
      {},
      { success: true, reason: 'history_mutation_response_uncertain', kept: true },
    ],
    [
      'that is too old for the server',
      (state) => Object.assign(state, { failure: () => codedError('history_retention_expired', { status: 410 }) }),
      {},
      { success: false, reason: 'history_retention_expired', kept: false },
    ],
    [
      'of another account',
      () => {},
      { userId: 'somebody' },
      { success: false, reason: 'history_account_changed', kept: false },
    ],
  ])('%s', async (_case, arrange, more, { success, reason, kept }) => {
    arrange(test.state);
    // The insert resolves in all these cases; the failure is found only in `persistence`.
    const { persistence } = await test.history.insertHistoryEntry(entry(1, more));
    expect(persistence).toMatchObject({ success, reason, source: 'sqlite-fallback', cache: { success: kept } });
    expect(ids()).toEqual(kept ? [desktopId(1)] : []);
  });
});

describe('an entry that the server has not received', () => {
  // Includes failed attempts, so a repeated id means that the entry was sent again.
  const sent = () => test.mutations.map(({ body }) => body.history?.id);
  const failOnce = () => {
    // The first call replaces this function before it returns the error, so exactly one request
    // fails and later ones succeed.
    test.state.failure = () => {
      test.state.failure = () => null;
      return unreachable();
    };
  };

  it('is sent again until the server has it, also after a sign-out, but never for another account', async () => {
    failOnce();
    await test.history.insertHistoryEntry(entry(1));
    // With the row gone, sending again cannot depend on the history table.
    test.db.run('DELETE FROM history');
    test.state.userId = 'somebody';
    await test.history.sendUnsentEntries();
    // The single id is the failed first attempt; the other account's call added nothing.
    expect(sent()).toEqual([desktopId(1)]);

    test.state.userId = USER;
    failOnce();
    await test.history.sendUnsentEntries();
    await test.history.sendUnsentEntries();
    await test.history.sendUnsentEntries();
    // The insert and the first of these calls fail, the second call succeeds, and the third has
    // nothing left to send: three attempts in all.
    expect(sent()).toEqual([desktopId(1), desktopId(1), desktopId(1)]);
    // The repeated request equals the first one, although the history row was deleted in between.
    expect(test.mutations[2]).toEqual(test.mutations[0]);
  });

  it('is sent for its own account if the user has changed meanwhile', async () => {
    test.state.userId = 'somebody';
    // The entry belongs to USER while somebody else is signed in, so this call sends nothing. It
    // still has to be remembered for later.
    await test.history.insertHistoryEntry(entry(1));
    test.state.userId = USER;
    await test.history.sendUnsentEntries();
    expect(sent()).toEqual([desktopId(1)]);
  });

  it('neither holds back newer ones, nor those that are added while it is being sent', async () => {
    // Later attempts wait for timers, so the test moves the clock instead of waiting.
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    test.state.failure = unreachable;
    for (const n of [1, 2]) await test.history.insertHistoryEntry(entry(n));
    const received: unknown[] = [];
    // One item is used up by each failure: entry 1 fails three more times, entry 3 once, and entry
    // 2 not at all.
    const failing = [desktopId(1), desktopId(1), desktopId(1), desktopId(3)];
    test.state.failure = ({ body: { history } }) => {
      // The list has four items only until the first failure, so entry 3 is added while entry 1 is
      // being sent. The microtask lets the current request finish this function first.
      if (failing.length === 4) queueMicrotask(() => void test.history.insertHistoryEntry(entry(3)));
      const index = failing.indexOf(history?.id ?? '');
      // `splice` returns an array, which is truthy, so the expression removes the item and yields
      // the error.
      if (index >= 0) return failing.splice(index, 1) && unreachable();
      received.push(history?.id);
      return null;
    };
    await vi.advanceTimersByTimeAsync(600_000);
    // Entry 2 overtakes the failing entry 1, and entry 3 arrives after its one failure, still
    // ahead of entry 1.
    expect(received).toEqual([desktopId(2), desktopId(3), desktopId(1)]);
  });

  it.each([
    ['the user deletes it', () => test.history.deleteByKey({ nodeId: 'node' })],
    ['the server refuses it', () => test.history.sendUnsentEntries()],
  ])('is forgotten if %s', async (_case, end) => {
    failOnce();
    await test.history.insertHistoryEntry(entry(1));
    // This failure stays in force to the end. Another attempt would therefore fail, but would
    // still show up in `mutations`.
    test.state.failure = () => codedError('history_request_invalid', { status: 422 });
    await end();
    const before = test.mutations.length;
    await test.history.sendUnsentEntries();
    expect(test.mutations).toHaveLength(before);
  });

  it('does not come back if the user deletes it while entries are being sent', async () => {
    test.state.failure = unreachable;
    for (const n of [1, 2, 3, 4, 5, 6, 7, 8, 9]) await test.history.insertHistoryEntry(entry(n));
    // Stands for the server's storage: inserts add to it, deletions remove from it, and reads list
    // it.
    const stored = new Set<string>();
    let deletion: Promise<unknown> | undefined;
    test.state.rows = () => [...stored].map((id) => ({ id, type: 'IMG2IMG' }));
    test.state.failure = ({ body: { history, historyIds = [] } }) => {
      for (const id of historyIds) stored.delete(id);
      if (history) stored.add(history.id);
      // Starts the deletion once, during the first request. `then` delays it until this function
      // has returned, so that it overlaps with the sending of the remaining entries.
      deletion ??= Promise.resolve().then(() => test.history.deleteByKey({ nodeId: 'node' }));
      return null;
    };
    await test.history.sendUnsentEntries();
    // Both have to end before the check, since either could still change `stored`.
    await deletion;
    expect([...stored]).toEqual([]);
  });
});

describe('updates', () => {
  it('change the entry that the server changed, not the newest local one', async () => {
    test.local.insertLocalHistoryEntry(entry(1));
    test.local.insertLocalHistoryEntry(entry(2));
    // The server knows only entry 1, while entry 2 is the newer one locally.
    test.state.rows = () => [{ id: desktopId(1) }];
    expect(await test.history.updateLatestByNodeId({ nodeId: 'node', updates: { status: 'failed' } })).toBe(true);
    expect([row(desktopId(1))?.status, row(desktopId(2))?.status]).toEqual(['failed', 'success']);
    // `type` alone is not a field that an update can store, so nothing is changed.
    expect(await test.history.updateLatestByNodeId({ nodeId: 'node', updates: { type: 'VIDEO' } })).toBe(false);
  });

  it('also send an entry that exists only on this computer', async () => {
    test.local.insertLocalHistoryEntry(entry(1));
    expect(await test.history.updateLatestByNodeId({ nodeId: 'node', updates: { error: 'late' } })).toBe(true);
    // One insert, already with the new error text: the local copy is changed before it is sent.
    expect(test.mutations).toMatchObject([
      { route: expect.stringMatching('insert'), body: { history: { error: 'late' } } },
    ]);
    expect(await test.history.updateLatestByNodeId({ nodeId: 'unknown', updates: { error: 'late' } })).toBe(false);
  });

  it('of thumbnails run one after another, so that the second one finds the first', async () => {
    test.local.insertLocalHistoryEntry(entry(1));
    // The local copy may lack fields that contain asset ids.
    test.state.rows = () => [{ id: desktopId(1), type: 'IMG2IMG', source_asset_id: 'room' }];
    const set = (asset: string) =>
      test.history.updateById({
        historyId: desktopId(1),
        nodeId: 'node',
        metadataUpdates: { previewAssetId: asset, options: { thumbnailAssetId: asset } },
      });
    // Both calls start at once. If their writes overlapped, neither would see the other's
    // thumbnail, and both would be accepted.
    const [first, second] = await Promise.all([set('a'), set('b')]);
    expect(first).toMatchObject({ success: true, source: 'remote', thumbnailReference: { ok: true, assetId: 'a' } });
    expect(second).toMatchObject({ reason: 'history_thumbnail_already_set', thumbnailReference: { assetId: 'a' } });
    // `room` occurs only in the server's row and the local `picture` is absent, so the references
    // come from the server's entry. `a` is listed twice because it is both the preview and the
    // thumbnail option.
    const references = [{ assetId: 'room' }, { assetId: 'a' }, { assetId: 'a' }];
    // A single request: the second call was refused before anything was sent.
    expect(test.mutations).toMatchObject([{ body: { references } }]);

    test.state.failure = unreachable;
    // Setting the same asset again is not refused as already set. It goes to the server and
    // reports that failure.
    expect(await set('a')).toMatchObject({
      success: false,
      reason: 'supabase-error',
      thumbnailReference: { ok: false },
    });
  });

  it('change only the thumbnail and the node of an entry that the server created', async () => {
    test.local.insertLocalHistoryEntry(entry(1, { id: serverId(1), options: { prompt: 'kept' } }));
    test.state.rows = () => [{ id: serverId(1) }];
    await test.history.updateById({ historyId: serverId(1), nodeId: 'n2', metadataUpdates: { previewAssetId: 'p' } });
    const updates = { node_id: 'n2', preview_asset_id: 'p', options: { thumbnailAssetId: 'p' } };
    // The local `prompt` is not sent; the options contain only the thumbnail, which follows from
    // the preview.
    expect(test.mutations[0]?.body.updates).toEqual(updates);
  });
});

describe('deletion', () => {
  it('purges any number of entries, and hides those that the server created', async () => {
    const made = Array.from({ length: 250 }, (_, n) => ({ id: desktopId(n + 1), type: 'IMG2IMG' }));
    // Only the search by node finds entries: 250 made on a computer and one made by the server.
    test.state.rows = ({ query }) => (query.has('node_id') ? [...made, { id: serverId(1), type: 'VIDEO' }] : []);
    test.local.insertLocalHistoryEntry(entry(1));
    // The keys are trimmed, and duplicates and empty ones dropped, so all three amount to `node`.
    // The 251 changes are the 250 and the one, counted once.
    const answer = await test.history.deleteByKeys({ keys: ['node', ' node ', ''], purge: true });
    expect(answer).toMatchObject({
      success: true,
      changes: 251,
      localChanges: 1,
      assetReferences: { ok: true, count: 3 },
    });
    const sent = test.mutations.map(({ body }) => [body.historyIds?.length, body.purge]);
    // Purged entries go in groups of at most 200, hence 200 and 50. The server's own entry needs a
    // separate request, because it is hidden and not purged.
    expect(sent).toEqual([
      [200, true],
      [50, true],
      [1, false],
    ]);
    expect(ids()).toEqual([]);
  });

  it('fails if the server did not accept it, although the entry is hidden locally', async () => {
    test.local.insertLocalHistoryEntry(entry(1));
    test.state.rows = () => [{ id: desktopId(1), type: 'IMG2IMG' }];
    test.state.failure = unreachable;
    // The entry's own id is accepted as a key in place of a node id.
    const answer = await test.history.deleteByKey({ nodeId: desktopId(1) });
    expect(answer).toMatchObject({
      success: false,
      source: 'sqlite-fallback',
      reason: 'supabase-error',
      localChanges: 1,
    });
    // The row still exists and is only marked as hidden.
    expect(row(desktopId(1))?.has_local_history).toBe(0);
  });

  it('succeeds offline for entries that the server never received, but not for others', async () => {
    test.state.failure = unreachable;
    // Reads fail too, so the server cannot tell which entries it has.
    test.state.rows = () => {
      throw unreachable();
    };
    const remove = (...keys: string[]) => test.history.deleteByKeys({ keys });
    const [first, second] = [
      await test.history.insertHistoryEntry(entry(1)),
      await test.history.insertHistoryEntry(entry(2)),
    ];
    // Written straight to the local table, so nothing records that the server has not received it.
    test.local.insertLocalHistoryEntry(entry(3));
    expect(await remove(first.id)).toMatchObject({ success: true, localChanges: 1 });
    // One entry that may be on the server makes the whole answer fail, but both are still removed
    // from the local history.
    expect(await remove(second.id, desktopId(3))).toMatchObject({ success: false, localChanges: 2 });
  });

  it('offline also deletes an entry that the server had received without its answer arriving', async () => {
    const stored = new Set<string>();
    // The entry is stored before the error is returned, as when the answer gets lost on its way
    // back.
    test.state.failure = ({ body: { history } }) => {
      if (history) stored.add(history.id);
      return unreachable();
    };
    test.state.rows = () => {
      throw unreachable();
    };
    const { id } = await test.history.insertHistoryEntry(entry(1));
    expect(await test.history.deleteByKey({ nodeId: id, purge: true })).toMatchObject({ success: true });
    // The server can be reached again, and the next sending has to deliver the deletion that was
    // made offline.
    test.state.failure = ({ body: { historyIds = [] } }) => {
      for (const deleted of historyIds) stored.delete(deleted);
      return null;
    };
    await test.history.sendUnsentEntries();
    expect([...stored]).toEqual([]);
    const sent = test.mutations.length;
    await test.history.sendUnsentEntries();
    // A delivered deletion is not sent a second time.
    expect(test.mutations).toHaveLength(sent);
  });
});

it('renames textures with the old name on both sides', async () => {
  const old = { type: 'TEXTURE_EXTRACTION', engineName: 'Texture Extraction' };
  test.local.insertLocalHistoryEntry(entry(1, old));
  // The search by label finds two entries, of which only the first is also stored locally. This
  // explains one local and two remote changes.
  test.state.rows = ({ query }) => (query.has('id') ? [] : [{ id: desktopId(1) }, { id: serverId(2) }]);
  expect(await test.history.migrateLegacyLabels()).toMatchObject({
    localChanges: 1,
    remoteChanges: 2,
    remoteSkipped: false,
  });
  // The comparison is exact: besides the three names, nothing else of the entry may be sent as an
  // update.
  expect(test.mutations[1]?.body).toEqual({
    historyId: serverId(2),
    updates: { engine_name: 'Get Texture', display_label: 'Get Texture', engine_label: 'Get Texture' },
    references: null,
  });
});
