// @vitest-environment jsdom
import { act, useState } from 'react';
import { expect, test } from 'vitest';
import { openTestScreen } from '../../ui/testScreen.ts';
import { ItemGrid } from './ItemGrid.tsx';
import { useItemSelection } from './useItemSelection.ts';

const ITEMS = new Map(['Oak', 'Ash', 'Elm'].map((id, position) => [position, { id }]));

/** Removed items stay in the list until it is loaded again. */
function Items() {
  const [removed, setRemoved] = useState<readonly string[]>([]);
  return (
    <ItemGrid
      label="Items"
      scroller={null}
      total={ITEMS.size}
      items={ITEMS}
      selection={useItemSelection(ITEMS, {})}
      onSeen={() => {}}
      onPut={() => {}}
      onKey={({ key }, chosen) => {
        if (key === 'Delete') setRemoved((ids) => [...ids, ...chosen.map(({ id }) => id)]);
        return key === 'Delete';
      }}
    >
      {({ id }, position) => (
        <li key={id} inert={removed.includes(id)}>
          <button type="button" data-entry={position}>
            {id}
          </button>
        </li>
      )}
    </ItemGrid>
  );
}

test('selects the next item after a deletion, but does not delete it if the key is pressed twice', async () => {
  const { screen, close } = await openTestScreen(<Items />);
  const press = async (key: string) => {
    await act(async () => document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true })));
    return document.activeElement?.textContent;
  };
  act(() => screen.querySelectorAll<HTMLElement>('[data-entry]')[1]?.focus());
  expect([await press('Delete'), await press('Delete')]).toEqual(['Elm', 'Elm']);
  expect([await press('ArrowLeft'), await press('ArrowRight')], 'past the deleted item').toEqual(['Oak', 'Elm']);
  close();
});
