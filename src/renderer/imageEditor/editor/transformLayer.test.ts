/*
 * Checks the matrix arithmetic and the layer transforms with numbers that can be followed by hand.
 * The cases build on each other: first the order of multiplication, then a chain of document
 * changes, then what a matrix does to a text, and last the size limit of a canvas. No pixels are
 * drawn.
 */
import { expect, test } from 'vitest';
import type { ImageDocument, Matrix, TextLayer } from '../../../shared/imageEditor/imageDocument.ts';
import { createSurfaceStore } from '../document/surfaces.ts';
import { cropDocument } from './layerEdits.ts';
import {
  applyTo,
  boxAfter,
  changeSince,
  IDENTITY,
  moveBy,
  multiply,
  transformLayer,
  withinCanvasLimit,
} from './transformLayer.ts';

const quarterTurn: Matrix = [0, 1, -1, 0, 0, 0];

test('multiplies matrices from right to left', () => {
  const turnedAboutPoint = multiply(moveBy(10, 0), multiply(quarterTurn, moveBy(-10, 0)));
  // The point moves to (2, 0), turns to (0, 2) and moves back to (10, 2). The opposite order of
  // multiplication would fail here.
  expect(applyTo(turnedAboutPoint, { x: 12, y: 0 })).toEqual({ x: 10, y: 2 });
  expect(boxAfter(quarterTurn, { x: 0, y: 0, width: 4, height: 2 })).toEqual({ x: -2, y: 0, width: 2, height: 4 });
});

test('follows a position in a document that is cropped and resized later', () => {
  const doc = { width: 100, height: 50, layers: [] } as Partial<ImageDocument> as ImageDocument;
  const sent = cropDocument(doc, { x: 10, y: 0, width: 80, height: 50 });
  const halved = { ...sent, matrix: multiply([0.5, 0, 0, 0.5, 0, 0], sent.matrix ?? IDENTITY) };
  const now = cropDocument(halved, { x: 5, y: 2, width: 30, height: 20 });
  const source = { x: 20, y: 10, width: 40, height: 20 };
  // `source` is measured after the first crop, so only the later steps count: halving gives (10,
  // 5), and the second crop subtracts (5, 2).
  expect(boxAfter(changeSince(sent.matrix ?? IDENTITY, now), source)).toEqual({ x: 5, y: 3, width: 20, height: 10 });
});

test('changes the font size of an enlarged text, and keeps the font size of a rotated one', () => {
  const text = { id: 't', type: 'text', x: 10, y: 20, size: 12 } as TextLayer;
  const change = (matrix: Matrix) => transformLayer(text, matrix, createSurfaceStore(), [], { width: 50, height: 50 });
  expect(change([2, 0, 0, 2, 5, 0])).toEqual({ ...text, x: 25, y: 40, size: 24 });
  // An image of 1920 × 1080 pixels that is resized to 1000 × 563.
  expect(change([1000 / 1920, 0, 0, 563 / 1080, 0, 0])).toMatchObject({ size: 6.25 });
  // The anchor (10, 20) turns to (-20, 10). The rotation goes into the matrix, so the size stays
  // 12.
  expect(change(quarterTurn)).toEqual({ ...text, x: -20, y: 10, matrix: quarterTurn });
  // Font sizes below 1 can't be saved.
  expect(change([0.05, 0, 0, 0.05, 0, 0])).toMatchObject({ size: 12, matrix: [0.05, 0, 0, 0.05, 0, 0] });
});

test('keeps only the visible part of a layer that gets too large for a canvas', () => {
  const frame = { width: 5000, height: 3000 };
  const hidden = { x: -4000, y: 10, width: 12_000, height: 8000 };
  expect(withinCanvasLimit(hidden, frame)).toEqual(hidden);
  // For example, a small part of a photo that was cropped and then enlarged.
  const enlarged = { x: -9000, y: 10, width: 30_000, height: 20_000 };
  // The box is cut to the frame: 3000 - 10 leaves a height of 2990.
  expect(withinCanvasLimit(enlarged, frame)).toEqual({ x: 0, y: 10, width: 5000, height: 2990 });
});
