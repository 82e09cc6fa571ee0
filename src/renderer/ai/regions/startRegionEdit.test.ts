import { expect, test, vi } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';

vi.mock('../../project/index.ts', () => ({ openBoards: new Map(), projects: {} }));

import { findSourceNode } from './startRegionEdit.ts';

const photo = { assetId: 'photo', turns: 0 } as const;
const source = { assetId: 'photo', name: 'Hall', boardId: 'b', nodeId: 'n', photo };

function boardWith(type: string, data: object): BoardSession {
  const nodes: BoardNode[] = [{ id: 'n', type, position: { x: 0, y: 0 }, data: { ...data } }];
  return { board: { store: { getState: () => ({ content: { nodes } }) } } } as unknown as BoardSession;
}

// The areas only fit the picture on which they were marked. Without a node, its picture is added to the board again.
test.each([
  ['the photo', 'referenceNode', { assetId: 'photo' }, 'n'],
  ['the rotated photo', 'referenceNode', { assetId: 'photo', rotation: 90 }, 'n'],
  ['a photo that was cropped since', 'referenceNode', { assetId: 'cropped' }, undefined],
  ['a document of the image editor', 'imageDocNode', { assetId: 'photo' }, undefined],
])('finds the node to edit: %s', (_, type, data, found) => {
  expect(findSourceNode(boardWith(type, data), source)?.id).toBe(found);
});
