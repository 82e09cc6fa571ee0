/** The result of a tile pattern: its pieces and its grout lines. */
import type { TilePatternId } from './tileManagerPatternPolicy.ts';
import type { TileManagerSettings } from './tileManagerSettings.ts';

export interface Point {
  x: number;
  y: number;
}

/** One tile or plank, in canvas pixels. */
export interface TilePiece {
  id: string;
  x: number;
  y: number;
  width: number;
  height: number;
  /** The direction of the texture in the piece, in radians. */
  rotation: number;
  /** Pieces with the same key get the same random variations. Defaults to the id. */
  variationKey?: string;
  /** The default is 1. */
  brightness?: number;
  textureOffsetX?: number;
  textureOffsetY?: number;
  /** The default is a rectangle. */
  shape?: 'polygon' | 'diamond';
  clipPath?: readonly Point[];
  /**
   * The outline of the whole tile if it is cut at the edge of the canvas. When the image is repeated, both parts are
   * next to each other, so they must show the same texture without grout between them.
   */
  outline?: readonly Point[];
}

export interface GroutEdge {
  a: Point;
  b: Point;
}

export interface GroutGraph {
  edges: GroutEdge[];
  /** The points where grout lines meet. They are drawn as circles to close the corners. */
  junctions: Point[];
}

export interface TilePatternCapabilities {
  explicitGroutEdges: boolean;
  patternSpecificControls: boolean;
  supportsGeneralMode: boolean;
  supportsFitEachTile: boolean;
  /** True if the edge of the canvas cuts tiles. */
  edgeSeamSensitive?: boolean;
  usesAlternatingMaterial?: boolean;
}

export interface TilePatternLayout {
  patternId: TilePatternId;
  pieces: TilePiece[];
  groutEdges: GroutEdge[];
  groutGraph: GroutGraph | null;
  capabilities: TilePatternCapabilities;
  normalizedOptions: Readonly<Record<string, number | string>>;
  seamPolicy: { edgeTreatment: string; needsExportPostProcess: boolean };
}

export interface TileLayoutRequest {
  width: number;
  height: number;
  cols: number;
  rows: number;
  settings: TileManagerSettings;
}

type LayoutParts = Pick<TilePatternLayout, 'patternId' | 'pieces'> & {
  groutEdges?: GroutEdge[];
  groutGraph?: GroutGraph;
  capabilities?: Partial<TilePatternCapabilities>;
  normalizedOptions?: TilePatternLayout['normalizedOptions'];
  /** Set by patterns whose tiles are cut at the edge. The edges of exported images are then blended. */
  openEdges?: string;
};

export function createTilePatternLayout(parts: LayoutParts): TilePatternLayout {
  const { patternId, pieces, groutEdges = [], groutGraph = null, normalizedOptions = {}, openEdges } = parts;
  return {
    patternId,
    pieces,
    groutEdges,
    groutGraph,
    capabilities: {
      explicitGroutEdges: false,
      patternSpecificControls: false,
      supportsGeneralMode: true,
      supportsFitEachTile: true,
      ...(openEdges && { edgeSeamSensitive: true }),
      ...parts.capabilities,
    },
    normalizedOptions,
    seamPolicy: { edgeTreatment: openEdges ?? 'closed', needsExportPostProcess: openEdges !== undefined },
  };
}

export interface Box {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

export const QUARTER_TURN = Math.PI / 2;

export function rectanglePiece(id: string, { x0, y0, x1, y1 }: Box, rotation = 0): TilePiece {
  return { id, x: x0, y: y0, width: x1 - x0, height: y1 - y0, rotation };
}

/** Returns false for pieces that only touch the edge of the canvas or have no area. */
export function isOnCanvas({ x, y, width, height }: TilePiece, canvas: { width: number; height: number }): boolean {
  if (width <= 0 || height <= 0) return false;
  return x + width > 0 && y + height > 0 && x < canvas.width && y < canvas.height;
}

/** Returns a remainder that is never negative, so that brick -1 is the last brick. */
export function modulo(index: number, count: number): number {
  return ((index % count) + count) % count;
}

export function range(from: number, to: number): number[] {
  return Array.from({ length: Math.max(0, to - from + 1) }, (_, index) => from + index);
}
