import type { Size } from '../../../shared/board/model.ts';
import type { RealSize, VisualizerSurface } from './surfaces.ts';

/** The size of a tile pattern: four tiles of the usual 60 cm. */
const PATTERN: RealSize = { widthM: 2.4, heightM: 2.4 };

type Laying = Pick<VisualizerSurface, 'laying' | 'pattern'>;

/** Returns the size after which the material repeats on its surface, in meters. */
export function repeatSizeOf(material: RealSize, { laying: { scale }, pattern }: Laying): Size {
  const { widthM, heightM } = pattern ? PATTERN : material;
  return { width: widthM * scale, height: heightM * scale };
}

/** Returns the scale at which the material repeats after this width. */
export function scaleForWidth(material: RealSize, { pattern }: Pick<Laying, 'pattern'>, millimeters: number): number {
  return millimeters / 1000 / (pattern ? PATTERN : material).widthM;
}
