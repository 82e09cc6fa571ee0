/** Draws a texture as tiles in a pattern. The preview and the full-size picture come from here, so they look the same. */
import type { TileManagerSettings } from '../../../shared/tiles/tileManagerSettings.ts';
import { buildTilePatternLayout } from '../../../shared/tiles/tilePatternLayout.ts';
import { drawGroutLines, groutPath, paintTileGrout } from './paintTileGrout.ts';
import { paintTileTextures, type TilePainting, type TilePen } from './paintTileTextures.ts';

/** Grout widths are pixels of a picture of this size, whatever size is drawn. */
export const GROUT_REFERENCE_SIDE = 2048;

export function paintTiles(pen: TilePen, texture: ImageBitmap, settings: TileManagerSettings, side: number): void {
  const { groutEnabled, groutSize, groutColor, groutOverlayEnabled, mappingMode } = settings;
  const painting: TilePainting = {
    layout: buildTilePatternLayout(side, side, settings),
    settings,
    side,
    groutWidth: groutEnabled ? (groutSize * side) / GROUT_REFERENCE_SIDE : 0,
  };
  // Without a bevel, the grout is what shows between the tiles.
  const hasGaps = mappingMode === 'fit-each-tile' && !groutOverlayEnabled && painting.groutWidth > 0;
  pen.fillStyle = groutColor;
  pen.fillRect(0, 0, side, side);
  paintTileTextures(pen, texture, painting, hasGaps);
  if (!hasGaps) paintTileGrout(pen, painting);
}

export interface ThumbnailLook {
  side: number;
  groutWidth: number;
  tile: string;
  grout: string;
}

const DARK_TILE_SHARE = 0.45;

/** The lines of a pattern and its dark tiles, for its card. */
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
