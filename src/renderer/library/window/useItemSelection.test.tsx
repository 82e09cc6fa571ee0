// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { type ItemSelection, useItemSelection } from './useItemSelection.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

let selection: ItemSelection<{ id: string }> | undefined;

/** A space is an item that is not loaded yet. */
function Items({ ids, all = ids, search = '' }: { ids: string; all?: string; search?: string }) {
  const entries = [...ids].map((id, position): [number, { id: string }] => [position, { id }]);
  const load = async (from: number, to: number) => [...all.slice(from, to + 1)].map((id) => ({ id }));
  selection = useItemSelection(new Map(entries.filter(([, { id }]) => id !== ' ')), { search }, load);
  return null;
}

test('selects a range from the last selected item after new items have moved it', async () => {
  const root = createRoot(document.createElement('div'));
  act(() => root.render(<Items ids="cdef" />));
  act(() => selection?.choose({ id: 'd' }));
  act(() => root.render(<Items ids="abcdef" />));
  await act(async () => selection?.extendTo(4));
  expect(selection?.items.map(({ id }) => id)).toEqual(['d', 'e']);
  act(() => root.unmount());
});

test('selects a whole range after a jump with the scrollbar', async () => {
  const root = createRoot(document.createElement('div'));
  act(() => root.render(<Items ids="ab   fg" all="abcdefg" />));
  act(() => selection?.choose({ id: 'b' }));
  await act(async () => selection?.extendTo(5));
  expect(selection?.items.map(({ id }) => id)).toEqual(['b', 'c', 'd', 'e', 'f']);
  act(() => root.unmount());
});

test('selects all items, also those that were never rendered', async () => {
  const root = createRoot(document.createElement('div'));
  act(() => root.render(<Items ids="ab   fg" all="abcdefg" />));
  await act(async () => selection?.selectAll(7));
  expect(selection?.items).toHaveLength(7);
  act(() => root.unmount());
});

test('clears the selection with a new search, but not when the list is reloaded', () => {
  const root = createRoot(document.createElement('div'));
  act(() => root.render(<Items ids="abc" />));
  act(() => selection?.choose({ id: 'a' }));
  act(() => root.render(<Items ids="xabc" />));
  expect(selection?.items).toHaveLength(1);
  act(() => root.render(<Items ids="bc" search="chair" />));
  expect(selection?.items).toHaveLength(0);
  act(() => root.unmount());
});
