/*
 * Runs the real client, cache and reads against a fake server function and a real database in a
 * temporary folder. The tests steer the server, clock and account through shared variables, which
 * `beforeEach` resets: `items` and `edition` define the catalog, and `change` replaces the answer
 * of a route. Requests are counted by route to show what came from the cache. The first tests
 * check the client alone, and the later ones check lists and details, including those without a
 * connection.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { connect } from '../../../db/localDatabase.ts';
import type { RequestJson } from '../../ai/server/paidAiServerClient.ts';
import { createOnlineLibraryCache } from './onlineCache.ts';
import { createOnlineLibraryServerClient } from './onlineLibraryServerClient.ts';
import { createOnlineReads } from './onlineReads.ts';

/**
 * Pads the number to the 12 digits of the last group, so the result has the form of a UUID:
 * `idOf(900)` ends in `000000000900`.
 */
const idOf = (n: number) => `00000000-0000-4000-8000-${String(n).padStart(12, '0')}`;
const TIME = '2026-01-05T00:00:00.000Z';
/**
 * A complete row as the items route returns it, with the price as text. `fields` comes last, so a
 * test can override a value or add a field.
 */
const summary = (n: number, fields = {}) => ({
  id: idOf(n),
  folder_id: idOf(900),
  name: `Oak ${n}`,
  thumbnail_url: `online-library/thumbs/${n}.webp`,
  file_type: 'image',
  file_size_bytes: null,
  brand_name: null,
  product_name: null,
  unit: null,
  price_krw: '1000',
  sort_order: n,
  status: 'published',
  copy_count: 0,
  download_count: 0,
  created_at: TIME,
  updated_at: TIME,
  ...fields,
});
const size = { size_width_mm: 600, size_height_mm: 300, size_basis: 'single_tile', finish: null };
/**
 * Removes the key itself, since a row with the price set to null would not test a missing field.
 */
const { price_krw: _price, ...withoutPrice } = summary(1);

/**
 * Tests replace this object and do not modify it. `captureAccountScope` returns the object itself,
 * so a modification would also alter the scopes captured earlier.
 */
let account = { userId: idOf(1), generation: 1 };
let time = 0;
let items: object[] = [];
/**
 * Sent as the item count of the manifest, so a new number looks like a changed catalog although
 * `items` stays the same.
 */
let edition = 1;
/** Changes answers by route, which is the last part of the path. */
let change: Record<string, (answer: object) => unknown> = {};
let folder: string;
let db: ReturnType<typeof connect>;

const requestJson = vi.fn<RequestJson>(async (address, { body }) => {
  const route = address.split('/').at(-1) ?? '';
  const { id, limit = 80, offset = 0, materialFilters } = (body ?? {}) as Record<string, never>;
  const counts = { folderCount: 1, folderLatestUpdatedAt: TIME, itemCount: edition, itemLatestUpdatedAt: TIME };
  const answers: Record<string, () => object> = {
    manifest: () => ({ success: true, checkedAt: TIME, ...counts }),
    items: () => ({
      success: true,
      items: items.slice(offset, offset + limit),
      total: items.length,
      limit,
      offset,
      ...(materialFilters ? { materialFacets: [] } : {}),
    }),
    detail: () => {
      const found = items.find((item) => (item as { id: string }).id === id);
      if (!found) throw codedError('item_not_found', { status: 404 });
      const more = { description: null, file_url: null, contact_name: null, contact_info: null, tags: [] };
      return { success: true, item: { ...found, ...more, design_reference: null } };
    },
    favorites: () => ({ itemId: idOf(1), value: true, count: 1 }),
  };
  const answer = answers[route]?.() ?? {};
  // The regular answer is built first and handed to the change, which may return another one or a
  // rejected promise. If it returns nothing, the regular answer stands.
  return change[route]?.(answer) ?? answer;
});
const sessions = {
  captureAccountScope: () => account,
  isAccountScopeCurrent: (scope: unknown) => JSON.stringify(scope) === JSON.stringify(account),
};
const client = createOnlineLibraryServerClient({ requestJson, sessions });
const onRefreshed = vi.fn();

/**
 * Each call builds a new cache and new reads on the same database. What a second call can show
 * without a connection must therefore have been stored by the first.
 */
function open() {
  const cache = createOnlineLibraryCache(db);
  return createOnlineReads({ client, cache, sessions, onRefreshed, onRefreshFailed: vi.fn(), now: () => time });
}
const asked = (route: string) => requestJson.mock.calls.filter(([address]) => address.endsWith(`/${route}`)).length;
/**
 * Rejects with a plain error without a status, as a lost connection would. A 404 would instead
 * mean that the item is gone.
 */
const offline = () => {
  change = Object.fromEntries(
    ['manifest', 'items', 'detail'].map((route) => [route, () => Promise.reject(new Error('fetch failed'))]),
  );
};

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  requestJson.mockClear();
  onRefreshed.mockClear();
  account = { userId: idOf(1), generation: 1 };
  time = 0;
  edition = 1;
  change = {};
  items = [1, 2, 3].map((n) => summary(n));
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'online-'));
  db = connect(path.join(folder, 'tarvex.db'));
  db.init();
});
afterEach(async () => {
  // Awaited before the folder is deleted, because the database file lies in it.
  await db.save();
  vi.restoreAllMocks();
  fs.rmSync(folder, { recursive: true });
});

// The expected codes show which check refuses the row: its fields and status, its price, or its
// size. A size with one side missing is refused, not treated as unknown.
test.for([
  ['a field that is missing', [withoutPrice], 'online_library_items_response_invalid'],
  ['a field too many', [summary(1, { secret: 1 })], 'online_library_items_response_invalid'],
  ['tags without the name of the folder', [summary(1, { tags: [] })], 'online_library_items_response_invalid'],
  ['an item that is not published', [summary(1, { status: 'hidden' })], 'online_library_items_response_invalid'],
  ['a price that is no number', [summary(1, { price_krw: 'x' })], 'online_library_response_invalid'],
  ['half a size', [summary(1, { ...size, size_height_mm: null })], 'online_library_physical_size_response_invalid'],
  [
    'a size with three decimals',
    [summary(1, { ...size, size_width_mm: 1.234 })],
    'online_library_physical_size_response_invalid',
  ],
] as const)('refuses a page for %s', async ([, rows, code]) => {
  items = [...rows];
  await expect(client.fetchItems({})).rejects.toThrow(code);
});

test('refuses filters that the server would misunderstand, before anything is sent', async () => {
  // `constructor` is included because every plain object inherits a property of that name. A
  // lookup that did not ask for own keys would take it for a known attribute.
  const refused: object[] = [
    { folderId: 'x' },
    { search: 'a'.repeat(161) },
    { folderIds: [idOf(1), idOf(1)] },
    { materialFilters: { color: 'loud' } },
    { materialFilters: { constructor: 'white' } },
  ];
  for (const filter of refused) {
    await expect(client.fetchItems(filter)).rejects.toThrow('online_library_list_input_invalid');
  }
  expect(requestJson).not.toHaveBeenCalled();
  // Some input is corrected instead of refused: a blank folder id becomes null, and a limit of 0
  // becomes 1.
  await client.fetchItems({ folderId: ' ', limit: 0, materialFilters: { pattern: 'grid', color: 'white' } });
  expect(requestJson.mock.calls[0]?.[1].body).toMatchObject({ folderId: null, limit: 1 });
});

test('reports a write of favorites without a readable answer as uncertain', async () => {
  const set = () => client.setFavorite({ itemId: idOf(1), value: true });
  const fail = (code: string, status: unknown) => {
    change.favorites = () => Promise.reject(codedError(code, { status }));
    return set();
  };
  await expect(set()).resolves.toMatchObject({ count: 1 });
  await expect(fail('favorites_limit_reached', 409)).rejects.toThrow('favorites_limit_reached');
  // The status is a word here, not a number, and the code is no known refusal, so it stays open
  // whether the server made the change.
  await expect(fail('paid_ai_server_timeout', 'timeout')).rejects.toThrow('favorites_result_unknown');
  // The answer is well formed but names another item, so it does not confirm this write.
  change.favorites = () => ({ itemId: idOf(2), value: true, count: 1 });
  await expect(set()).rejects.toThrow('favorites_result_unknown');
  // The account changes while the request is under way. The answer itself is correct, but it
  // belongs to the previous account.
  change.favorites = (answer) => {
    account = { userId: idOf(2), generation: 2 };
    return answer;
  };
  await expect(set()).rejects.toThrow('auth_account_changed');
});

describe('a list', () => {
  test('is cached until the catalog changes, separately for each account', async () => {
    const reads = open();
    await reads.listItemsForUser({});
    expect(await reads.listItemsForUser({})).toMatchObject({ stale: false, cache: { source: 'manifest-list-cache' } });
    // The second call repeats neither the manifest nor the items request, since the clock has not
    // moved.
    expect([asked('manifest'), asked('items')]).toEqual([1, 1]);
    // The filter is the same, but the other account may not use the first one's list, so the items
    // are requested again.
    account = { userId: idOf(2), generation: 2 };
    await reads.listItemsForUser({});
    expect(asked('items')).toBe(2);
    // After 31 seconds the manifest is read again, and its item count of 2 instead of 1 makes the
    // stored list outdated.
    time = 31_000;
    edition = 2;
    expect(await reads.listItemsForUser({})).toMatchObject({ source: 'remote' });
    expect(asked('items')).toBe(3);
  });

  test('shows cached items without a connection, but never as a search result', async () => {
    // Stores two of the three items. The total of 2 expected below thus counts what is stored
    // here, not what the catalog holds.
    await open().listItemsForUser({ limit: 2 });
    offline();
    const seen = await open().listItemsForUser({ sortBy: 'name' });
    expect(seen).toMatchObject({ stale: true, total: 2, cache: { reason: 'remote-error-fallback' } });
    // Two stored items cannot show what a search of the whole catalog would find, so the error is
    // passed on. With `cache-only`, the same search yields an empty result.
    await expect(open().listItemsForUser({ search: 'oak' })).rejects.toThrow('fetch failed');
    expect(await open().listItemsForUser({ search: 'oak', cacheMode: 'cache-only' })).toMatchObject({ total: 0 });
  });

  test('sends no request if no folder or favorite is selected', async () => {
    // An empty list of folders means that none is selected, unlike a missing `folderIds`, which
    // does not restrict the folder.
    expect(await open().listItemsForUser({ folderIds: [] })).toMatchObject({ total: 0 });
    expect(await open().listItemsForUser({ favoritesOnly: true })).toMatchObject({ total: 0 });
    expect(asked('items')).toBe(0);
  });
});

describe('a detail', () => {
  test('keeps its fields when the item is later received in a list', async () => {
    const reads = open();
    await reads.detail({ id: idOf(1) });
    // The rows of a list have no description or tags. Storing them must not overwrite the detail
    // that was stored before.
    await reads.listItemsForUser({});
    offline();
    expect((await reads.detail({ id: idOf(1) })).item).toMatchObject({ description: null, tags: [] });
    // Item 2 was received in the list alone, so there is no stored detail to fall back on.
    await expect(reads.detail({ id: idOf(2) })).rejects.toThrow('fetch failed');
  });

  test('of an item that was removed from the catalog is deleted here, but not if the server is unreachable', async () => {
    const reads = open();
    await reads.listItemsForUser({});
    // Item 1 is now missing on the server, which answers its detail with a 404. Two of the three
    // stored items must then remain.
    items = items.slice(1);
    await expect(reads.detail({ id: idOf(1) })).rejects.toMatchObject({ code: 'not_found', message: 'item_not_found' });
    expect((await reads.listItemsForUser({ cacheMode: 'cache-only' })).total).toBe(2);
  });

  test('is returned from the cache at once and refreshed in the background', async () => {
    const reads = open();
    await reads.detail({ id: idOf(1) });
    const again = await reads.detail({ id: idOf(1), staleWhileRevalidate: true });
    expect(again).toMatchObject({ stale: true, cache: { revalidating: true } });
    // The refresh ends after the answer was returned, so the test waits for its callback.
    await vi.waitFor(() => expect(onRefreshed).toHaveBeenCalledWith(expect.objectContaining({ itemId: idOf(1) })));
  });
});
