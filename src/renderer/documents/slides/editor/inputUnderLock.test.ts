// @vitest-environment jsdom
/** What a user has begun must be saved, and end up in a copy, when a colleague starts to edit the same slides. */
import { type FabricObject, IText, Path } from 'fabric';
import { expect, test, vi } from 'vitest';
import { createTable } from '../../../../shared/board/table/tableModel.ts';
import { createBubble } from '../objects/bubble.ts';
import { newReviewMark } from '../objects/reviewMarks.ts';
import { createTableObject } from '../objects/table.ts';
import { createSlideSession } from '../session/slideSession.ts';
import { createWorkspace, type Workspace } from './createWorkspace.ts';

const COMMENT = {
  ...{ text: '', center: { x: 90, y: 90 }, anchor: { x: 9, y: 9 } },
  ...{ color: '#ff0000', scale: 1, review: newReviewMark(1, '') },
};

type Ask = NonNullable<Parameters<typeof createSlideSession>[1]['ask']>;

test.each<[string, (workspace: Workspace, photo: PromiseWithResolvers<void>) => unknown, string]>([
  [
    'a text',
    ({ surface }) => {
      const text = new IText('Sofa', { id: 'text' });
      surface.add(text);
      surface.canvas.setActiveObject(text);
      text.enterEditing();
    },
    'Sofa',
  ],
  ['a table cell', (workspace) => typeInto(workspace, createTableObject(createTable(2, 2)), 'Oak floor'), 'Oak floor'],
  ['a comment', (workspace) => typeInto(workspace, createBubble(COMMENT), 'Wall'), 'Wall'],
  ['a count', (workspace) => click(workspace, 'count', [10, 50, 90]), 'measure-count'],
  [
    'a pen stroke',
    ({ surface, editor }) => {
      editor.chooseTool('pen');
      surface.canvas.fire('path:created', { path: new Path('M 0 0 L 90 90') });
    },
    'pen',
  ],
  [
    'a photo that is loading',
    ({ insertPictures }, photo) => {
      void insertPictures([new File(['oak'], 'oak.png')]);
      setTimeout(photo.resolve, 50);
    },
    'media_oak',
  ],
])('saves %s before the page becomes read-only', async (_case, begin, expected) => {
  const { workspace, session, saved, photo } = await openSlides();
  await begin(workspace, photo);
  session.followServer({ documentId: 'drawing_1', state: 'locked', holder: null });
  await vi.waitUntil(() => session.store.getState().access === 'locked');
  expect(JSON.stringify(saved.at(-1))).toContain(expected);

  await workspace.showPage();
  expect(workspace.editor.store.getState().tool).toBe('select');
  const count = workspace.surface.ownObjects().length;
  click(workspace, null, [10, 50, 90]);
  workspace.editor.finish();
  expect(workspace.surface.ownObjects()).toHaveLength(count);
});

function click({ surface, editor }: Workspace, tool: 'count' | null, places: number[]): void {
  if (tool) editor.chooseTool(tool);
  for (const x of places) {
    for (const name of ['mouse:down', 'mouse:up'] as const) {
      const scenePoint = { x, y: (x * x) / 10 };
      surface.canvas.fire(name, { e: new MouseEvent('click'), scenePoint, viewportPoint: scenePoint } as never);
    }
  }
}

function typeInto({ surface, editor }: Workspace, object: FabricObject, text: string): void {
  surface.add(object);
  surface.select([object]);
  editor.editText(object);
  editor.typeText(text);
}

async function openSlides() {
  Object.assign(document, { fonts: { load: async () => [] } });
  const saved: object[] = [];
  const photo = Promise.withResolvers<void>();
  const measure = { mmPerPx: null, unit: 'mm', calibratedAt: null };
  const background = { preset: 'none', color: '#FFFFFF', patternScale: 1 };
  const page = { id: 'page', overlayJson: { objects: [] }, chromeOverrides: {}, canvasBackground: background, measure };
  const ask = async (channel: string, request: { overlayJson?: object; measure?: object }) => {
    if (channel === 'drawing-document:import-overlay-media') await photo.promise;
    if (request.overlayJson) saved.push({ overlayJson: request.overlayJson, measure: request.measure });
    return {
      previewError: null,
      status: { documentId: 'drawing_1', state: 'synced' },
      media: { id: 'media_oak', width: 10, height: 10 },
      document: {
        ...{ id: 'drawing_1', revision: 1, pageRevision: 1, activePageId: 'page', documentBackground: background },
        page: { ...page, ...saved.at(-1) },
        pages: [{ id: 'page', thumbnailUrl: 'shown' }],
        masterPage: { revision: 1 },
        pageSetup: { width: 800, height: 600 },
      },
    };
  };
  const place = { documentSpace: { kind: 'personal' }, id: 'drawing_1' } as const;
  const session = createSlideSession(place, { isReadOnly: false, ask: ask as unknown as Ask });
  const workspace = createWorkspace(document.createElement('canvas'), session, {
    words: () => ({ pieces: String }) as never,
    stampLabel: () => '',
    author: () => '',
    choosePictures: async () => [],
    takeFiles() {},
    onFailure(error) {
      throw error;
    },
  });
  await session.open();
  await workspace.showPage();
  return { workspace, session, saved, photo };
}
