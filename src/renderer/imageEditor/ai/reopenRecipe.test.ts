import { expect, test, vi } from 'vitest';
import type { PlainRecord } from '../../../shared/board/model.ts';
import type { RasterLayer } from '../../../shared/imageEditor/imageDocument.ts';
import type { ImageEditor } from '../editor/imageEditor.ts';

const saved = vi.hoisted(() => ({ settings: {} as PlainRecord }));
vi.mock('../../ai/kit/page/openTool.ts', () => ({ readWholeEntry: async () => ({}) }));
vi.mock('../../ai/tools/registry.ts', () => ({ aiToolOf: () => ({ restore: () => saved.settings }) }));
vi.mock('../../ai/kit/source/sourceAssets.ts', () => ({ assetsOfBoard: () => ({}) }));
vi.mock('../../ai/kit/mask/restoreMask.ts', () => ({
  async restoreMask(_: unknown, id: string) {
    if (id === 'lost') throw new Error('offline');
    return { kind: 'picture', picture: { id, width: 40, height: 20 } };
  },
}));
vi.mock('../editor/notices.ts', () => ({ notifyEditor: vi.fn() }));
vi.mock('../selection/selections.ts', () => ({ selectPicture: async (_: unknown, { id }: { id: string }) => id }));

import { notifyEditor } from '../editor/notices.ts';
import { aiPanel, resetPanelFor } from './aiPanelState.ts';
import { reopenRecipe } from './reopenRecipe.ts';

const document = { width: 400, height: 200 };

test.each([
  ['erase', { maskAssetId: 'mask' }, { selection: 'mask', frame: null }],
  ['focusExtend', { mode: 'focus' }, { selection: null, frame: { x: 0, y: 0, ...document } }],
] as const)('restores the selection and the frame: %s %o', async (tool, settings, expected) => {
  saved.settings = settings;
  const select = vi.fn();
  const setState = vi.fn();
  const editor = { doc: () => document, document: { select }, ui: { setState } } as unknown as ImageEditor;
  const layer = { id: 'result', type: 'raster', x: 0, y: 0, ...document } as RasterLayer;
  await reopenRecipe(editor, { tool, historyId: 'h', jobId: 'job' }, layer, null);
  const frame = setState.mock.lastCall?.[0].frame ?? null;
  expect({ selection: select.mock.lastCall?.[0], frame }).toEqual(expected);
});

test('tells the user to select an area again that could not be read', async () => {
  saved.settings = { maskAssetId: 'lost' };
  const editor = { doc: () => document, document: { select: vi.fn() } } as unknown as ImageEditor;
  const layer = { id: 'result', type: 'raster', x: 0, y: 0, ...document } as RasterLayer;
  await reopenRecipe(editor, { tool: 'erase', historyId: 'h', jobId: 'job' }, layer, null);
  expect(notifyEditor).toHaveBeenCalledOnce();
});

test('leaves the panel to a document that is opened while the settings of a layer are loading', async () => {
  const editor = { doc: () => document, document: { select: vi.fn() } } as unknown as ImageEditor;
  const layer = { id: 'result', type: 'raster', x: 0, y: 0, ...document } as RasterLayer;
  aiPanel.setState({ tool: 'imgEdit' });
  const reopened = reopenRecipe(editor, { tool: 'erase', historyId: 'h', jobId: 'job' }, layer, null);
  resetPanelFor('opened meanwhile');
  await reopened;
  expect(aiPanel.getState().tool).toBe('imgEdit');
});
