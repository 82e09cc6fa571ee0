// @vitest-environment jsdom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { showPanel } from '../../board/screen/sidePanel.ts';
import { openTestScreen } from '../../ui/testScreen.ts';
import type { BoardReview } from './boardReview.ts';
import { ReviewPanel } from './ReviewPanel.tsx';
import { reviewUi } from './reviewUi.ts';

vi.mock('../../project/session/BoardSessionContext.ts', () => ({
  useBoardSession: () => ({ boardId: 'b', canvasId: 'c' }),
}));

const thread = {
  id: 'thread_1',
  status: 'open',
  canvasId: 'c',
  anchor: { kind: 'board', x: 1, y: 2, nodeId: null },
  createdAt: '2026-01-01T00:00:00Z',
  comments: [],
};

test.each([
  ['on a phone, where it covers the board', true],
  ['not on a wide screen', false],
])('closes the panel when a thread is opened, %s', async (_, isPhone) => {
  vi.stubGlobal('matchMedia', (query: string) => ({
    matches: isPhone && query.includes('max-width'),
    addEventListener() {},
    removeEventListener() {},
  }));
  const store = createStore(() => ({ status: 'ready', canWrite: true, threads: [thread], unread: new Set() }));
  const review = { userId: 'u', boardId: 'b', store, authors: createStore(() => new Map()) } as unknown as BoardReview;
  const state = createStore(() => ({ scene: { byId: new Map() } }));
  const canvas = { state, viewport: { reveal() {} } } as unknown as BoardCanvasCore;
  showPanel('reviews');
  const { screen, close } = await openTestScreen(<ReviewPanel review={review} canvas={canvas} />);
  await act(async () => screen.querySelector<HTMLButtonElement>('li button')?.click());
  expect(reviewUi.getState().threadId).toBe('thread_1');
  expect(screen.querySelector('aside') === null).toBe(isPhone);
  await close();
});
