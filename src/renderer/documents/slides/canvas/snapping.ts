/**
 * Snaps moved objects to the edges and centers of other objects and of the page, and shows a guide line. With Shift,
 * objects rotate in steps.
 */
import type { Canvas, FabricObject, TBBox, TMat2D } from 'fabric';

export interface SnapGuide {
  axis: 'x' | 'y';
  value: number;
  from: number;
  to: number;
}

const REACH_PX = 6;
const SMALLEST_DRAG_PX = 4;
/** In degrees, as in the image editor. */
const ROTATION_STEP = 15;
const GUIDE_COLOR = '#e5484d';
/** With more objects than this, every position would snap to something. */
const MOST_TARGETS = 300;

interface Candidate {
  value: number;
  from: number;
  to: number;
}

/** `isCarried` returns true for objects that move together with the selected ones. */
export function attachSnapping(
  canvas: Canvas,
  page: () => { width: number; height: number },
  isCarried: (object: FabricObject) => boolean,
): void {
  let candidates: { x: Candidate[]; y: Candidate[] } | null = null;
  let guides: SnapGuide[] = [];

  canvas.on('before:transform', ({ transform }) => {
    candidates = null;
    const moving = new Set<FabricObject>([transform.target, ...canvas.getActiveObjects()]);
    const others = canvas
      .getObjects()
      .filter((object) => !moving.has(object) && !isCarried(object) && object.visible && !object.sornDraft);
    if (others.length > MOST_TARGETS) return;
    const { width, height } = page();
    const boxes = [{ left: 0, top: 0, width, height }, ...others.map((object) => object.getBoundingRect())];
    candidates = { x: boxes.flatMap((box) => edges(box, 'x')), y: boxes.flatMap((box) => edges(box, 'y')) };
  });

  canvas.on('object:moving', ({ target, e, transform: { original } }) => {
    guides = [];
    // The mouse often moves a little during a click.
    const distance = Math.hypot(target.left - original.left, target.top - original.top);
    if (distance * canvas.getZoom() < SMALLEST_DRAG_PX)
      return void target.set({ left: original.left, top: original.top });
    if (!candidates || e.ctrlKey || e.metaKey) return;
    target.setCoords();
    const box = target.getBoundingRect();
    const reach = REACH_PX / canvas.getZoom();
    const x = nearest(edges(box, 'x'), candidates.x, reach);
    const y = nearest(edges(box, 'y'), candidates.y, reach);
    if (x) target.left += x.shift;
    if (y) target.top += y.shift;
    if (x || y) target.setCoords();
    if (x) guides.push({ axis: 'x', ...x.guide });
    if (y) guides.push({ axis: 'y', ...y.guide });
  });

  canvas.on('object:rotating', ({ target, e }) => {
    if (e.shiftKey) target.rotate((Math.round(target.angle / ROTATION_STEP) * ROTATION_STEP) % 360);
  });

  canvas.on('after:render', () => {
    if (guides.length === 0) return;
    drawSnapGuides(canvas.contextTop, guides, canvas.viewportTransform);
    canvas.contextTopDirty = true;
  });
  canvas.on('mouse:up', () => {
    if (guides.length === 0) return;
    guides = [];
    canvas.requestRenderAll();
  });
}

export function drawSnapGuides(
  context: CanvasRenderingContext2D,
  guides: readonly SnapGuide[],
  [scaleX, , , scaleY, offsetX, offsetY]: TMat2D,
): void {
  context.save();
  context.strokeStyle = GUIDE_COLOR;
  context.lineWidth = 1;
  context.setLineDash([4, 3]);
  for (const { axis, value, from, to } of guides) {
    context.beginPath();
    if (axis === 'x') {
      context.moveTo(value * scaleX + offsetX, from * scaleY + offsetY);
      context.lineTo(value * scaleX + offsetX, to * scaleY + offsetY);
    } else {
      context.moveTo(from * scaleX + offsetX, value * scaleY + offsetY);
      context.lineTo(to * scaleX + offsetX, value * scaleY + offsetY);
    }
    context.stroke();
  }
  context.restore();
}

function edges({ left, top, width, height }: TBBox, axis: 'x' | 'y'): Candidate[] {
  const [start, size] = axis === 'x' ? [left, width] : [top, height];
  const across = axis === 'x' ? { from: top, to: top + height } : { from: left, to: left + width };
  return [start, start + size / 2, start + size].map((value) => ({ value, ...across }));
}

function nearest(own: readonly Candidate[], others: readonly Candidate[], reach: number) {
  let best: { shift: number; guide: Omit<SnapGuide, 'axis'> } | null = null;
  for (const edge of own) {
    for (const other of others) {
      const shift = other.value - edge.value;
      if (Math.abs(shift) > (best ? Math.abs(best.shift) - 0.01 : reach)) continue;
      const guide = { value: other.value, from: Math.min(edge.from, other.from), to: Math.max(edge.to, other.to) };
      best = { shift, guide };
    }
  }
  return best;
}
