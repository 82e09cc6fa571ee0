import { beforeEach, expect, test, vi } from 'vitest';
import { byLastUse, recentItems, touchRecentItem } from './recentItems.ts';

beforeEach(() => {
  const entries = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => entries.get(key) ?? null,
    setItem: (key: string, value: string) => entries.set(key, value),
  });
});

test('sorts by the last use of the account, and removes the oldest entries', () => {
  for (let index = 1; index <= 110; index += 1) touchRecentItem(`drawing_${index}`, index, 'user_a');
  touchRecentItem('drawing_50', 200, 'user_a');
  const opened = recentItems('user_a');
  expect(Object.keys(opened)).toHaveLength(100);
  expect(opened).toMatchObject({ drawing_50: 200, drawing_110: 110 });
  expect(opened).not.toHaveProperty('drawing_10');
  expect(recentItems('user_b')).toEqual({});
  const rows = ['drawing_109', 'drawing_50', 'drawing_110'].map((id) => ({ id, updatedAt: null }));
  const edited = { id: 'drawing_new', updatedAt: '2026-01-01T00:00:00Z' };
  expect([...rows, edited].sort(byLastUse(opened)).map(({ id }) => id)).toEqual([
    'drawing_new',
    'drawing_50',
    'drawing_110',
    'drawing_109',
  ]);
});

test('treats a damaged list as empty', () => {
  localStorage.setItem('sorn.recentSlides.user_a', '{"drawing_1":');
  expect(recentItems('user_a')).toEqual({});
  touchRecentItem('drawing_2', 5, 'user_a');
  expect(recentItems('user_a')).toEqual({ drawing_2: 5 });
});
