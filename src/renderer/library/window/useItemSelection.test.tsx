// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { type ItemSelection, useItemSelection } from './useItemSelection.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

let selection: ItemSelection<{ id: string }> | undefined;

function Items({ ids }: { ids: string }) {
  selection = useItemSelection(new Map([...ids].map((id, position) => [position, { id }])));
  return null;
}

test('selects a range from the last selected item after new items have moved it', () => {
  const root = createRoot(document.createElement('div'));
  act(() => root.render(<Items ids="cdef" />));
  act(() => selection?.choose({ id: 'd' }));
  act(() => root.render(<Items ids="abcdef" />));
  act(() => selection?.extendTo(4));
  expect(selection?.items.map(({ id }) => id)).toEqual(['d', 'e']);
  act(() => root.unmount());
});
