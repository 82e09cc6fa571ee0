/** The real size of a material on its surface, and the part of it whose size the user can enter. */
import type { Size } from '../../../shared/board/model.ts';
import { normalizeTilePatternSettings, type TileManagerSettings } from '../../../shared/tiles/tileManagerSettings.ts';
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

/** Returns the scale at which the tiles have the size of those in the material's picture. If it is unknown, returns 1. */
export function realScaleOf({ tile }: SurfaceMaterial, { pattern }: Pick<Laying, 'pattern'>): number {
  const drawn = pattern && tileOfPattern(pattern);
  return tile && drawn ? tile.widthM / drawn.lengthM : 1;
}

type Layout = Pick<VisualizerSurface, 'laying' | 'pattern' | 'pictureScale'>;

/** Changes the tile pattern, or removes it if `next` is null. The tiles keep their real size. */
export function changeLayout(material: SurfaceMaterial, before: Layout, next: TileManagerSettings | null): Layout {
  const { laying } = before;
  const drawn = before.pattern && tileOfPattern(before.pattern);
  const isSameTile = !before.pattern || (material.tile && drawn);
  const pictureScale = isSameTile ? laying.scale / realScaleOf(material, before) : before.pictureScale;
  if (!next) return { pattern: null, pictureScale, laying: { ...laying, scale: pictureScale } };

  // If the size of its tiles is unknown, each tile shows the whole picture. So an entered size is that of the tile.
  const entered = !before.pattern && laying.scale !== 1 ? material : null;
  const tile = material.tile ?? entered;
  // Each tile shows another part of the picture, unless the picture itself shows a tile: its edges would be inside the tiles.
  const varied = { ...next, groutRandomOffset: material.tile === null };
  const pattern = tile ? withProportions(varied, tile) : varied;
  const lengthM = tile ? tile.widthM * pictureScale : drawn && drawn.lengthM * laying.scale;
  const nextTile = tileOfPattern(pattern);
  const otherScale = before.pattern ? laying.scale : 1;
  const scale = lengthM && nextTile ? lengthM / nextTile.lengthM : otherScale;
  return { pattern, pictureScale, laying: { ...laying, scale } };
}

function unscaledSizeOf(material: SurfaceMaterial, pattern: Laying['pattern']): RealSize & Pick<KnownSize, 'of'> {
  const tile = pattern ? tileOfPattern(pattern) : material.tile;
  const { widthM, heightM } = tile ?? (pattern ? PATTERN : material);
  return { of: tile ? 'tile' : pattern ? 'pattern' : 'image', widthM, heightM };
}

interface PatternTile extends RealSize {
  isUpright: boolean;
  /** The side along which the picture's width lies. */
  lengthM: number;
}

/** Returns null if the tiles are rotated or have different shapes. */
function tileOfPattern(pattern: TileManagerSettings): PatternTile | null {
  const side = 2400;
  const { pieces } = buildTilePatternLayout(side, side, pattern);
  const [first] = pieces;
  const isLikeFirst = ({ width, height, shape, clipPath }: (typeof pieces)[number]) =>
    first && !shape && !clipPath && Math.abs(width - first.width) <= 1 && Math.abs(height - first.height) <= 1;
  if (!first || !pieces.every(isLikeFirst)) return null;
  const widthM = (first.width / side) * PATTERN.widthM;
  const heightM = (first.height / side) * PATTERN.heightM;
  const isUpright = first.rotation !== 0;
  return { widthM, heightM, isUpright, lengthM: isUpright ? heightM : widthM };
}

/** The highest count of the sliders. Only very narrow tiles need more. */
const USUAL_COUNT = 24;
const MOST_COUNT = 120;

/** Chooses the counts so that the tiles have these proportions, and the pattern has about its usual size. */
function withProportions(pattern: TileManagerSettings, { widthM, heightM }: RealSize): TileManagerSettings {
  const drawn = tileOfPattern(pattern);
  if (!drawn) return pattern;
  const [across, down] = drawn.isUpright ? [heightM, widthM] : [widthM, heightM];
  const penaltyOf = ({ groutCols, groutRows }: TileManagerSettings) =>
    300 * Math.abs(Math.log((groutCols * across) / (groutRows * down))) +
    Math.abs(Math.log2((groutCols * across) / PATTERN.widthM)) +
    Math.max(0, groutCols - USUAL_COUNT, groutRows - USUAL_COUNT);
  return Array.from({ length: MOST_COUNT }, (_, index) => {
    const groutCols = index + 1;
    const groutRows = Math.min(MOST_COUNT, Math.max(1, Math.round((groutCols * across) / down)));
    return normalizeTilePatternSettings({ ...pattern, groutCols, groutRows });
  }).reduce((best, each) => (penaltyOf(each) < penaltyOf(best) ? each : best));
}
