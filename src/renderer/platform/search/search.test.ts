import { House } from 'lucide-react';
import { expect, test, vi } from 'vitest';
import { matchesQuery } from '../../../shared/records/matchesQuery.ts';
import { addSearchSource, type SearchResults, searchEverywhere } from './search.ts';

const hit = (id: string) => ({ id, title: id, icon: House, open() {} });

test('shows quick hits at once, and slow ones below them when they arrive', async () => {
  const slow = Promise.withResolvers<ReturnType<typeof hit>[]>();
  const removals = [
    addSearchSource(() => ({ heading: 'Documents', isSlow: true, search: () => slow.promise })),
    addSearchSource(() => ({ heading: 'Projects', search: () => [hit('project')] })),
    addSearchSource(() => ({ heading: 'Broken', search: () => Promise.reject(new Error('offline')) })),
  ];
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  let shown: SearchResults | null = null;
  const ids = () => shown?.groups.flatMap(({ hits }) => hits.map(({ id }) => id));

  searchEverywhere('house', new AbortController().signal, (results) => {
    shown = results;
  });
  await vi.waitFor(() => expect(ids()).toEqual(['project']));
  expect(shown).toMatchObject({ isComplete: false });
  slow.resolve([hit('sheet')]);
  await vi.waitFor(() => expect(shown).toMatchObject({ isComplete: true }));
  expect(ids()).toEqual(['project', 'sheet']);
  for (const remove of removals) remove();
});

test('lists the name that was typed first, then names that start with it', async () => {
  const names = ['House 51', 'Old house 1', 'house 12', 'House 1'];
  const remove = addSearchSource(() => ({ heading: 'Projects', search: () => names.map(hit) }));
  const results = await new Promise<SearchResults>((resolve) => {
    searchEverywhere('house 1', new AbortController().signal, (found) => found.isComplete && resolve(found));
  });
  expect(results.groups[0]?.hits.map(({ id }) => id)).toEqual(['House 1', 'house 12', 'House 51', 'Old house 1']);
  remove();
});

test.each([
  ['12월견적', true],
  ['견적  12월', true],
  ['12월 견적'.normalize('NFD'), true],
  ['cafe', true],
  ['84m2', true],
  ['84㎡', true],
  ['11월 견적', false],
  ['newstyle', true],
  ['wst', false],
])('the query %j finds "한빛 Café 84㎡ 12월 견적 New style": %j', (query, isFound) => {
  expect(matchesQuery('한빛 Café 84㎡ 12월 견적 New style', query)).toBe(isFound);
});
