/*
 * Runs hit testing and content measuring against fake canvases, which are plain objects that only
 * answer `getContext().getImageData()`. The first test goes through a real editor whose surfaces
 * are such fakes, so zoom, clipping and masks are combined as in use. The second test calls
 * `contentBoxes` directly with a minimal surface store, and checks the conversion from mask pixels
 * to document pixels.
 */
import { expect, test } from 'vitest';
import { createNewImageDocument, createRasterLayer } from '../document/documentActions.ts';
import { createEditorDocument, type SurfaceTriple } from '../document/editorDocument.ts';
import { contentBoxes, hitLayers } from './hitLayers.ts';
import { createImageEditor } from './imageEditor.ts';

const frame = { x: 0, y: 0, width: 100, height: 50 };

/** A canvas with a single color, or one that is transparent in its right half. */
function canvas(red: number, isHalf = false) {
  // One pixel is enough, whatever size is requested. At zoom 1, `isHit` starts reading 4 pixels
  // left of the point, so 20 reads from 16 (opaque) and 80 from 76 (transparent if `isHalf`).
  const getImageData = (x: number) => ({ data: [red, 0, 0, isHalf && x >= 50 ? 0 : 255] });
  return { width: 100, height: 50, getContext: () => ({ getImageData }) } as unknown as OffscreenCanvas;
}

test('finds the layers that are visible at a point', () => {
  const mask = { ...frame, fill: 0, enabled: true } as const;
  const [photo, sofa] = [createRasterLayer('Photo', frame), createRasterLayer('Sofa', frame)];
  const fabric = { ...createRasterLayer('Fabric', frame), clipped: true as const };
  const result = { ...createRasterLayer('AI result', frame), mask };
  const layers = [photo, sofa, fabric, result];
  const canvases: SurfaceTriple[] = [
    ...layers.map(({ id }) => [id, 'canvas', canvas(0, id === sofa.id)] as const),
    [result.id, 'maskCanvas', canvas(0)],
  ];
  const { doc } = createNewImageDocument(frame, 'transparent');
  const editor = createImageEditor(createEditorDocument({ ...doc, layers }, canvases));
  const namesAt = (x: number) => hitLayers(editor, { x, y: 10 }).map(({ name }) => name);
  // The mask of "AI result" has red 0, so that layer is hidden at both points although its own
  // canvas is opaque.
  expect(namesAt(20)).toEqual(['Fabric', 'Sofa', 'Photo']);
  // "Fabric" has opaque pixels here too, but it is clipped to "Sofa", which is transparent at 80.
  expect(namesAt(80)).toEqual(['Photo']);
});

test('measures only the part of a layer that its mask shows', () => {
  // The mask has half the resolution of the layer, and is white in a box of 10 × 5 pixels.
  const mask = {
    width: 50,
    height: 25,
    getContext: () => ({
      getImageData: (_x: number, top: number, width: number, rows: number) => {
        // Red is the lowest byte, so white gives 255 and black gives 0. Both are opaque, so only
        // red can tell them apart.
        const pixels = Uint32Array.from({ length: width * rows }, (_, index) => {
          const [x, y] = [index % width, top + Math.floor(index / width)];
          return x >= 20 && x < 30 && y >= 5 && y < 10 ? 0xffffffff : 0xff000000;
        });
        return { data: new Uint8ClampedArray(pixels.buffer) };
      },
    }),
  };
  const opaque = {
    ...mask,
    getContext: () => ({
      getImageData: (_x: number, _y: number, width: number, rows: number) => ({
        data: new Uint8ClampedArray(width * rows * 4).fill(255),
      }),
    }),
  };
  const layer = { ...createRasterLayer('AI result', frame), mask: { ...frame, fill: 0, enabled: true } as const };
  const surfaces = { get: () => ({ canvas: opaque, maskCanvas: mask }) as never };
  // The mask is scaled by 100 / 50 = 2 in both directions: x 20 becomes 40, y 5 becomes 10, and 10
  // × 5 becomes 20 × 10.
  expect(contentBoxes(layer, surfaces)).toEqual([{ x: 40, y: 10, width: 20, height: 10 }]);
  // A disabled mask is ignored, so the whole opaque layer counts.
  expect(contentBoxes({ ...layer, mask: { ...layer.mask, enabled: false } }, surfaces)).toEqual([frame]);
});
