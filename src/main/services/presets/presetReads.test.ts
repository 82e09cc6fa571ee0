/*
 * Runs the cached reads together with the real catalog client on top of a fake server that cuts a
 * list into pages. The tests steer the fake through shared variables for the account, the time,
 * the presets and a function that alters each answer. The number of requests then shows what came
 * from the cache, and the error codes show which answers and inputs are refused.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import type { RequestJson } from '../ai/server/paidAiServerClient.ts';
import { createPresetCatalogClient } from './presetCatalogClient.ts';
import { createPresetReads, PRESET_READ_CACHE_TTL_MS } from './presetReads.ts';

/**
 * Builds a valid UUID whose last group is the padded number: 7 gives a group that ends in 007.
 */
const idOf = (n: number) => `00000000-0000-4000-8000-${String(n).padStart(12, '0')}`;
/**
 * The French name is there to be dropped, since only Korean and English are kept.
 */
const CATEGORY = { id: idOf(900), type: 2, name: 'Mood', name_i18n: { ko: '분위기', fr: 'x' }, domain: 'interior' };
const category = { ...CATEGORY, sort_order: 0 };
/**
 * The preview URL is a single space and there is no storage key, so the preset counts as having no
 * preview.
 */
const presetOf = (n: number, fields = {}) => ({
  id: idOf(n),
  type: 2,
  category_id: category.id,
  title: `Preset ${n}`,
  title_i18n: null,
  sort_order: n,
  is_active: true,
  category,
  source_preview_url: null,
  preview_url: ' ',
  preview_r2_key: null,
  preview_asset_id: null,
  end_preview_url: null,
  end_preview_r2_key: null,
  end_preview_asset_id: null,
  ...fields,
});

let account = { userId: idOf(1), generation: 1 };
/**
 * The time is not reset between tests. That does no harm, because each call of open creates reads
 * with an empty cache of their own.
 */
let time = 0;
let all = Array.from({ length: 35 }, (_, n) => presetOf(n));
let change = (answer: object): object => answer;

/**
 * Answers with the requested slice. With 35 presets the list takes two requests, and the second
 * one reports that nothing is left.
 */
const requestJson = vi.fn(async (_path: string, { body }: { body: { offset: number; limit: number } }) => {
  const presets = all.slice(body.offset, body.offset + body.limit);
  const nextOffset = body.offset + presets.length;
  return change({
    success: true,
    groups: [{ category, presets }],
    total: all.length,
    count: presets.length,
    ...body,
    pageFeature: undefined,
    nextOffset,
    hasMore: nextOffset < all.length,
  });
});
const sessions = {
  captureAccountScope: () => account,
  // Compares by content, because the tests replace the account object instead of changing it.
  isAccountScopeCurrent: (scope: unknown) => JSON.stringify(scope) === JSON.stringify(account),
} as never;

const open = () => {
  const client = createPresetCatalogClient({ requestJson: withoutFeature as never, sessions });
  return createPresetReads({ client, sessions, now: () => time });
};
/** The response may contain only the expected keys. */
const withoutFeature: RequestJson = (async (path: string, options: never) => {
  const { pageFeature: _, ...answer } = (await requestJson(path, options)) as Record<string, unknown>;
  return answer;
}) as never;

beforeEach(() => {
  requestJson.mockClear();
  account = { userId: idOf(1), generation: 1 };
  all = Array.from({ length: 35 }, (_, n) => presetOf(n));
  change = (answer) => answer;
});

it('joins the pages of a feature, and reads them only once in five minutes per account', async () => {
  const reads = open();
  const [groups, again] = await Promise.all([reads.listForPage('img2style'), reads.listForPage(' img2style ')]);
  // Both calls must get the very same object: the name is trimmed before it becomes part of the
  // key, and the second call joins the read that is still pending.
  expect(again).toBe(groups);
  expect(groups).toMatchObject([{ category: { nameI18n: { ko: '분위기' }, sortOrder: 0, sort_order: 0 } }]);
  expect(groups[0]?.presets.map(({ title }) => title)).toEqual(all.map(({ title }) => title));
  expect(groups[0]?.presets[0]).not.toHaveProperty('previewUrl');
  expect(requestJson).toHaveBeenCalledTimes(2);
  await reads.listForPage('img2style', { forceRefresh: true });
  expect(requestJson).toHaveBeenCalledTimes(4);
  // The time lands exactly on the expiry, which already counts as expired. This read and the one
  // for the other account add two requests each, from 4 to 8.
  time += PRESET_READ_CACHE_TTL_MS;
  await reads.listForPage('img2style');
  account = { userId: idOf(2), generation: 2 };
  await reads.listForPage('img2style');
  expect(requestJson).toHaveBeenCalledTimes(8);
});

// Each case spoils an otherwise valid answer in one respect. The changing total is 36 on the first
// request and 37 on the second, so the pages contradict each other. In the last case the group has
// another id than the category inside its presets.
it.each<[string, (answer: object) => object]>([
  ['an additional key', (answer) => ({ ...answer, extra: 1 })],
  ['a total that changes', (answer) => ({ ...answer, total: 35 + requestJson.mock.calls.length })],
  ['a wrong count', (answer) => ({ ...answer, count: 3 })],
  ['a duplicated preset', (answer) => ({ ...answer, groups: [{ category, presets: Array(30).fill(presetOf(1)) }] })],
  [
    'a preset of another category',
    (answer) => ({ ...answer, groups: [{ category: { ...category, id: idOf(901) }, presets: all.slice(0, 30) }] }),
  ],
])('rejects an answer with %s, and caches nothing of it', async (_case, spoil) => {
  const reads = open();
  change = spoil;
  await expect(reads.listForPage('img2style')).rejects.toMatchObject({ code: 'preset_catalog_page_response_invalid' });
  change = (answer) => answer;
  // The same reads object is asked again. If the failed read had stayed in the cache, this call
  // would get the old rejection.
  expect(await reads.listForPage('img2style')).toHaveLength(1);
});

it('discards the answer for an account that has signed out', async () => {
  // The account is switched while the answer is being made, so it is already another one when the
  // answer arrives.
  change = (answer) => {
    account = { userId: idOf(2), generation: 2 };
    return answer;
  };
  await expect(open().listForPage('img2style')).rejects.toMatchObject({ code: 'auth_account_changed' });
});

it('sends no request for an invalid id', async () => {
  await expect(open().getPresetDetail('abc')).rejects.toMatchObject({ message: 'preset_not_found', code: 'not_found' });
  await expect(open().listAll({ domain: 'garden' })).rejects.toThrow('domain must be interior, architecture, or image');
  // Both inputs are refused before the cache and the client are reached.
  expect(requestJson).not.toHaveBeenCalled();
});
