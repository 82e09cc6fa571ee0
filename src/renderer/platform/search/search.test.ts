import { House } from 'lucide-react';
import { expect, test, vi } from 'vitest';
import { addSearchSource, matchesQuery, type SearchResults, searchEverywhere } from './search.ts';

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

test.each([
  ['12월견적', true],
  ['견적  12월', true],
  ['12월 견적'.normalize('NFD'), true],
  ['11월 견적', false],
])('the query %j finds "한빛 카페 12월 견적": %j', (query, isFound) => {
  expect(matchesQuery('한빛 카페 12월 견적', query)).toBe(isFound);
});
