/** What a tile pattern is made of: its pieces, and the lines that the grout follows. */
import type { TilePatternId } from './tileManagerPatternPolicy.ts';
import type { TileManagerSettings } from './tileManagerSettings.ts';

export interface Point {
  x: number;
  y: number;
}

/** One tile, plank or stone, in canvas pixels. */
export interface TilePiece {
  id: string;
  x: number;
  y: number;
  width: number;
  height: number;
  /** The direction in which the texture runs inside the piece, in radians. */
  rotation: number;
  /** Pieces with equal keys get equal random choices; without a key the id decides. */
  variationKey?: string;
  /** 1 when absent. */
  brightness?: number;
  textureOffsetX?: number;
  textureOffsetY?: number;
  /** A rectangle when absent. */
  shape?: 'polygon' | 'diamond';
  clipPath?: readonly Point[];
  /**
   * The whole tile, if the canvas edge cuts it. Both parts lie in one picture when it is repeated, so they must show the
   * same texture and have no grout between them.
   */
  outline?: readonly Point[];
}

export interface GroutEdge {
  a: Point;
  b: Point;
}

export interface GroutGraph {
  edges: GroutEdge[];
  /** Where grout lines meet: a disc closes the corner. */
  junctions: Point[];
}

export interface TilePatternCapabilities {
  explicitGroutEdges: boolean;
  patternSpecificControls: boolean;
  supportsGeneralMode: boolean;
  supportsFitEachTile: boolean;
  /** The canvas edge cuts the pieces. */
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
  /** Given by the patterns that the canvas edge cuts: an exported picture then gets its seam blended. */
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

/** A piece that only touches the canvas edge is not seen, and one without an area not anywhere. */
export function isOnCanvas({ x, y, width, height }: TilePiece, canvas: { width: number; height: number }): boolean {
  if (width <= 0 || height <= 0) return false;
  return x + width > 0 && y + height > 0 && x < canvas.width && y < canvas.height;
}

/** The remainder that is never negative: brick −1 is the last brick again. */
export function modulo(index: number, count: number): number {
  return ((index % count) + count) % count;
}

export function range(from: number, to: number): number[] {
  return Array.from({ length: Math.max(0, to - from + 1) }, (_, index) => from + index);
}
