/**
 * Fills the tiles of a pattern with a texture. If a tile is cut by the edge of the picture, both parts show the same
 * texture, so that the picture can be tiled without a seam.
 */
import type { Point } from '../../../shared/board/model.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { outlineOf } from '../../../shared/tiles/groutFromPieces.ts';
import type { TilePatternLayout } from '../../../shared/tiles/tileLayout.ts';
import type { TileManagerSettings } from '../../../shared/tiles/tileManagerSettings.ts';
import { insetPolygon } from '../../../shared/tiles/tilePolygon.ts';
import { tileVariationOf } from './tileVariation.ts';

export type TilePen = OffscreenCanvasRenderingContext2D | CanvasRenderingContext2D;

export interface TilePainting {
  layout: TilePatternLayout;
  settings: TileManagerSettings;
  /** The side length of the square picture, in pixels. */
  side: number;
  /** In pixels of this picture. */
  groutWidth: number;
}

/** The position of one repetition of the texture. */
interface TexturePlace {
  center: Point;
  width: number;
  height: number;
  rotation: number;
  shift: Point;
}

type TextureFill = (place: TexturePlace) => CanvasPattern;

/** Without grout, tiles overlap by this much. Otherwise, the background would be visible between them. */
const OVERLAP = 0.5;

export function paintTileTextures(
  pen: TilePen,
  textures: readonly ImageBitmap[],
  painting: TilePainting,
  hasGaps: boolean,
): void {
  if (painting.settings.mappingMode === 'fit-each-tile') paintEachTile(pen, textures, painting, hasGaps);
  else for (const texture of textures.slice(0, 1)) paintContinuously(pen, texture, painting);
}

function paintEachTile(
  pen: TilePen,
  textures: readonly ImageBitmap[],
  { layout, settings, groutWidth }: TilePainting,
  hasGaps: boolean,
): void {
  const fills = textures.map((texture) => ({ texture, fillOf: textureFills(pen, texture) }));
  const gap = hasGaps ? groutWidth / 2 : 0;
  for (const piece of layout.pieces) {
    const whole = piece.outline ?? outlineOf(piece);
    const outline = gap ? insetPolygon(whole, gap) : whole;
    if (outline.length < 3) continue;
    const { turn, brightness, shift, choice } = tileVariationOf(piece, settings);
    const fill = fills[Math.floor(choice * fills.length)];
    if (!fill) continue;
    const { texture, fillOf } = fill;
    const rotation = piece.rotation + turn + radiansOf(settings.textureRotation);
    const covered = boxAlong(whole, rotation);
    // The texture covers the tile without being distorted, whatever the rotation of the tile is.
    const scale = Math.max(covered.width / texture.width, covered.height / texture.height) * settings.textureScale;
    pen.fillStyle = fillOf({
      center: covered.center,
      width: texture.width * scale,
      height: texture.height * scale,
      rotation,
      shift: { x: shift.x + settings.offsetX / 100, y: shift.y + settings.offsetY / 100 },
    });
    const path = pathOf(outline);
    pen.fill(path);
    if (!gap) {
      pen.strokeStyle = pen.fillStyle;
      pen.lineWidth = OVERLAP * 2;
      pen.stroke(path);
    }
    changeBrightness(pen, path, brightness);
  }
}

/** The number of repetitions is rounded, because the texture would not match at the edges of the picture otherwise. */
function paintContinuously(pen: TilePen, texture: ImageBitmap, { settings, side }: TilePainting): void {
  const { textureScale, textureRotation, offsetX, offsetY } = settings;
  const isOnItsSide = textureRotation % 180 !== 0;
  const [wide, high] = isOnItsSide ? [texture.height, texture.width] : [texture.width, texture.height];
  const repeats = (count: number, share = 1) => Math.max(1, Math.round((Math.max(1, count) / textureScale) * share));
  const across = side / repeats(settings.tileCols);
  const down = side / repeats(settings.tileRows, wide / high);
  const fillOf = textureFills(pen, texture);
  pen.fillStyle = fillOf({
    center: { x: across / 2, y: down / 2 },
    width: isOnItsSide ? down : across,
    height: isOnItsSide ? across : down,
    rotation: radiansOf(textureRotation),
    shift: { x: offsetX / 100, y: offsetY / 100 },
  });
  pen.fillRect(0, 0, side, side);
}

function textureFills(pen: TilePen, texture: ImageBitmap): TextureFill {
  const scaled = new Map<string, CanvasPattern>();

  /**
   * The texture is scaled down once with smoothing. Filling with the original would skip pixels and cause flickering.
   */
  function patternOf(width: number, height: number): CanvasPattern {
    const key = `${width}x${height}`;
    const known = scaled.get(key);
    if (known) return known;
    const surface = new OffscreenCanvas(width, height);
    const small = surface.getContext('2d');
    if (small) small.imageSmoothingQuality = 'high';
    small?.drawImage(texture, 0, 0, width, height);
    const pattern = pen.createPattern(surface, 'repeat');
    if (!pattern) throw codedError('texture_surface_unavailable');
    scaled.set(key, pattern);
    return pattern;
  }

  return ({ center, width, height, rotation, shift }) => {
    const wide = pixels(width, texture.width);
    const high = pixels(height, texture.height);
    const pattern = patternOf(wide, high);
    pattern.setTransform(
      new DOMMatrix()
        .translateSelf(center.x, center.y)
        .rotateSelf((rotation * 180) / Math.PI)
        .scaleSelf(width / wide, height / high)
        .translateSelf((shift.x - 0.5) * wide, (shift.y - 0.5) * high),
    );
    return pattern;
  };
}

function pixels(length: number, most: number): number {
  return Math.min(most, Math.max(1, Math.round(length)));
}

/** Has the same effect as a brightness filter, which would need an extra layer for each tile. */
function changeBrightness(pen: TilePen, path: Path2D, brightness: number): void {
  if (Math.abs(brightness - 1) < 0.005) return;
  pen.save();
  if (brightness < 1) pen.fillStyle = `rgb(0 0 0 / ${1 - brightness})`;
  else {
    const grey = Math.round(255 * (1 - 1 / brightness));
    pen.globalCompositeOperation = 'color-dodge';
    pen.fillStyle = `rgb(${grey} ${grey} ${grey})`;
  }
  pen.fill(path);
  pen.restore();
}

/** Returns the bounding box of the points, aligned with the rotated texture. */
function boxAlong(points: readonly Point[], rotation: number): { center: Point; width: number; height: number } {
  const [cos, sin] = [Math.cos(rotation), Math.sin(rotation)];
  const along = points.map(({ x, y }) => x * cos + y * sin);
  const across = points.map(({ x, y }) => y * cos - x * sin);
  const [left, right, top, bottom] = [Math.min(...along), Math.max(...along), Math.min(...across), Math.max(...across)];
  const [x, y] = [(left + right) / 2, (top + bottom) / 2];
  return { center: { x: x * cos - y * sin, y: x * sin + y * cos }, width: right - left, height: bottom - top };
}

function pathOf(points: readonly Point[]): Path2D {
  const path = new Path2D();
  for (const { x, y } of points) path.lineTo(x, y);
  path.closePath();
  return path;
}

function radiansOf(degrees: number): number {
  return (degrees * Math.PI) / 180;
}
