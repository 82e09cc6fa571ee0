// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { startTexts } from '../locales/index.ts';
import { folderSource, projectSource } from './searchSources.ts';

vi.mock('./index.ts', () => {
  const boards = [{ id: 'board', name: '성수동 32평' }];
  const folders = [
    { id: 'own', name: '성수동 현장', boards },
    { id: 'team', name: '__default__', boards: [], organizationId: 'org', organizationName: '한남 디자인' },
  ];
  return { projects: { store: { getState: () => ({ projects: folders }) } } };
});

test.each([
  ['a folder and its project', '성수동', ['성수동 32평 (성수동 현장)', '성수동 현장']],
  ["a team's general folder by its shown name", '일반', ['일반 (한남 디자인)']],
])('finds %s', async (_, query, expected) => {
  await startTexts({ value: () => 'ko', subscribe: () => {} });
  const found = await Promise.all([projectSource, folderSource].map((source) => source().search(query, null as never)));
  expect(found.flat().map(({ title, detail }) => (detail ? `${title} (${detail})` : title))).toEqual(expected);
});
