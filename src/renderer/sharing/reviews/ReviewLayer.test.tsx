// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import type { BoardReview } from './boardReview.ts';
import { ReviewLayer } from './ReviewLayer.tsx';
import { openThread, reviewUi } from './reviewUi.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
vi.mock('../../project/session/BoardSessionContext.ts', () => ({ useBoardSession: () => ({ canvasId: 'c' }) }));
// The canvas and the scene are created once, outside the hooks. New objects in each render would
// run the effects that depend on them again and again.
vi.mock('../../board/canvas/CanvasContext.ts', () => {
  const canvas = { state: { subscribe: () => () => {} } };
  const scene = { byId: new Map() };
  return {
    useCanvas: () => canvas,
    useCanvasState: () => scene,
    useViewport: () => ({ x: 0, y: 0, zoom: 1 }),
  };
});

test('keeps the thread open if the account may no longer write, and closes it with the board', async () => {
  // There are no threads, so the opened id matches none. No card is rendered, and the mocks can do
  // without a viewport and assets.
  const store = createStore(() => ({ status: 'ready', canWrite: true, threads: [], unread: new Set() }));
  const review = { userId: 'u', boardId: 'b', store } as unknown as BoardReview;
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<ReviewLayer review={review} />));
  await act(async () => openThread('thread_1'));
  await act(async () => store.setState({ canWrite: false }));
  expect(reviewUi.getState()).toMatchObject({ threadId: 'thread_1', isReadOnly: true });
  // `reviewUi` belongs to the module and outlives the component. Only the cleanup of the layer
  // resets it, so the next board doesn't start with this thread.
  await act(async () => root.unmount());
  expect(reviewUi.getState()).toMatchObject({ threadId: null, isReadOnly: false });
});
