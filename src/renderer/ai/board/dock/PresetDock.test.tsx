// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { SceneItem } from '../../../board/canvas/scene.ts';

// React warns about updates inside `act` unless this flag is set.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * Vitest moves `vi.mock` calls above the imports, so the values that their factories use must be
 * hoisted with them.
 */
const { byId, completeStyle, runTool } = vi.hoisted(() => ({
  byId: new Map<string, object>(),
  completeStyle: vi.fn(),
  runTool: vi.fn(),
}));
vi.mock('../../../board/canvas/CanvasContext.ts', () => ({
  useCanvas: () => ({ assets: {}, state: { getState: () => ({ scene: { byId } }) } }),
}));
vi.mock('./PictureDock.tsx', () => ({
  PictureDock: ({ children }: { children: (item: SceneItem) => unknown }) => children({ id: 'photo' } as SceneItem),
}));
vi.mock('../../kit/presets/presetGroups.ts', () => ({
  completeStyle,
  // A ready but empty list makes the dock fall back to its built-in styles, so there are buttons
  // to click without any presets.
  usePresetGroups: () => [{ status: 'ready', value: [] }],
}));
vi.mock('../runTool.ts', () => ({ runTool }));

import { PresetDock } from './PresetDock.tsx';

test.each([
  ['starts one run when the user clicks again while the prompt is loading', [{ id: 'photo' }], 1],
  ['starts no run for a picture that was deleted while the prompt was loading', [], 0],
])('%s', async (_, items, runs) => {
  runTool.mockClear();
  // Stays pending until the test resolves it, which keeps the run in its loading phase during all
  // three clicks.
  const prompt = Promise.withResolvers<object>();
  completeStyle.mockReturnValue(prompt.promise);
  const screen = document.createElement('div');
  await act(async () => createRoot(screen).render(<PresetDock menu={null} close={() => {}} />));
  const [first, second] = screen.querySelectorAll('button');
  // Two clicks on one style and one on another: neither the same button nor its neighbour may
  // start a second run.
  for (const button of [first, first, second]) await act(async () => button?.click());
  // The scene changes before the prompt resolves, so the result depends on what the scene contains
  // after loading, not at the time of the click.
  byId.clear();
  for (const item of items) byId.set(item.id, item);
  await act(async () => prompt.resolve({}));
  expect(runTool).toHaveBeenCalledTimes(runs);
});
