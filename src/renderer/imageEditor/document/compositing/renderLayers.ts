/** Draws layers on top of each other, with the same rules as other image editors. */
import { compositeOperationOf } from '../../../../shared/imageEditor/blendModes.ts';
import type { GroupLayer, ImageLayer, RasterLayer } from '../../../../shared/imageEditor/imageDocument.ts';
import { drawTransformedPixels } from '../selectedPixels.ts';
import { type Canvas, type Pen, penOf } from '../surfaces.ts';
import { applyAdjustmentLayer, maskKeyOf } from './adjustmentLayers.ts';
import { type CompositingContext, inDocumentPixels, withCanvas } from './context.ts';
import { applyLayerMask, drawMask, enabledMaskOf } from './masks.ts';
import { drawTextLayer } from './textLayers.ts';

/** The layers that have their own pixels, which adjustment layers don't have. */
type PixelLayer = Exclude<ImageLayer, { type: 'adjustment' }>;

export function renderLayers(
  pen: Pen,
  layers: readonly ImageLayer[],
  context: CompositingContext,
  belowKey = '',
): void {
  let key = belowKey;
  for (let index = 0; index < layers.length; ) {
    const base = layers[index];
    if (!base) return;
    let next = index + 1;
    // Layers can't be clipped to an adjustment layer, because it has no pixels.
    while (base.type !== 'adjustment' && layers[next]?.clipped) next += 1;
    const clipped = layers.slice(index + 1, next);
    index = next;
    if (!isShown(base, context)) continue;
    if (clipped.some((layer) => isShown(layer, context))) compositeClippingGroup(pen, base, clipped, context, key);
    else renderLayer(pen, base, context, key);
    if (context.cache) key = joinKeys(key, [base, ...clipped], context);
  }
}

/** `belowKey` identifies the current content of the canvas. It is only needed with a cache. */
export function renderLayer(pen: Pen, layer: ImageLayer, parent: CompositingContext, belowKey = ''): void {
  const context = transformed(layer, parent);
  if (layer.type === 'adjustment') applyAdjustmentLayer(pen, layer, context, belowKey);
  else if (layer.type === 'group' && layer.blend === 'pass-through') renderPassThrough(pen, layer, context, belowKey);
  else if (layer.type === 'group' || enabledMaskOf(layer)) renderApart(pen, layer, context);
  else if (!isEmpty(layer, context)) withMix(pen, layer, () => drawContent(pen, layer, context));
}

function transformed({ id }: ImageLayer, context: CompositingContext): CompositingContext {
  const own = context.transforms?.get(id);
  return own ? { ...context, matrix: context.matrix ? context.matrix.multiply(own) : own } : context;
}

function renderApart(pen: Pen, layer: PixelLayer, context: CompositingContext): void {
  if (isEmpty(layer, context)) return;
  withCanvas(context, (canvas, scratch) => {
    drawContent(scratch, layer, context);
    if (enabledMaskOf(layer)) applyLayerMask(canvas, layer, context);
    withMix(pen, layer, () => pen.drawImage(canvas, 0, 0));
  });
}

/** Shows the clipped layers only where the base has pixels. */
export function compositeClippingGroup(
  pen: Pen,
  base: ImageLayer,
  clipped: readonly ImageLayer[],
  context: CompositingContext,
  belowKey = '',
): void {
  withCanvas(context, (canvas, group) => {
    renderLayer(group, plain(base), context);
    let key = context.cache ? joinKeys(`${belowKey}|`, [base], context) : '';
    for (const layer of clipped) {
      if (!isShown(layer, context)) continue;
      if (layer.type === 'adjustment') applyAdjustmentLayer(group, layer, context, key);
      else drawInside(canvas, layer, context);
      if (context.cache) key = joinKeys(key, [layer], context);
    }
    withMix(pen, base, () => pen.drawImage(canvas, 0, 0));
  });
}

function drawInside(canvas: Canvas, layer: ImageLayer, context: CompositingContext): void {
  const pen = penOf(canvas);
  withCanvas(context, (content, contentPen) => {
    renderLayer(contentPen, plain(layer), context);
    if (compositeOperationOf(layer.blend) === 'source-over') {
      pen.save();
      pen.globalCompositeOperation = 'source-atop';
      pen.globalAlpha = layer.opacity;
      pen.drawImage(content, 0, 0);
      pen.restore();
      return;
    }
    // Blending over half transparent pixels would make them more opaque, which shows as a fringe. So the colors are blended over
    // an opaque copy of the group, and get its transparency back afterwards.
    withCanvas(context, (opaque, opaquePen) => {
      opaquePen.drawImage(canvas, 0, 0);
      for (let doubling = 0; doubling < 6; doubling += 1) opaquePen.drawImage(opaque, 0, 0);
      withMix(opaquePen, layer, () => opaquePen.drawImage(content, 0, 0));
      pen.save();
      pen.globalCompositeOperation = 'source-in';
      pen.drawImage(opaque, 0, 0);
      pen.restore();
    });
  });
}

function renderPassThrough(pen: Pen, group: GroupLayer, context: CompositingContext, belowKey: string): void {
  const hasMask = enabledMaskOf(group) !== null;
  if (!hasMask && group.opacity >= 1) {
    renderLayers(pen, group.children, context, belowKey);
    return;
  }
  withCanvas(context, (canvas, after) => {
    after.drawImage(pen.canvas, 0, 0);
    renderLayers(after, group.children, context, belowKey);
    // The result is between the picture without and with the group: before * (1 - weight) + after * weight.
    withCanvas(context, (weights, weightsPen) => {
      weightsPen.globalAlpha = group.opacity;
      if (hasMask) drawMask(weightsPen, group, context);
      else weightsPen.fillRect(0, 0, context.width, context.height);
      pen.save();
      pen.globalCompositeOperation = 'destination-out';
      pen.drawImage(weights, 0, 0);
      after.globalCompositeOperation = 'destination-in';
      after.drawImage(weights, 0, 0);
      pen.globalCompositeOperation = 'lighter';
      pen.drawImage(canvas, 0, 0);
      pen.restore();
    });
  });
}

/** Draws the layer without its mask, opacity and blend mode. */
function drawContent(pen: Pen, layer: PixelLayer, context: CompositingContext): void {
  if (layer.type === 'group') renderLayers(pen, layer.children, context, `(${layer.id}`);
  else if (layer.type === 'raster') drawPixels(pen, layer, context);
  else inDocumentPixels(pen, context, () => drawTextLayer(pen, layer));
}

function drawPixels(pen: Pen, layer: RasterLayer, context: CompositingContext): void {
  const { movedPixels } = context;
  if (movedPixels?.layerId !== layer.id) {
    drawSurface(pen, layer, context);
    return;
  }
  // On a canvas of its own. Otherwise, the hole at the old place would also remove the layers below.
  withCanvas(context, (canvas, scratch) => {
    drawSurface(scratch, layer, context);
    inDocumentPixels(scratch, context, () => drawTransformedPixels(scratch, movedPixels, movedPixels.matrix));
    pen.drawImage(canvas, 0, 0);
  });
}

function drawSurface(pen: Pen, { id, x, y, width, height }: RasterLayer, context: CompositingContext): void {
  const { scale, surfaces, reduced } = context;
  const canvas = surfaces.get(id)?.canvas;
  if (!canvas) return;
  // The canvas can have more pixels than its box, for example those of a large photo in a small document.
  const pixelScale = (scale * width) / canvas.width;
  const source = reduced?.(id, canvas, pixelScale) ?? canvas;
  inDocumentPixels(pen, context, () => {
    // Without smoothing, enlarged pixels stay visible as squares.
    pen.imageSmoothingEnabled = Math.min(scale, pixelScale) < 2;
    pen.imageSmoothingQuality = reduced ? 'low' : 'high';
    pen.drawImage(source, x, y, width, height);
  });
}

function withMix(pen: Pen, { blend, opacity }: ImageLayer, draw: () => void): void {
  pen.save();
  pen.globalAlpha = opacity;
  pen.globalCompositeOperation = compositeOperationOf(blend);
  draw();
  pen.restore();
}

function plain<Layer extends ImageLayer>(layer: Layer): Layer {
  return { ...layer, opacity: 1, blend: 'normal' };
}

function isShown({ id, visible, opacity }: ImageLayer, { hidden }: CompositingContext): boolean {
  return visible && opacity > 0 && !hidden?.has(id);
}

function isEmpty(layer: ImageLayer, { surfaces }: CompositingContext): boolean {
  if (layer.type === 'text') return layer.text.trim() === '';
  return layer.type === 'raster' && (!surfaces.get(layer.id)?.canvas || layer.width <= 0 || layer.height <= 0);
}

function joinKeys(key: string, layers: readonly ImageLayer[], context: CompositingContext): string {
  return `${key}|${layers.map((layer) => keyOf(layer, context)).join('|')}`;
}

/** Returns a key that changes with everything that affects the look of the layer. */
function keyOf(layer: ImageLayer, context: CompositingContext): string {
  if (!isShown(layer, context)) return '';
  const shared = `${layer.id}:${context.surfaces.get(layer.id)?.version ?? 0}:${maskKeyOf(layer, context)}`;
  if (layer.type !== 'group') return `${shared}${JSON.stringify({ ...layer, name: '', mask: null, pixels: null })}`;
  const children = layer.children.map((child) => keyOf(child, context)).join('|');
  return `${shared}:${layer.opacity}:${layer.blend}:${layer.clipped}(${children})`;
}
