import { expect, test } from 'vitest';
import { createNewImageDocument, createRasterLayer } from '../document/documentActions.ts';
import { createEditorDocument, type SurfaceTriple } from '../document/editorDocument.ts';
import { hitLayers } from './hitLayers.ts';
import { createImageEditor } from './imageEditor.ts';

const frame = { x: 0, y: 0, width: 100, height: 50 };

/** A canvas with a single color, or one that is transparent in its right half. */
function canvas(red: number, isHalf = false) {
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
  expect(namesAt(20)).toEqual(['Fabric', 'Sofa', 'Photo']);
  expect(namesAt(80)).toEqual(['Photo']);
});
