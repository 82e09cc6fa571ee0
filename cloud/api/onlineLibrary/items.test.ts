/*
 * Starts a test cloud with the routes of the online library, signs up one user, and checks the
 * search through the items route. Each test only compares totals, so one item per page is enough.
 * All tests share the server and the user, and the catalog is filled by the first request.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestCloud, type TestUser } from '../testCloud.ts';
import { family } from './index.ts';

let server: Awaited<ReturnType<typeof startTestCloud>>;
let user: TestUser;

beforeAll(async () => {
  server = await startTestCloud(family);
  user = await server.signUp('mina@example.com');
});
afterAll(() => server.stop());

async function countOf(search: string): Promise<unknown> {
  const filter = { folderIds: null, favoriteIds: null, favoritesOnly: false, fileType: null, brandName: null, search };
  const answer = await user.post('/api/catalog/online-library/items', {
    ...{ ...filter, sortBy: 'popular', limit: 1, offset: 0 },
    ...{ includeMaterialMetadata: true, includePhysicalSize: true },
  });
  return answer.body.total;
}

test.each([
  ['흰색', '화이트', 'white'],
  ['회색', '그레이', 'gray'],
  ['초록색', '그린', 'green'],
  ['우드', '나무', 'wood'],
  ['600 × 300 mm', '600x300', '300 X 600'],
])('finds the same materials with %s, %s and %s', async (...words) => {
  const [count, ...others] = await Promise.all(words.map(countOf));
  // The limits catch a search that finds nothing or ignores its words, since equal totals alone
  // would hide both.
  expect(count).toBeGreaterThan(10);
  expect(count).toBeLessThan(60);
  expect(others).toEqual([count, count]);
});

test('finds materials while their size is typed', async () => {
  const wanted = await countOf('600x300');
  for (const typed of ['6', '600', '600x', '600 x', '600x3', '600x300 m']) {
    expect(await countOf(typed), typed).toBeGreaterThanOrEqual(Number(wanted));
  }
});

test('finds no hammered metals if the user searches for red ones', async () => {
  // Shows that there are hammered metals at all; otherwise the zero below would prove nothing.
  expect(await countOf('망치')).toBeGreaterThan(0);
  expect(await countOf('빨간색 망치')).toBe(0);
});
