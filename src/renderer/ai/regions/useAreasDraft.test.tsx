// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { addArea, listAreas } from './areas.ts';
import { changeAreas, useAreas } from './useAreas.ts';
import { useAreasDraft } from './useAreasDraft.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const reading = vi.hoisted(() => Promise.withResolvers<unknown>());
vi.mock('../../platform/drafts/drafts.ts', () => ({
  createDrafts: () => ({ of: (key: string) => ({ read: async () => (key === 'slow' ? reading.promise : null) }) }),
}));

function Page({ picture }: { picture: string }) {
  const areas = useAreas(picture);
  useAreasDraft(picture, areas, null, undefined);
  return listAreas(areas).map(({ label }) => label);
}

it('keeps the areas of a picture when those of the previous one are read late', async () => {
  const root = createRoot(document.body);
  await act(async () => root.render(<Page picture="slow" />));
  await act(async () => root.render(<Page picture="next" />));
  await act(async () => changeAreas('next', (areas) => addArea(areas, 'sofa', { label: 'Sofa' })));
  await act(async () => reading.resolve({ areas: [{ id: 'lamp', label: 'Lamp' }], sketch: [] }));
  expect(document.body.textContent).toBe('Sofa');
  await act(async () => root.unmount());
});
