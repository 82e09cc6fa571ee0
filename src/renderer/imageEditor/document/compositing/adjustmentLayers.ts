/** Adjustment layers change the pixels that were drawn below them. */
import { applyAdjustment } from '../../../../shared/imageEditor/adjustments.ts';
import type { AdjustmentLayer } from '../../../../shared/imageEditor/imageDocument.ts';
import type { Pen } from '../surfaces.ts';
import { type CompositingContext, withCanvas } from './context.ts';
import { drawMask, enabledMaskOf } from './masks.ts';

interface AdjustedPixels {
  /** Identifies the input from which `below` and `full` were calculated. */
  fullKey: string;
  below: Uint8ClampedArray<ArrayBuffer>;
  /** The fully adjusted pixels, without mask and opacity. If only those change, `below` and `full` are mixed again. */
  full: Uint8ClampedArray<ArrayBuffer>;
  finalKey: string;
  final: ImageData;
}

/** Keyed by layer id. */
export type AdjustmentCache = Map<string, AdjustedPixels>;

/** The number of rows that are processed at a time, to limit the memory. */
const BAND = 512;

/** `belowKey` identifies the current content of the canvas. */
export function applyAdjustmentLayer(
  pen: Pen,
  layer: AdjustmentLayer,
  context: CompositingContext,
  belowKey: string,
): void {
  if (context.cache) applyWithCache(pen, layer, context, belowKey, context.cache);
  else
    withWeights(layer, context, (weightsOf) => {
      const { width, height } = context;
      for (let top = 0; top < height; top += BAND) {
        const rows = Math.min(BAND, height - top);
        const image = pen.getImageData(0, top, width, rows);
        const weights = weightsOf?.(top, rows);
        applyAdjustment(image.data, layer.kind, layer.params, { ...(weights && { weights }), strength: layer.opacity });
        pen.putImageData(image, 0, top);
      }
    });
}

function applyWithCache(
  pen: Pen,
  layer: AdjustmentLayer,
  context: CompositingContext,
  belowKey: string,
  cache: AdjustmentCache,
): void {
  const { width, height, scale, left, top } = context;
  const { kind, params, opacity } = layer;
  const fullKey = `${belowKey}#${kind}:${JSON.stringify(params)}#${width}x${height}@${scale}+${left}+${top}`;
  let entry = cache.get(layer.id);
  if (entry?.fullKey !== fullKey) {
    const { data } = pen.getImageData(0, 0, width, height);
    const full = entry?.full.length === data.length ? entry.full : new Uint8ClampedArray(data.length);
    full.set(data);
    applyAdjustment(full, kind, params);
    const final =
      entry?.final.width === width && entry.final.height === height ? entry.final : new ImageData(width, height);
    entry = { fullKey, below: data, full, finalKey: '', final };
    cache.set(layer.id, entry);
  }
  const finalKey = `${opacity}#${maskKeyOf(layer, context)}`;
  if (entry.finalKey !== finalKey) {
    const { below, full, final } = entry;
    withWeights(layer, context, (weightsOf) => mix(final.data, below, full, weightsOf?.(0, height), opacity));
    entry.finalKey = finalKey;
  }
  pen.putImageData(entry.final, 0, 0);
}

/** Calls `use` with a function that reads rows of the mask, or with null without a mask. */
function withWeights(
  layer: AdjustmentLayer,
  context: CompositingContext,
  use: (weightsOf: ((top: number, rows: number) => Uint8ClampedArray) | null) => void,
): void {
  if (!enabledMaskOf(layer)) {
    use(null);
    return;
  }
  withCanvas(context, (_, pen) => {
    drawMask(pen, layer, context);
    use((top, rows) => pen.getImageData(0, top, context.width, rows).data);
  });
}

function mix(
  final: Uint8ClampedArray,
  below: Uint8ClampedArray,
  full: Uint8ClampedArray,
  weights: Uint8ClampedArray | undefined,
  opacity: number,
): void {
  for (let at = 0; at < final.length; at += 4) {
    const weight = weights ? ((weights[at + 3] ?? 0) / 255) * opacity : opacity;
    for (let channel = at; channel < at + 3; channel += 1) {
      const before = below[channel] ?? 0;
      final[channel] = before + weight * ((full[channel] ?? 0) - before);
    }
    final[at + 3] = below[at + 3] ?? 0;
  }
}

export function maskKeyOf(layer: Pick<AdjustmentLayer, 'id' | 'mask'>, { surfaces }: CompositingContext): string {
  const { mask } = layer;
  if (!mask?.enabled) return 'none';
  const entry = surfaces.get(layer.id);
  // The version only changes at the end of a stroke, so the painted area is included in the key.
  const stroke = entry?.maskStale ? JSON.stringify(entry.maskStale) : '';
  return `${mask.x},${mask.y},${mask.width},${mask.height},${mask.fill},${entry?.maskVersion ?? 0}${stroke}`;
}
