// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { ConceptEditor } from '../useConceptEditor.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));

const ROOMS = Array.from({ length: 100 }, (_, index) => ({ id: `room-${index}`, name: `Room ${index}`, tags: [] }));
vi.mock('../../../bridge/index.ts', async (load) => ({
  ...(await load<object>()),
  invokeMain: async (channel: string, { offset = 0, limit = 0 } = {}) =>
    channel === 'online-library:list-items' ? { items: ROOMS.slice(offset, offset + limit), total: ROOMS.length } : {},
}));
vi.mock('../../../../shared/library/online/folderGroups.ts', () => ({
  groupFolders: () => [{ id: 'references', folderIds: ['rooms'] }],
}));
vi.mock('../../visualizer/MaterialPicker.tsx', () => ({ ItemPicture: () => null }));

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
  await act(async () => [...document.querySelectorAll('button')].at(-1)?.click());
  expect(isShown('Room 99')).toBe(true);
});
