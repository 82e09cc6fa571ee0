/**
 * Divides a canvas into tiles. The result is deterministic, so the preview, the export and the render worker get the
 * same pieces in the same order.
 */
import { layoutChevron, layoutDiamond, layoutHerringbone, layoutHexagonal } from './polygonLayouts.ts';
import {
  layoutCheckerboard,
  layoutGrid,
  layoutModule,
  layoutStackBond,
  layoutStackedVertical,
} from './rectangularLayouts.ts';
import { layoutRunningBond, layoutStepLadder, layoutWoodFlooring } from './staggeredLayouts.ts';
import type { TileLayoutRequest, TilePatternLayout, TilePiece } from './tileLayout.ts';
import type { TilePatternId } from './tileManagerPatternPolicy.ts';
import { normalizeTilePatternSettings } from './tileManagerSettings.ts';

type Generator = (request: TileLayoutRequest) => TilePatternLayout;

const GENERATORS: Readonly<Record<TilePatternId, Generator>> = {
  grid: layoutGrid,
  diamond: layoutDiamond,
  checkerboard: layoutCheckerboard,
  'stack-bond': layoutStackBond,
  'stacked-vertical': layoutStackedVertical,
  'running-bond': (request) => layoutRunningBond(request, 'running-bond'),
  'one-third-offset': (request) => layoutRunningBond(request, 'one-third-offset'),
  'running-bond-vertical': (request) => layoutRunningBond(request, 'running-bond-vertical'),
  'half-running': (request) => layoutRunningBond(request, 'half-running'),
  'half-running-vertical': (request) => layoutRunningBond(request, 'half-running-vertical'),
  'step-ladder': layoutStepLadder,
  herringbone: (request) => layoutHerringbone(request, 'herringbone'),
  'double-herringbone': (request) => layoutHerringbone(request, 'double-herringbone'),
  chevron: layoutChevron,
  hexagonal: layoutHexagonal,
  'block-herringbone': (request) => layoutModule(request, 'block-herringbone'),
  'basket-weave': (request) => layoutModule(request, 'basket-weave'),
  chantilly: (request) => layoutModule(request, 'chantilly'),
  mosaic: (request) => layoutModule(request, 'mosaic'),
  'double-basket-weave': (request) => layoutModule(request, 'double-basket-weave'),
  windmill: (request) => layoutModule(request, 'windmill'),
  'wood-flooring': layoutWoodFlooring,
};

/**
 * Settings can come from anybody's history, and a million tiles per side would crash the page. This limit is a multiple
 * of all pattern repeats and far higher than the controls allow.
 */
const MAX_LAYOUT_COUNT = 120;

export function buildTilePatternLayout(width: unknown, height: unknown, settingsValue?: unknown): TilePatternLayout {
  const settings = normalizeTilePatternSettings(settingsValue);
  return GENERATORS[settings.groutPattern]({
    width: pixelsOf(width),
    height: pixelsOf(height),
    cols: drawableCount(settings.groutCols),
    rows: drawableCount(settings.groutRows),
    settings,
  });
}

export function layoutPieces(width: unknown, height: unknown, settings?: unknown): TilePiece[] {
  return buildTilePatternLayout(width, height, settings).pieces;
}

function drawableCount(count: number): number {
  return Math.min(MAX_LAYOUT_COUNT, Math.max(1, count));
}

function pixelsOf(length: unknown): number {
  return typeof length === 'number' && Number.isFinite(length) && length > 0 ? length : 1;
}
