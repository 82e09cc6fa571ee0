// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { createMemoryAssets } from '../../../board/assets/memoryAssets.ts';
import { createCanvas } from '../../../board/canvas/canvas.ts';
import { clipSelection, clipToText } from '../../../board/clipboard/boardClip.ts';
import { createMemoryBackEnd } from '../../../board/store/memoryBackEnd.ts';
import { createOpenBoard } from '../../../board/store/openBoard.ts';
import { sheets } from '../state/index.ts';
import { sheetFeature } from './sheetFeature.ts';

test('copies a card with the current title of its sheet', () => {
  const data = { sheetId: 'estimate', boardId: 'b', title: 'Untitled', label: 'Untitled' };
  const nodes = [{ id: 'card', type: 'sheetNode', position: { x: 0, y: 0 }, data }];
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: { nodes } }) });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [sheetFeature] });
  canvas.select({ nodes: ['card'] });
  sheets.lists.store.setState({ rowsByBoard: { b: [{ id: 'estimate', title: 'Kitchen' } as never] } });
  const clip = clipSelection(canvas);
  expect(clip && clipToText(clip)).toBe('Kitchen');
});
