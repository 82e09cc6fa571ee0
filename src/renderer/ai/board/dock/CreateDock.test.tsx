// @vitest-environment jsdom
import { act, useEffect } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const withShownPicture = vi.hoisted(() => vi.fn());
vi.mock('../../../board/canvas/CanvasContext.ts', () => ({
  useCanvas: () => ({ board: { boardId: 'b' }, assets: {} }),
  useCanvasState: (read: (state: object) => unknown) =>
    read({ scene: { byId: new Map([['photo', {}]]) }, selection: {} }),
}));
vi.mock('../../../board/canvas/selection.ts', () => ({ selectedItems: () => [] }));
vi.mock('../../../ui/index.ts', () => ({ IconButton: () => null }));
vi.mock('../../kit/page/openTool.ts', () => ({ openTool: vi.fn() }));
vi.mock('../../run/runs.ts', () => ({ startRun: vi.fn() }));
vi.mock('../../../board/nodes/picture/finalPicture.ts', () => ({ finalItemOf: async () => ({ node: { data: {} } }) }));
vi.mock('../CreateFields.tsx', () => ({
  AspectChoice: () => null,
  ModelChoice: () => null,
  References: ({ addSelected }: { addSelected: () => void }) => (
    <button type="button" data-add onClick={addSelected}>
      Use selected image
    </button>
  ),
}));
vi.mock('../generateDock.ts', () => ({
  changeSettings: vi.fn(),
  quickGenerateSlotsForSelection: () => ({ asset: { id: 'photo' } }),
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when the dock opens
  useDockFocus: (focus: () => void) => useEffect(focus, []),
  useIgnoresReferences: () => false,
  useSettingsOn: () => ({ prompt: 'a chair', references: [] }),
}));
vi.mock('../places.ts', () => ({ placeInView: () => null }));
vi.mock('../shownPicture.ts', () => ({ withShownPicture }));

import { CreateDock } from './CreateDock.tsx';

test('selects the prompt when the dock opens and after Enter, so that the next prompt replaces it', async () => {
  const screen = document.body.appendChild(document.createElement('div'));
  const root = createRoot(screen);
  await act(async () => root.render(<CreateDock menu={null} close={() => {}} />));
  const field = screen.querySelector('textarea') as HTMLTextAreaElement;
  const selectedText = () => field.value.slice(field.selectionStart, field.selectionEnd);
  expect(selectedText()).toBe('a chair');
  field.setSelectionRange(7, 7);
  await act(async () => field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true })));
  expect(selectedText()).toBe('a chair');
  act(() => root.unmount());
});

test('waits for a reference image that is still being rotated', async () => {
  const rotated = Promise.withResolvers<void>();
  withShownPicture.mockReturnValue(rotated.promise);
  const screen = document.body.appendChild(document.createElement('div'));
  const root = createRoot(screen);
  await act(async () => root.render(<CreateDock menu={null} close={() => {}} />));
  const send = screen.querySelector('[type="submit"]') as HTMLButtonElement;
  await act(async () => screen.querySelector<HTMLButtonElement>('[data-add]')?.click());
  expect(send.disabled).toBe(true);
  await act(async () => rotated.resolve());
  expect(send.disabled).toBe(false);
  act(() => root.unmount());
});
