// @vitest-environment jsdom
import { Rect } from 'fabric';
import { expect, test } from 'vitest';
import { createStore } from 'zustand';
import { createSlideCanvas } from '../canvas/slideCanvas.ts';
import { DEFAULT_STYLE } from '../objects/style.ts';
import { createTextEditing, type OpenText } from './textEditing.ts';

test.each([
  ['centers the text that is typed into a new shape, also after the shape was moved', 'Living room', 2],
  ['adds no text if nothing was typed into a new shape', ' ', 1],
])('%s', (_case, typed, count) => {
  const surface = createSlideCanvas(document.createElement('canvas'), {
    mediaAddress: async () => null,
    words: () => ({}) as never,
    onChange() {},
    onSelection() {},
    onView() {},
  });
  const store = createStore(() => ({ style: DEFAULT_STYLE, openText: null as OpenText | null, cells: null }));
  const { awaitText } = createTextEditing(surface, store);
  const shape = new Rect({ left: 200, top: 100, width: 300, height: 120 });
  surface.add(shape);
  awaitText(shape);
  shape.set({ left: 260 });
  store.getState().openText?.done(typed);
  const objects = surface.ownObjects();
  expect(objects).toHaveLength(count);
  const middle = objects.at(-1)?.getCenterPoint();
  expect(middle?.x).toBeCloseTo(260, -1);
  expect(middle?.y).toBeCloseTo(100, -1);
});
