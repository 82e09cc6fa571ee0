import { expect, test, vi } from 'vitest';
import type { BoardNode } from '../../../shared/board/model.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import { createScene } from '../canvas/scene.ts';
import { arrangeEdits } from '../gestures/frameMembers.ts';
import { captionColorOf, withCaptionColor, withCaptionColors } from './captionColor.ts';

const WHITE = '#eeeae2';
vi.stubGlobal('document', { documentElement: null });
vi.stubGlobal('getComputedStyle', () => ({ getPropertyValue: () => ` ${WHITE}` }));

const nodeAt = (id: string, type: string, x: number, data: BoardNode['data'] = {}): BoardNode => ({
  id,
  type,
  position: { x, y: 0 },
  style: { width: 200, height: 100 },
  data,
});
const photo = nodeAt('photo', 'referenceNode', 0, { assetId: 'hall', mimeType: 'image/jpeg' });

test('keeps the color in which a caption was written for users of the other theme, but only on its photo', () => {
  const canvas = { state: { getState: () => ({ scene: createScene([photo]) }) }, pictures: { get: () => null } };
  const write = (x: number) => withCaptionColor(canvas as unknown as BoardCanvasCore, nodeAt('text', 'textNode', x));
  const colorOf = (text: BoardNode) => captionColorOf(createScene([photo, text]), text);
  const caption = write(0);
  expect(colorOf(caption)).toBe(WHITE);
  expect(colorOf({ ...caption, position: { x: 500, y: 0 } })).toBe('');
  expect(colorOf(write(500))).toBe('');
});

test('gives a pasted text on a photo the color that its user sees, unless it already keeps one', () => {
  const canvas = { state: { getState: () => ({ scene: createScene([photo]) }) }, pictures: { get: () => null } };
  const colored = { colorOnBackground: '#111111' };
  const pasted = [
    nodeAt('new', 'textNode', 0),
    nodeAt('caption', 'textNode', 0, colored),
    nodeAt('far', 'textNode', 500),
  ];
  const colors = withCaptionColors(canvas as unknown as BoardCanvasCore, pasted).map(
    ({ data }) => data.colorOnBackground,
  );
  expect(colors).toEqual([WHITE, '#111111', undefined]);
});

test('keeps the color of a text that is moved to a photo, but not of one that was already there', () => {
  const move = (from: number, to: number) => {
    const nodes = [photo, nodeAt('text', 'textNode', from)];
    const storedScene = () => createScene(nodes);
    const state = { getState: () => ({ scene: storedScene() }) };
    const canvas = { state, storedScene, content: () => ({ nodes, flowStrokes: [] }), pictures: { get: () => null } };
    const patch = { id: 'text', set: { position: { x: to, y: 0 } } };
    return JSON.stringify(arrangeEdits(canvas as unknown as BoardCanvasCore, [patch])).includes(WHITE);
  };
  expect([move(500, 0), move(0, 10), move(0, 500)]).toEqual([true, false, false]);
});

test.each([
  ['left', 150, -60],
  ['center', 50, 150],
  ['right', -150, 50],
])('looks for the photo under the words of a text aligned to the %s', (textAlign, on, beside) => {
  const isOnPhoto = (x: number) => {
    const text = nodeAt('text', 'textNode', x, { textStyle: { textAlign }, colorOnBackground: WHITE });
    return captionColorOf(createScene([photo, text]), text) === WHITE;
  };
  expect([on, beside].map(isOnPhoto)).toEqual([true, false]);
});
