/** The real size of a material on its surface, and the part of it whose size the user can enter. */
import type { Size } from '../../../shared/board/model.ts';
import type { TileManagerSettings } from '../../../shared/tiles/tileManagerSettings.ts';
import { buildTilePatternLayout } from '../../../shared/tiles/tilePatternLayout.ts';
import type { RealSize, SurfaceMaterial, VisualizerSurface } from './surfaces.ts';

/** The size of a tile pattern: four tiles of the usual 60 cm. */
const PATTERN: RealSize = { widthM: 2.4, heightM: 2.4 };

type Laying = Pick<VisualizerSurface, 'laying' | 'pattern'>;

/** Returns the size after which the material repeats, in meters. */
export function repeatSizeOf(material: RealSize, { laying: { scale }, pattern }: Laying): Size {
  const { widthM, heightM } = pattern ? PATTERN : material;
  return { width: widthM * scale, height: heightM * scale };
}

export interface KnownSize extends Size {
  /** What the size belongs to. */
  of: 'tile' | 'image' | 'pattern';
}

/** Returns the size of one tile, because designers know it. If it is unknown, returns the size of the whole picture. */
export function knownSizeOf(material: SurfaceMaterial, { laying: { scale }, pattern }: Laying): KnownSize {
  const { of, widthM, heightM } = unscaledSizeOf(material, pattern);
  const millimeters = (meters: number) => Math.round(meters * scale * 1000);
  return { of, width: millimeters(widthM), height: millimeters(heightM) };
}

/**
 * Returns the scale at which `knownSizeOf` has this width. Calculated from the exact size: with the rounded one, a typed
 * width of 600 mm could become 599.
 */
export function scaleForWidth(
  material: SurfaceMaterial,
  { pattern }: Pick<Laying, 'pattern'>,
  millimeters: number,
): number {
  return millimeters / 1000 / unscaledSizeOf(material, pattern).widthM;
}

function unscaledSizeOf(material: SurfaceMaterial, pattern: Laying['pattern']): RealSize & Pick<KnownSize, 'of'> {
  const tile = pattern ? tileOfPattern(pattern) : material.tile;
  const { widthM, heightM } = tile ?? (pattern ? PATTERN : material);
  return { of: tile ? 'tile' : pattern ? 'pattern' : 'image', widthM, heightM };
}

/** Returns null if the tiles are rotated or have different shapes. */
function tileOfPattern(pattern: TileManagerSettings): RealSize | null {
  const side = 2400;
  const { pieces } = buildTilePatternLayout(side, side, pattern);
  const [first] = pieces;
  const isLikeFirst = ({ width, height, shape, clipPath }: (typeof pieces)[number]) =>
    first && !shape && !clipPath && Math.abs(width - first.width) <= 1 && Math.abs(height - first.height) <= 1;
  if (!first || !pieces.every(isLikeFirst)) return null;
  return { widthM: (first.width / side) * PATTERN.widthM, heightM: (first.height / side) * PATTERN.heightM };
}
