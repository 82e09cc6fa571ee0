// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { ConceptEditor } from '../useConceptEditor.ts';

// Tests the picker with a replaced bridge that serves 100 rooms in pages. Loading the details of a
// room waits for `download`, so a test decides whether the answer comes before or after the dialog
// is closed. The change itself is replaced by an empty one, because the tests only count the calls
// of `change`.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
// jsdom has no `matchMedia`, which Mantine calls.
vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));

const ROOMS = Array.from({ length: 100 }, (_, index) => ({ id: `room-${index}`, name: `Room ${index}`, tags: [] }));
let download = Promise.withResolvers<void>();
vi.mock('../../../bridge/index.ts', async (load) => ({
  ...(await load<object>()),
  // Vitest moves the mocks above the constants. `ROOMS` and `download` can be used here because
  // they are read only when the function is called.
  invokeMain: async (channel: string, { offset = 0, limit = 0 } = {}) => {
    if (channel === 'online-library:detail') await download.promise;
    return channel === 'online-library:list-items'
      ? { items: ROOMS.slice(offset, offset + limit), total: ROOMS.length }
      : {};
  },
}));
vi.mock('../../../../shared/library/online/folderGroups.ts', () => ({
  groupFolders: () => [{ id: 'references', folderIds: ['rooms'] }],
}));
vi.mock('../../visualizer/MaterialPicker.tsx', () => ({ ItemPicture: () => null }));
vi.mock('../brief/designReference.ts', () => ({ applyDesignReference: () => ({}) }));

import { DesignReferencePicker } from './DesignReferencePicker.tsx';

test('offers all rooms of the library, page by page', async () => {
  const screen = document.body.appendChild(document.createElement('div'));
  await act(async () =>
    createRoot(screen).render(
      <MantineProvider env="test">
        <DesignReferencePicker editor={{} as ConceptEditor} onClose={() => {}} />
      </MantineProvider>,
    ),
  );
  const isShown = (name: string) => document.querySelector(`[aria-label="${name}"], [title="${name}"]`) !== null;
  expect([isShown('Room 0'), isShown('Room 99')]).toEqual([true, false]);
  // The last button in the document is expected to open the last page, which contains room 99.
  await act(async () => [...document.querySelectorAll('button')].at(-1)?.click());
  expect(isShown('Room 99')).toBe(true);
});

test.each([
  ['applies the chosen room', false, 1],
  ['ignores a room that arrives after the dialog was closed', true, 0],
])('%s', async (_, isClosed, changes) => {
  // The screens of earlier tests are still in the document, and the query below would find their
  // room first.
  document.body.replaceChildren();
  // A promise stays resolved, so each case needs a new one to hold back the details again.
  download = Promise.withResolvers();
  const editor = { change: vi.fn(), current: () => ({}) };
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () =>
    root.render(
      <MantineProvider env="test">
        <DesignReferencePicker editor={editor as unknown as ConceptEditor} onClose={() => {}} />
      </MantineProvider>,
    ),
  );
  await act(async () => document.querySelector<HTMLElement>('[aria-label="Room 0"], [title="Room 0"]')?.click());
  // Unmounting happens after the choice but before the answer, which is the order that the second
  // case is about.
  if (isClosed) await act(async () => root.unmount());
  await act(async () => download.resolve());
  expect(editor.change).toHaveBeenCalledTimes(changes);
});
