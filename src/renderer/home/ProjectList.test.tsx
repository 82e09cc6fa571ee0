// @vitest-environment jsdom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import { create } from 'zustand';
import { copyProject, trashProject } from '../project/commands/projectCommands.ts';
import { openTestScreen } from '../ui/testScreen.ts';
import { ProjectList } from './ProjectList.tsx';

vi.mock(import('../project/commands/projectCommands.ts'), async (original) => ({
  ...(await original()),
  trashProject: vi.fn(),
  copyProject: vi.fn(),
}));

const useNames = create<string[]>(() => []);
const list = (...names: string[]) => act(() => useNames.setState(names, true));
const focused = () => document.activeElement?.getAttribute('aria-label');
const press = (key: string) =>
  act(async () => void document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true })));

function Projects() {
  const folder = { id: 'folder', name: 'Plans', boards: [] };
  const items = useNames().map((id) => ({ folder, board: { id, name: id } }));
  return <ProjectList items={items} layout="grid" label="Projects" scroller={null} />;
}

async function open(...names: string[]) {
  list(...names);
  const { screen, close } = await openTestScreen(<Projects />);
  screen.querySelector<HTMLElement>(`a[aria-label="${names[0]}"]`)?.focus();
  return close;
}

test.each([
  // Nobody can have meant the next project with a Delete that comes immediately.
  ['goes to the next project', [], 'b', ['a']],
  ['stays where the user has moved it meanwhile', ['ArrowDown', 'ArrowDown'], 'c', ['a', 'c']],
])('after Delete, the focus %s', async (_case, keys, expected, deleted) => {
  const deletion = Promise.withResolvers<void>();
  vi.mocked(trashProject).mockReset().mockReturnValue(deletion.promise);
  const close = await open('a', 'b', 'c');
  for (const key of ['Delete', ...keys]) await press(key);
  // Somebody has edited the last project, so it comes first now.
  list('c', 'b');
  await act(async () => deletion.resolve());
  expect(focused()).toBe(expected);
  await press('Delete');
  expect(vi.mocked(trashProject).mock.calls.map(([id]) => id)).toEqual(deleted);
  close();
});

test('focuses the copy of a project, so that F2 renames the copy', async () => {
  const close = await open('a', 'b');
  await press('ContextMenu');
  const entries = [...document.querySelectorAll<HTMLElement>('[role="menuitem"]')];
  await act(async () => entries.find((entry) => entry.textContent === 'boardList.copy')?.click());
  expect(focused()).toBe('a');
  list('a copy', 'a', 'b');
  act(() => vi.mocked(copyProject).mock.lastCall?.[2]?.('a copy'));
  expect(focused()).toBe('a copy');
  close();
});
