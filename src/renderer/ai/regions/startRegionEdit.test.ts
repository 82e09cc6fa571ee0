import { expect, test, vi } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import { LAYER_STACK_SCHEMA } from '../../../shared/layers/layerStack.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';

vi.mock('../../project/index.ts', () => ({ openBoards: new Map(), projects: {} }));

const startRun = vi.hoisted(() => vi.fn(async (_: { settings: unknown }) => 'job'));
vi.mock('../run/runs.ts', () => ({ startRun }));
const prepareLayer = vi.hoisted(() => vi.fn(async (..._: unknown[]) => ({})));
vi.mock('../layers/newLayer.ts', () => ({ canHaveLayers: () => true, prepareLayer }));
vi.mock('./analysis/nodeAnalysis.ts', () => ({ knownAnalysis: () => null }));
vi.mock('../kit/mask/maskShapes.ts', async (original) => ({
  ...(await original<object>()),
  joinedMaskFile: async () => new Blob(),
}));
vi.mock('../kit/source/sourcePicture.ts', async (original) => ({
  ...(await original<object>()),
  settingsPictureFor: async (assetId: string, boardId: string) => `${assetId} for ${boardId}`,
}));

import { readRegionSettings } from './regionSettings.ts';
import { findSourceNode, isEditFinished, startRegionEdit } from './startRegionEdit.ts';

const photo = { assetId: 'photo', turns: 0 } as const;
const source = { assetId: 'photo', name: 'Hall', boardId: 'b', nodeId: 'n', photo };

function boardWith(type: string, data: object): BoardSession {
  const nodes: BoardNode[] = [{ id: 'n', type, position: { x: 0, y: 0 }, data: { ...data } }];
  return { board: { store: { getState: () => ({ content: { nodes } }) } } } as unknown as BoardSession;
}

// The areas only fit the picture on which they were marked. Without a node, its picture is added to the board again.
test.each([
  ['the photo', 'referenceNode', { assetId: 'photo' }, 'n', 'n'],
  ['the rotated photo', 'referenceNode', { assetId: 'photo', rotation: 90 }, 'n', 'n'],
  ['a photo that was cropped since', 'referenceNode', { assetId: 'cropped' }, 'n', undefined],
  ['a document of the image editor', 'imageDocNode', { assetId: 'photo' }, 'n', undefined],
  ['the same photo from this computer', 'referenceNode', { assetId: 'photo' }, null, 'n'],
  ['a rotated copy of it', 'referenceNode', { assetId: 'photo', rotation: 90 }, null, undefined],
])('finds the node to edit: %s', (_, type, data, nodeId, found) => {
  expect(findSourceNode(boardWith(type, data), { ...source, nodeId })?.id).toBe(found);
});

// The page would offer the edit again, with its areas in the wrong place of the cropped photo.
test.each([
  ['is finished', 'photo', 'job', true],
  ['is finished, and the photo was cropped since', 'cropped', 'job', true],
  ['is still running', 'photo', 'other', false],
])('knows that an edit %s', (_, name, jobId, expected) => {
  const [photoId, croppedId] = ['a'.repeat(64), 'b'.repeat(64)];
  const frame = { width: 800, height: 600 };
  const layer = {
    ...{ layerId: 'layer_job', createdAt: '2030-01-01T00:00:00.000Z', name: null, promptSummary: '', opacity: 1 },
    ...{ resultAssetId: photoId, maskAssetId: photoId, boardId: 'b', nodeId: 'n', sizeRule: 'same' },
    align: { sx: 1, sy: 1, tx: 0, ty: 0 },
  };
  const layerStack = {
    ...{ schema: LAYER_STACK_SCHEMA, stackId: 'stack_one', ownerUserId: 'mina', frame, layers: [layer] },
    base: { sourceAssetId: photoId, ...frame },
    view: { assetId: null, versionLayerId: 'layer_job', visibleLayerIds: [] },
  };
  const data = { assetId: name === 'cropped' ? croppedId : photoId, layerStack };
  const node: BoardNode = { id: 'n', type: 'referenceNode', position: { x: 0, y: 0 }, data };
  expect(isEditFinished(node, jobId)).toBe(expected);
});

test('stores all reference images for the board, so that others can open the settings', async () => {
  const session = { ...boardWith('referenceNode', { assetId: 'photo' }), boardId: 'b' } as BoardSession;
  const area = { id: 'a', label: 'Sofa', prompt: 'in oak', item: null, figure: null, shapes: [] };
  const areas = [{ ...area, reference: { assetId: 'oak', label: 'Oak' } }];
  const references = [{ assetId: 'style', label: 'Style' }];
  const edit = { ...readRegionSettings({}), areas, references, pictureSize: { width: 8, height: 8 } };
  await startRegionEdit(session, source, edit);
  expect(startRun.mock.lastCall?.[0].settings).toMatchObject({
    areas: [{ reference: { assetId: 'oak for b', label: 'Oak' } }],
    references: [{ assetId: 'style for b', label: 'Style' }],
  });
});

// Otherwise, the room would stay in daylight, with a dark border around the sofa.
test.each([
  ['only the areas', '', false],
  ['the whole picture if its light changes, too', 'at night', true],
])('shows %s', async (_, wishes, whole) => {
  const session = { ...boardWith('referenceNode', { assetId: 'photo' }), boardId: 'b' } as BoardSession;
  const sofa = { id: 'a', label: 'Sofa', prompt: 'red', item: null, figure: null, shapes: [], reference: null };
  const edit = { ...readRegionSettings({ wishes }), areas: [sofa], pictureSize: { width: 4000, height: 3000 } };
  await startRegionEdit(session, source, edit);
  expect('whole' in Object(prepareLayer.mock.lastCall?.[2])).toBe(whole);
});
