/*
 * Checks the conversion of Photoshop layers into our document, both its fields and the sizes of
 * the resulting canvases. Most tests go through `open`, which adds a 4000x3000 picture around the
 * given layers, converts them with canvases that draw nothing and reduces the result to plain
 * values. Two tests go around it: vector masks stop at `convertPsd`, before any pixels are read,
 * and the bit depths are passed straight to `psdPixelsToImageData`. Layers are built from the
 * shared `box` and `pixels`, so the expected numbers follow from a 200x100 area at 100, 50.
 */
import type { Layer, Psd } from 'ag-psd';
import { beforeAll, expect, it, vi } from 'vitest';
import { isImageDocument } from '../../../../shared/imageEditor/imageDocumentShape.ts';
import type { Canvas } from '../surfaces.ts';
import { estimatePsdPixelArea, exceedsImportLimits } from './psdLimits.ts';
import { convertPsd, psdPixelsToImageData, psdToImageDocument } from './psdToImageDocument.ts';

/**
 * Keeps the given array without copying it or checking its length against the size.
 */
class PlainImageData {
  readonly data: Uint8ClampedArray;
  readonly width: number;
  readonly height: number;
  constructor(data: Uint8ClampedArray, width: number, height: number) {
    this.data = data;
    this.width = width;
    this.height = height;
  }
}
// The converter looks up the global `ImageData` only when it runs, so setting it before the first
// test is early enough, although the module is already imported.
beforeAll(() => void vi.stubGlobal('ImageData', PlainImageData));

/** Returns a canvas that draws nothing, because these tests only check boxes and fields. */
const createCanvas = (width: number, height: number) =>
  ({
    width,
    height,
    // The returned image has a size but no data. That is enough here, because the next canvas is
    // created from its width and height, and `putImageData` ignores the rest.
    getContext: () => ({ putImageData() {}, drawImage() {}, getImageData: () => ({ width, height }) }),
  }) as unknown as Canvas;

/**
 * The edges span 200x100, the same as the image data below, so nothing is resampled at a scale of
 * 1.
 */
const box = { left: 100, top: 50, right: 300, bottom: 150 };
const imageData = (width: number, height: number) => ({
  width,
  height,
  data: new Uint8ClampedArray(width * height * 4),
});
const pixels: Layer = { name: 'Sofa', ...box, imageData: imageData(200, 100) };

/**
 * Leaves out the layer ids, which are random, so that canvases can be compared as texts like
 * "canvas 100x50".
 */
function open(psd: Partial<Psd>) {
  const { doc, canvases, left, scale } = psdToImageDocument(
    { width: 4000, height: 3000, ...psd },
    { createCanvas, untitled: '이름 없음' },
  );
  return { doc, left, scale, sizes: canvases.map(([, field, { width, height }]) => `${field} ${width}x${height}`) };
}

// The longer side has 20,000 pixels and the limit is 10,000, so the scale is 0.5. The edges are
// scaled, not the width: left 100 becomes 50 and right 300 becomes 150, which gives a width of
// 100.
it('scales down files that exceed the maximum document size', () => {
  const { doc, scale, sizes } = open({ width: 20_000, height: 10_000, children: [pixels] });
  expect({ scale, ...doc }).toMatchObject({
    scale: 0.5,
    width: 10_000,
    height: 5000,
    layers: [{ x: 50, y: 25, width: 100 }],
  });
  expect(sizes).toEqual(['canvas 100x50']);
});

it.each<[string, Layer, object]>([
  ['rounds the opacity', { ...pixels, opacity: 0.333 }, { opacity: 0.33 }],
  ['without an opacity is opaque', pixels, { opacity: 1 }],
  ['with an impossible opacity is opaque', { ...pixels, opacity: 1.5 }, { opacity: 1 }],
  ['with a fill opacity is as transparent', { ...pixels, opacity: 0.5, fillOpacity: 0.4 }, { opacity: 0.2 }],
  ['without a name gets one', { ...pixels, name: '' }, { name: '이름 없음' }],
  ['without pixels stays in the list', { name: 'Empty' }, { type: 'raster', width: 0, height: 0 }],
  [
    'that is filled with a color covers the picture',
    { name: 'Paper', vectorFill: { type: 'color', color: { r: 250, g: 240, b: 230 } } },
    { type: 'raster', x: 0, y: 0, width: 4000, height: 3000 },
  ],
  [
    'keeps a disabled mask',
    { ...pixels, mask: { disabled: true, defaultColor: 255 } },
    { mask: { fill: 255, enabled: false } },
  ],
  [
    'with others inside keeps its mask',
    { name: 'Room', children: [pixels], mask: { ...box, defaultColor: 0, imageData: imageData(200, 100) } },
    { type: 'group', mask: { fill: 0, enabled: true, x: 100, width: 200 }, children: [{}] },
  ],
])('a layer %s', (_case, layer, expected) => {
  // Only the listed fields are compared, but the array must have exactly one layer.
  expect(open({ children: [layer] }).doc.layers).toMatchObject([expected]);
});

// A mask entry without pixels must not replace the path: the second case still gets the box of the
// corners, while the third gets the box of the stored pixels.
it.each<[string, Layer['mask'], object]>([
  ['alone', undefined, { fill: 0, enabled: true, x: 150, y: 60, width: 50, height: 40 }],
  ['with settings, but without pixels', { fromVectorData: true }, { fill: 0, enabled: true, x: 150, width: 50 }],
  ['with its pixels', { ...box, fromVectorData: true, imageData: imageData(200, 100) }, { x: 100, width: 200 }],
])('opens a vector mask %s', (_case, mask, expected) => {
  const corners = [
    [150, 60],
    [200, 60],
    [200, 100],
  ];
  // A knot has six numbers: a handle, the corner and another handle. With all three points in the
  // same place, the edges are straight and the box is exactly that of the corners.
  const knots = corners.map((corner) => ({ linked: false, points: [...corner, ...corner, ...corner] }));
  const vectorMask = { paths: [{ open: false, fillRule: 'even-odd' as const, knots }] };
  const children = [{ ...pixels, vectorMask, ...(mask && { mask }) }];
  // Drawing the path is left to the `read` function of the surface, which isn't called here, so
  // the incomplete canvas above isn't needed.
  expect(convertPsd({ width: 4000, height: 3000, children }, {}).doc.layers).toMatchObject([{ mask: expected }]);
});

it('counts features that could not be imported', () => {
  const { doc, left } = open({
    children: [
      { name: 'Group', children: [{ ...pixels, effects: { dropShadow: [{}] } }] },
      { name: 'Curves', adjustment: { type: 'curves' } },
      { name: 'Pattern', vectorFill: { type: 'pattern', name: 'Wood', id: 'wood' } },
      { name: 'Levels', adjustment: { type: 'levels', channels: [] } },
      { ...pixels, blendMode: 'vivid light', text: { text: 'Hello' } },
      { name: 'Shadow that is turned off', effects: { dropShadow: [{ enabled: false }] } },
    ],
  });
  // The two effects are the drop shadow inside the group and the pattern, which can't be drawn.
  // The shadow that is turned off doesn't count, and levels without channels are imported as
  // neutral.
  expect(left).toEqual({ adjustments: 1, effects: 2, blendModes: 1, texts: 1 });
  // The curves are missing, because an unsupported adjustment is dropped instead of becoming an
  // empty layer.
  expect(doc.layers.slice(0, 4).map(({ name }) => name)).toEqual(['Group', 'Pattern', 'Levels', 'Sofa']);
});

// The flattened picture is used only if no layer has pixels. Its image data is just 4x3 to save
// memory, but the layer still covers the whole document.
it('opens a flattened picture as one layer, also below an empty one', () => {
  const flat = { name: '이름 없음', x: 0, y: 0, width: 4000, height: 3000 };
  const layersOf = (children?: Layer[]) =>
    open({ imageData: imageData(4, 3), ...(children && { children }) }).doc.layers;
  expect(layersOf()).toMatchObject([flat]);
  expect(layersOf([{ name: 'Layer 1' }])).toMatchObject([flat, { name: 'Layer 1', width: 0 }]);
  expect(layersOf([pixels])).toMatchObject([{ name: 'Sofa' }]);
  expect(estimatePsdPixelArea({ width: 4000, height: 3000 })).toBe(12_000_000);
});

it('opens a file with 2000 small layers as a document that can be saved', () => {
  // The layers share one array of pixels, so 2000 of them, with 40 million pixels in total, need
  // little memory.
  const children = [{ name: 'Group', children: Array.from({ length: 2000 }, () => pixels) }];
  expect(exceedsImportLimits({ width: 4000, height: 3000, children })).toBe(false);
  expect(isImageDocument(open({ children }).doc)).toBe(true);
});

it('reads files with 16 and 32 bits per channel', () => {
  const pen = { createImageData: () => ({ data: new Uint8ClampedArray(4) }) } as never;
  const read = (data: Uint16Array | Float32Array) => [...psdPixelsToImageData({ data, width: 1, height: 1 }, pen).data];
  // Of 16 bits, the upper 8 are kept: 32,768 >> 8 is 128.
  expect(read(new Uint16Array([65_535, 0, 32_768, 65_535]))).toEqual([255, 0, 128, 255]);
  // Colors get a gamma of 2.2, but alpha stays linear. Thus 0.5 becomes 186 as a color and 128 as
  // alpha.
  expect(read(new Float32Array([0.5, 0, 1, 0.5]))).toEqual([186, 0, 255, 128]);
});
