// @vitest-environment jsdom
import { act, useState } from 'react';
import { expect, test, vi } from 'vitest';
import { openTestScreen } from '../../ui/testScreen.ts';
import { LibraryRows } from './LibraryRows.tsx';
import { useFileSelection } from './useFileSelection.ts';

function Files() {
  const [rows, setRows] = useState(['Plan', 'Door', 'Lamp'].map((name) => ({ id: name, name })));
  return (
    <LibraryRows
      label="Files"
      rows={rows}
      scroller={null}
      selection={useFileSelection(rows)}
      pictureOf={() => null}
      detailsOf={() => []}
      menuLabelOf={({ name }) => `Menu of ${name}`}
      menuOf={null}
      onMenu={() => {}}
      onOpen={() => {}}
      onDrag={() => {}}
      onRemove={(removed) => setRows((left) => left.filter((row) => !removed.includes(row)))}
    />
  );
}

test('selects the nearest row after a deletion, but does not delete it if the key is pressed twice', async () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  const { screen, close } = await openTestScreen(<Files />);
  act(() => screen.querySelectorAll<HTMLElement>('[data-entry]')[1]?.focus());
  for (const next of ['Lamp', 'Plan']) {
    for (let presses = 0; presses < 2; presses += 1) {
      const press = new KeyboardEvent('keydown', { key: 'Delete', bubbles: true });
      await act(async () => document.activeElement?.dispatchEvent(press));
    }
    expect(document.activeElement?.textContent).toBe(next);
    expect(document.activeElement?.getAttribute('aria-pressed')).toBe('true');
    vi.advanceTimersByTime(300);
  }
  vi.useRealTimers();
  close();
});

test('deletes the selected row after another one was deselected, or the one whose menu was opened', async () => {
  const { screen, close } = await openTestScreen(<Files />);
  const click = (label: string, ctrlKey = false) =>
    act(async () => {
      const button = [...screen.querySelectorAll('button')].find(
        (each) => (each.ariaLabel ?? each.textContent) === label,
      );
      button?.focus();
      button?.dispatchEvent(new MouseEvent('click', { bubbles: true, ctrlKey }));
    });
  const rowsAfterDelete = async (focused: number) => {
    const row = screen.querySelectorAll<HTMLElement>('[data-entry]')[focused];
    await act(async () => row?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Delete', bubbles: true })));
    return [...screen.querySelectorAll('[data-entry]')].map(({ textContent }) => textContent);
  };
  await click('Plan');
  for (let clicks = 0; clicks < 2; clicks += 1) await click('Door', true);
  expect(await rowsAfterDelete(1)).toEqual(['Door', 'Lamp']);
  await click('Door');
  await click('Menu of Lamp');
  expect(await rowsAfterDelete(1)).toEqual(['Door']);
  close();
});
