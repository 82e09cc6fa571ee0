// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { createStore } from 'zustand';
import type { SlideSession } from '../session/slideSession.ts';
import { CLOSED_SLIDES, type PageSource } from '../session/slideState.ts';
import { createWorkspace } from './createWorkspace.ts';

test('restores deleted objects before the page is saved and closed', async () => {
  let source: PageSource | null = null;
  const session = {
    store: createStore(() => CLOSED_SLIDES),
    changed() {},
    connect(next: PageSource | null) {
      source = next;
    },
  };
  const { surface } = createWorkspace(document.createElement('canvas'), session as unknown as SlideSession, {
    words: () => ({}) as never,
    stampLabel: () => '',
    author: () => '',
    choosePictures: async () => [],
    onFailure() {},
  });
  await surface.show({
    width: 800,
    height: 600,
    viewKey: 'plan',
    master: [],
    isReadOnly: false,
    background: { preset: 'none', color: '#FFFFFF', patternScale: 1 },
    measure: { mmPerPx: null, unit: 'mm', calibratedAt: null },
    own: [{ type: 'rect', id: 'wall', width: 10, height: 10 }],
  });
  surface.canvas.remove(...surface.ownObjects());
  surface.commit();
  void surface.undo();
  await source!.waitForInserts();
  expect(surface.ownObjects().map(({ id }) => id)).toEqual(['wall']);
});
