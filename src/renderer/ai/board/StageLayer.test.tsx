// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * Holds the canvas that the mocked useCanvas returns. The test replaces it to move from one board
 * to another.
 */
const shown = vi.hoisted(() => ({ canvas: {} }));
vi.mock('../../board/canvas/CanvasContext.ts', () => ({ useCanvas: () => shown.canvas }));
vi.mock('./CompareStage.tsx', () => ({ CompareStage: () => 'comparison' }));

import { StageLayer } from './StageLayer.tsx';
import { closeStage, openStage } from './stage.ts';

// Opens a view over one board, then checks that neither closing on another board nor showing that
// board affects the wrong view.
test('shows a view only over its own board, because its results are added to the board below', async () => {
  const screen = document.createElement('div');
  const root = createRoot(screen);
  const show = async (canvas: object) => {
    shown.canvas = canvas;
    // The new key mounts the layer afresh each time, as if the user had just opened the board.
    await act(async () => root.render(<StageLayer key={crypto.randomUUID()} />));
  };
  // Two empty objects, so only their identity can tell the boards apart.
  const [house, office] = [{}, {}];
  openStage(house as BoardCanvasCore, { kind: 'compare', beforeAssetId: 'a', afterAssetId: 'b', toolId: 'stylise' });
  await show(house);
  // The view is loaded on demand, so its text appears only after the import has finished.
  await vi.waitFor(() => expect(screen.textContent).toBe('comparison'));
  closeStage(office as BoardCanvasCore);
  await show(house);
  await vi.waitFor(() => expect(screen.textContent).toBe('comparison'));
  await show(office);
  expect(screen.textContent).toBe('');
});
