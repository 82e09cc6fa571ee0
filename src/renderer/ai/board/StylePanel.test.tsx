// @vitest-environment jsdom
import { act } from 'react';
import { expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import { showPanel } from '../../board/screen/sidePanel.ts';
import { openTestScreen } from '../../ui/testScreen.ts';

// The three mocks leave out the parts that play no role for the wishes.
vi.mock('./useSelectionInView.ts', () => ({ useSelectionInView: () => {} }));
vi.mock('../kit/source/PictureGrid.tsx', () => ({ Thumbnail: () => null }));
vi.mock('../kit/presets/StyleChoice.tsx', () => ({ StyleChoice: () => null }));

import { StylePanel } from './StylePanel.tsx';

// Types a wish for the first picture, selects the next one and goes back. The field must be empty
// for the next picture and filled again for the first.
test('keeps the wishes for a picture away from the next one', async () => {
  const items = ['first', 'next'].map((id) => {
    return { id, node: { id, type: 'referenceNode', data: { assetId: id, mimeType: 'image/png' } } };
  });
  const scene = { byId: new Map(items.map((item) => [item.id, item])) };
  const state = createStore(() => ({ scene, selection: { nodes: new Set<string>() } }));
  // Contains only what the panel needs here: the state and the id of the board. The cast hides the
  // rest.
  const canvas = { state, board: { boardId: 'board' } } as unknown as BoardCanvasCore;
  const select = (id: string) => act(async () => state.setState({ selection: { nodes: new Set([id]) } }));
  // The panel renders nothing until it is the open one.
  showPanel('styles');
  const { close } = await openTestScreen(<StylePanel canvas={canvas} />);
  // Looked up again on each call, so the test never reads an element that React has replaced.
  const field = () => document.querySelector<HTMLInputElement>('form input');
  await select('first');
  await act(async () => {
    const input = field();
    // React remembers the last value that was assigned through the element itself and would ignore
    // the event as no change. The setter of the prototype gets around this memory.
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(input, 'Keep the fireplace');
    input?.dispatchEvent(new Event('input', { bubbles: true }));
  });
  await select('next');
  expect(field()?.value).toBe('');
  await select('first');
  expect(field()?.value).toBe('Keep the fireplace');
  await close();
});
