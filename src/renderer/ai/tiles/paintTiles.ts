/**
 * Draws a texture as a tile pattern. The preview and the full-size picture both use this function, so they look the
 * same.
 */
import type { TileManagerSettings } from '../../../shared/tiles/tileManagerSettings.ts';
import { buildTilePatternLayout } from '../../../shared/tiles/tilePatternLayout.ts';
import { drawGroutLines, groutPath, paintTileGrout } from './paintTileGrout.ts';
import { paintTileTextures, type TilePainting, type TilePen } from './paintTileTextures.ts';

/** Grout widths are defined for a picture of this size, and scale with the output. */
export const GROUT_REFERENCE_SIDE = 2048;

/** Each tile shows one of the textures. */
export function paintTiles(
  pen: TilePen,
  textures: readonly ImageBitmap[],
  settings: TileManagerSettings,
  side: number,
): void {
  const { groutEnabled, groutSize, groutColor, groutOverlayEnabled, mappingMode } = settings;
  const painting: TilePainting = {
    layout: buildTilePatternLayout(side, side, settings),
    settings,
    side,
    groutWidth: groutEnabled ? (groutSize * side) / GROUT_REFERENCE_SIDE : 0,
  };
  // Without a separate grout layer, the grout is the background that is visible between the tiles.
  const hasGaps = mappingMode === 'fit-each-tile' && !groutOverlayEnabled && painting.groutWidth > 0;
  pen.fillStyle = groutColor;
  pen.fillRect(0, 0, side, side);
  paintTileTextures(pen, textures, painting, hasGaps);
  if (!hasGaps) paintTileGrout(pen, painting);
}

export interface ThumbnailLook {
  side: number;
  groutWidth: number;
  tile: string;
  grout: string;
}

const DARK_TILE_SHARE = 0.45;

/** Draws the lines and the dark tiles of a pattern, for its thumbnail. */
export function drawPatternThumbnail(pen: TilePen, settings: unknown, look: ThumbnailLook): void {
  const { side, groutWidth, tile, grout } = look;
  const layout = buildTilePatternLayout(side, side, settings);
  pen.fillStyle = tile;
  pen.fillRect(0, 0, side, side);
  pen.fillStyle = grout;
  pen.globalAlpha = DARK_TILE_SHARE;
  for (const { x, y, width, height, brightness = 1 } of layout.pieces) {
    if (brightness < 1) pen.fillRect(x, y, width, height);
  }
  pen.globalAlpha = 1;
  drawGroutLines(pen, groutPath(layout, side, groutWidth), groutWidth, grout);
}
