// @vitest-environment jsdom
import { MantineProvider } from '@mantine/core';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { MaskEdit } from '../kit/mask/useMask.ts';

// Tells React that this environment supports act. Without it, React warns about updates in the
// tests.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
// jsdom has no matchMedia, but Mantine asks for it when its provider is mounted.
vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }));

/**
 * The mock factories below run before the imports of this file, so the values they share with the
 * tests must be hoisted too.
 */
const { shown, node, prepareLayer, prepareErase, startRun } = vi.hoisted(() => ({
  shown: {} as { mask: MaskEdit },
  node: { id: 'n', data: { rotation: 180 } },
  prepareLayer: vi.fn(async (..._: unknown[]) => ({})),
  prepareErase: vi.fn(async () => ({})),
  startRun: vi.fn(async () => 'job'),
}));
// Returns the same canvas object on every call. The stage store and the view can therefore
// recognise it as one board, and a test can call useCanvas outside a component.
vi.mock('../../board/canvas/CanvasContext.ts', () => {
  const scene = { byId: new Map([['n', { node }]]) };
  const canvas = { assets: {}, board: { boardId: 'b' }, state: { getState: () => ({ scene }) } };
  return { useCanvas: () => canvas, useCanvasState: (select: (state: object) => unknown) => select({ scene }) };
});
vi.mock('./useStagePicture.ts', () => ({ useStagePicture: () => new Image() }));
vi.mock('./pictureFacts.ts', () => ({ measureStoredPicture: async () => ({ width: 1, height: 1 }) }));
vi.mock('./places.ts', () => ({ placeBeside: () => ({}) }));
vi.mock('../layers/newLayer.ts', () => ({ canHaveLayers: () => true, prepareLayer }));
// Replaces only maskFile, because jsdom can't draw the mask without a canvas implementation. The
// other exports stay real.
vi.mock('../kit/mask/maskShapes.ts', async (original) => ({
  ...(await original<object>()),
  maskFile: async () => new Blob(),
}));
vi.mock('../tools/prepareErase.ts', () => ({ prepareErase }));
vi.mock('../run/runs.ts', () => ({ startRun }));
// Stands in for the drawing surface and hands the mask of the latest render to the tests, which
// paint by calling its draw method.
vi.mock('../kit/mask/MaskEditor.tsx', () => ({
  MaskEditor({ mask }: { mask: MaskEdit }) {
    shown.mask = mask;
    return null;
  },
}));

import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import { EraseStage } from './EraseStage.tsx';
import { openStage as openView, stageStore } from './stage.ts';

/**
 * Mounts the stage for node "n" and returns the user's actions. Each one runs inside act, so that
 * React has applied its updates before the test goes on.
 */
async function openStage() {
  const screen = document.body.appendChild(document.createElement('div'));
  const root = createRoot(screen);
  await act(async () =>
    root.render(
      <MantineProvider>
        <EraseStage nodeId="n" assetId="a" />
      </MantineProvider>,
    ),
  );
  return {
    draw: () => act(async () => shown.mask.draw({ kind: 'stroke', mode: 'add', points: [{ x: 0, y: 0 }], width: 0.1 })),
    keepAsLayer: () => act(async () => screen.querySelector<HTMLInputElement>('input[type="checkbox"]')?.click()),
    erase: () => act(async () => screen.querySelector<HTMLButtonElement>('footer button')?.click()),
    close: () => act(async () => root.unmount()),
  };
}

// The upload stays pending while the first view is closed and a second one is opened. The state of
// the request must therefore live outside the component, or the second click would start another
// run.
test('does not send the selection again if the view is reopened while it is being sent', async () => {
  startRun.mockClear();
  const upload = Promise.withResolvers<object>();
  prepareErase.mockReturnValueOnce(upload.promise);
  const first = await openStage();
  await first.draw();
  await first.erase();
  await first.close();
  const second = await openStage();
  await second.erase();
  // Only now can the first request go on to startRun.
  await act(async () => upload.resolve({}));
  expect(startRun).toHaveBeenCalledOnce();
});

// The node starts at 180 degrees, which is 2 quarter turns. It is set to 0 after the stage has
// opened, yet the layer must still get 2.
test('adds the layer with the rotation that the picture had when the stage was opened', async () => {
  const stage = await openStage();
  await stage.draw();
  await stage.keepAsLayer();
  // The node is shared by the tests in this file, so it keeps this rotation afterwards. The tests
  // below don't depend on it.
  node.data.rotation = 0;
  await stage.erase();
  expect(prepareLayer.mock.lastCall?.[2]).toMatchObject({ madeFrom: 'a', madeFromTurns: 2 });
});

// A null expectation means that no view may be left open. Otherwise, the view that was opened for
// the other node must still be there.
test.each([
  ['closes its own view', 'n', null],
  ['keeps the view of another picture open', 'other', { stage: { nodeId: 'other' } }],
])('%s when the request is sent', async (_, nodeId, expected) => {
  const stage = await openStage();
  await stage.draw();
  openView(useCanvas(), { kind: 'erase', nodeId, assetId: 'a' });
  await stage.erase();
  const { open } = stageStore.getState();
  if (expected) expect(open).toMatchObject(expected);
  else expect(open).toBeNull();
});
