// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { FRAME_PRESETS } from '../../../shared/board/nodes/framePresets.ts';
import { createMemoryAssets } from '../assets/memoryAssets.ts';
import { createCanvas } from '../canvas/canvas.ts';
import { createMemoryBackEnd } from '../store/memoryBackEnd.ts';
import { createOpenBoard } from '../store/openBoard.ts';
import { newSticker } from '../tools/newNodes.ts';
import { changeFramePreset, changeStickerShape } from './selectionEdits.ts';

// Runs selection edits on a canvas over an in-memory back end and reads the stored nodes back.
// Each test selects by id first, because the edits take their targets from the selection and not
// from an argument.
test('a note becomes a callout in which its text fits', () => {
  const boardId = 'board_1';
  const { node } = newSticker({ x: 0, y: 0 });
  const board = createOpenBoard({ boardId, backEnd: createMemoryBackEnd({ boardId, body: { nodes: [node] } }) });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  canvas.select({ nodes: [node.id] });
  changeStickerShape(canvas, 'callout');
  const [callout] = canvas.content().nodes;
  expect(callout?.style).toEqual({ width: 240, height: 88 });
  expect(callout?.data).toMatchObject({ stickerShape: 'callout', textStyle: { fontSize: 14 } });
});

test('keeps the content of a frame inside when its format changes', () => {
  // The photo reaches x = 20 + 380 = 400 and y = 700 + 250 = 950, so it fits the frame of 420 ×
  // 1000 only while the frame stays tall.
  const photo = { id: 'photo', type: 'referenceNode', parentId: 'frame', position: { x: 20, y: 700 }, data: {} };
  const nodes = [
    { id: 'frame', type: 'frameNode', position: { x: 0, y: 0 }, style: { width: 420, height: 1_000 }, data: {} },
    { ...photo, style: { width: 380, height: 250 } },
  ];
  const board = createOpenBoard({ boardId: 'b', backEnd: createMemoryBackEnd({ boardId: 'b', body: { nodes } }) });
  const canvas = createCanvas({ board, assets: createMemoryAssets(), features: [] });
  canvas.select({ nodes: ['frame'] });
  const sizes = ['a4-landscape', 'a4-portrait', 'a4-landscape'].map((preset) => {
    // The fallback has no ratio and would leave the frame at 420 × 1000, so an unknown preset id
    // fails the expectations below.
    changeFramePreset(
      canvas,
      FRAME_PRESETS.find(({ id }) => id === preset) ?? { id: '', legacyLabel: '', size: { width: 0, height: 0 } },
    );
    return canvas.content().nodes[0]?.style;
  });
  // The lower edge at 950 decides: 950 times the landscape ratio gives 1344, more than the old
  // width of 420.
  expect(sizes[0]).toEqual({ width: 1_344, height: 950 });
  // Portrait keeps the width of 1344 and only changes the height, so switching back must not let
  // the frame grow further.
  expect(sizes[2]).toEqual(sizes[0]);
});
