// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';
import type { ToolPageProps } from '../kit/page/ToolPage.tsx';

// Tells React that this environment supports `act`. Otherwise, it warns about the updates in these
// tests.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * `page` receives the props that the edit page passes to its frame, so the tests can read the
 * session and run the action without any buttons.
 */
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
// Keeps the real tool state behind a small fake. A change made by a test through `openToolState`
// or `changeToolState` thus renders the page again, as in the app.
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
      // Runs the start directly, without keeping track of it.
      whileStarting: (start: () => unknown) => start(),
    }),
  };
});
vi.mock('./useNode.ts', () => ({ useNode: () => null }));
vi.mock('./useAnalysis.ts', () => ({ useAnalysis: () => ({ items: [] }) }));
vi.mock('./startRegionEdit.ts', () => ({
  startRegionEdit,
  isEditFinished: () => false,
  findChangedLayer: () => null,
}));

import { changeToolState, openToolState } from '../kit/page/toolState.ts';
import type { BoardPhoto } from '../kit/source/sourcePicture.ts';
import { addArea, describeArea, drawInArea, listAreas, NO_AREAS } from './areas.ts';
import RegionEditPage from './RegionEditPage.tsx';
import { REGION_TOOL } from './regionSettings.ts';
import { areasKey, areasOf, changeAreas } from './useAreas.ts';

/**
 * The node id also serves as the asset id, so two names give two different pictures.
 */
const photo = (nodeId: string) => ({ assetId: nodeId, name: '', boardId: 'board', nodeId });

// Over another picture, the buttons of the result would delete or send the areas of that one.
test.each([
  ['shows a started edit', 'first', 'run'],
  ['hides a started edit while another picture is open', 'second', undefined],
])('%s', async (_, open, expected) => {
  // The tool state is shared by all tests of the file, so each one sets the source and the shown
  // result first.
  changeToolState(REGION_TOOL, { source: photo('first'), shown: null });
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<RegionEditPage params={{}} />));
  // Stays pending so that a picture can be opened between the start of the edit and its answer.
  const start = Promise.withResolvers<{ jobId: string; nodeId: string }>();
  startRegionEdit.mockReturnValue(start.promise);
  await act(async () => page.action?.run());
  // The first case opens the same picture again, which must not hide the edit. The second case
  // opens another one.
  await act(async () => openToolState(REGION_TOOL, { source: photo(open) }));
  await act(async () => start.resolve({ jobId: `job of ${open}`, nodeId: 'first' }));
  expect(page.session.shown?.kind).toBe(expected);
  await act(async () => root.unmount());
});

// Every case starts from asset "photo" with 0 turns. The columns give the photo shown afterwards
// and the number of marks that must be left.
test.each([
  ['keeps the marks on a photo that got a layer', { assetId: 'photo', turns: 0 }, 1],
  ['keeps only the texts when the marked photo was rotated', { assetId: 'photo', turns: 1 }, 0],
  ['keeps only the texts when the marked photo was cropped', { assetId: 'cropped', turns: 0 }, 0],
] as const)('%s', async (name, after, shapeCount) => {
  // The asset of the source changes from "before" to "after" in every case, so only the photo
  // behind it can decide whether the marks survive. The case name as node id gives each case its
  // own picture.
  const open = (assetId: string, shown: BoardPhoto) =>
    act(async () => openToolState(REGION_TOOL, { source: { ...photo(name), assetId, photo: shown } }));
  await open('before', { assetId: 'photo', turns: 0 });
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<RegionEditPage params={{}} />));
  const key = areasKey(page.session);
  await act(async () => {
    // A stroke without points is enough, because the test only counts the shapes.
    const wall = drawInArea(NO_AREAS, { kind: 'stroke', mode: 'add', points: [], width: 1 }, 'wall');
    changeAreas(key, () => describeArea(wall, 'wall', { prompt: 'oak' }));
  });
  await open('after', after);
  // Reads under the key from before the change: the area and its text must still be there, even
  // when its shapes are gone.
  expect(listAreas(areasOf(key))).toMatchObject([{ prompt: 'oak', shapes: { length: shapeCount } }]);
  await act(async () => root.unmount());
});

// Each of the first three cases lacks one condition: a text, a mark, or a page without a shown
// result. The last one meets all three, so no hint may appear.
test.each([
  ['requestMissing', 1, '', null],
  ['areaMissing', 0, 'oak', null],
  ['resultShown', 1, 'oak', { kind: 'entry', entry: { resultAssetId: 'result' } as HistoryEntry }],
  [undefined, 1, 'oak', null],
] as const)('says what to do before an area can be edited: %s', async (hint, shapeCount, prompt, shown) => {
  // The hint in the node id keeps the areas of one case away from the next.
  changeToolState(REGION_TOOL, { source: photo(`needs ${hint}`), shown, settings: {} });
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<RegionEditPage params={{}} />));
  const shapes = Array.from(
    { length: shapeCount },
    () => ({ kind: 'stroke', mode: 'add', points: [], width: 1 }) as const,
  );
  await act(async () => {
    // The area is added first, so it exists even with a count of 0, when `reduce` has nothing to
    // draw and returns it without marks.
    const wall = shapes.reduce((areas, shape) => drawInArea(areas, shape, 'wall'), addArea(NO_AREAS, 'wall'));
    changeAreas(areasKey(page.session), () => describeArea(wall, 'wall', { prompt }));
  });
  expect(page.action?.hint).toBe(hint);
  await act(async () => root.unmount());
});
