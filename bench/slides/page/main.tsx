/** Shows 1,000 objects on the canvas for slides. `?show=bare` shows the same objects with the canvas library only. */
import { Canvas, type FabricObject, util } from 'fabric';
import { createSlideCanvas } from '../../../src/renderer/documents/slides/canvas/slideCanvas.ts';

const PAGE = { width: 2382, height: 1684 };
const SIZE = { width: 1400, height: 900 };
const element = document.querySelector<HTMLCanvasElement>('#canvas');
/**
 * Places the objects in rows of 40. The last one, index 999, is in column 39 and row 24, at 2283 ×
 * 1548, so all of them lie within `PAGE`.
 */
const place = (index: number) => ({ left: 60 + (index % 40) * 57, top: 60 + Math.floor(index / 40) * 62 });
const look = { originX: 'center', originY: 'center', fill: 'transparent', stroke: '#E5484D', strokeWidth: 3 };
/**
 * The kinds take turns: index 0 is a rectangle, 1 an ellipse, 2 a text. The text sets its own
 * `fill` and `stroke` after the spread, because later keys win over `look`.
 */
const objects = Array.from({ length: 1000 }, (_, index) => {
  const own = { ...look, ...place(index), id: `object_${index}` };
  if (index % 3 === 0) return { ...own, type: 'rect', width: 36, height: 28 };
  if (index % 3 === 1) return { ...own, type: 'ellipse', rx: 18, ry: 14 };
  return { ...own, type: 'i-text', text: '거실', fontSize: 18, fill: '#2C2A27', stroke: null };
});

if (element && location.search.includes('bare')) {
  // With `renderOnAddRemove` off, adding the objects draws nothing. The one request after the zoom
  // is set draws them.
  const canvas = new Canvas(element, { ...SIZE, preserveObjectStacking: true, renderOnAddRemove: false });
  canvas.add(...(await util.enlivenObjects<FabricObject>(objects)));
  canvas.setViewportTransform([0.5, 0, 0, 0.5, 40, 30]);
  canvas.requestRenderAll();
} else if (element) {
  const surface = createSlideCanvas(element, {
    mediaAddress: async () => null,
    onChange() {},
    onSelection() {},
    onView() {},
  });
  surface.canvas.setDimensions(SIZE);
  await surface.show({
    ...PAGE,
    background: { preset: 'solid', color: '#FFFFFF', patternScale: 1 },
    own: objects,
    master: [],
    viewKey: '',
    measure: { mmPerPx: null, unit: 'mm', calibratedAt: null },
    isReadOnly: false,
  });
  // Has to stay equal to the viewport of the bare canvas, half size and moved by 40 and 30, so
  // that both draw the same area.
  surface.view.set({ zoom: 0.5, panX: 40, panY: 30 });
}
document.body.dataset.ready = 'true';
