// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { ToolPageProps } from '../kit/page/ToolPage.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const { page, startRegionEdit } = vi.hoisted(() => ({
  page: {} as ToolPageProps,
  startRegionEdit: vi.fn<() => Promise<{ jobId: string; nodeId: string }>>(),
}));
vi.mock('../kit/page/ToolPage.tsx', () => ({
  ToolPage: (props: ToolPageProps) => {
    Object.assign(page, props);
    return null;
  },
}));
vi.mock('../kit/page/useTool.ts', async () => {
  const { changeToolState, useToolState } = await import('../kit/page/toolState.ts');
  const board = { session: { boardId: 'board', show() {} } };
  return {
    useTool: (id: string) => ({
      ...useToolState(id),
      board,
      boardId: 'board',
      picture: new Image(),
      change: (changes: object) => changeToolState(id, changes),
      whileStarting: (start: () => unknown) => start(),
    }),
  };
});
vi.mock('./useNode.ts', () => ({ useNode: () => null }));
vi.mock('./useAnalysis.ts', () => ({ useAnalysis: () => ({ items: [] }) }));
vi.mock('./useAreasDraft.ts', () => ({ useAreasDraft: () => () => undefined }));
vi.mock('./startRegionEdit.ts', () => ({
  startRegionEdit,
  findLayerOfJob: () => null,
  findChangedLayer: () => null,
}));

import { changeToolState, openToolState } from '../kit/page/toolState.ts';
import RegionEditPage from './RegionEditPage.tsx';
import { REGION_TOOL } from './regionSettings.ts';

const photo = (nodeId: string) => ({ assetId: nodeId, name: '', boardId: 'board', nodeId });

// Over another picture, the buttons of the result would delete or send the areas of that one.
test.each([
  ['shows a started edit', 'first', 'run'],
  ['hides a started edit while another picture is open', 'second', undefined],
])('%s', async (_, open, expected) => {
  changeToolState(REGION_TOOL, { source: photo('first'), shown: null });
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<RegionEditPage params={{}} />));
  const start = Promise.withResolvers<{ jobId: string; nodeId: string }>();
  startRegionEdit.mockReturnValue(start.promise);
  await act(async () => page.action?.run());
  await act(async () => openToolState(REGION_TOOL, { source: photo(open) }));
  await act(async () => start.resolve({ jobId: `job of ${open}`, nodeId: 'first' }));
  expect(page.session.shown?.kind).toBe(expected);
  await act(async () => root.unmount());
});
