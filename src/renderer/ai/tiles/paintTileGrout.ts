/** Draws the grout lines of a pattern, either flat or with a bevel. */
import { deriveGroutEdgesFromPieces } from '../../../shared/tiles/groutFromPieces.ts';
import type { GroutEdge, TilePatternLayout } from '../../../shared/tiles/tileLayout.ts';
import type { TilePainting, TilePen } from './paintTileTextures.ts';

const HIGHLIGHT = { color: '#ffffff', share: 0.65, blend: 'screen', direction: -1 } as const;
const SHADOW = { color: '#1f1b17', share: 0.85, blend: 'multiply', direction: 1 } as const;
const MOST_BEVEL = 4;

export function paintTileGrout(pen: TilePen, { layout, settings, side, groutWidth }: TilePainting): void {
  if (groutWidth <= 0) return;
  const lines = groutPath(layout, side, groutWidth);
  drawGroutLines(pen, lines, groutWidth, settings.groutColor);
  const strength = settings.groutOverlayEnabled ? settings.groutOverlayOpacity : 0;
  if (strength > 0) paintBevel(pen, { lines, side, groutWidth, strength });
}

export function drawGroutLines(pen: TilePen, lines: Path2D, width: number, color: string): void {
  pen.strokeStyle = color;
  pen.lineWidth = width;
  pen.lineCap = 'round';
  pen.lineJoin = 'round';
  pen.stroke(lines);
}

/** The light comes from the upper left, so the lower right edge of the joints is darker. */
function paintBevel(
  pen: TilePen,
  { lines, side, groutWidth, strength }: { lines: Path2D; side: number; groutWidth: number; strength: number },
): void {
  const shift = Math.min(MOST_BEVEL, groutWidth * 0.45);
  for (const { color, share, blend, direction } of [HIGHLIGHT, SHADOW]) {
    const layer = new OffscreenCanvas(side, side);
    const own = layer.getContext('2d');
    if (!own) continue;
    own.translate(direction * shift, direction * shift);
    drawGroutLines(own, lines, groutWidth, color);
    pen.save();
    pen.globalAlpha = strength * share;
    pen.globalCompositeOperation = blend;
    pen.drawImage(layer, 0, 0);
    pen.restore();
  }
}

/** Lines that leave the picture continue on the opposite side, so that the picture can be tiled. */
export function groutPath({ groutEdges, pieces }: TilePatternLayout, side: number, width: number): Path2D {
  const edges = groutEdges.length ? groutEdges : deriveGroutEdgesFromPieces(pieces, side, side);
  const reach = width / 2 + MOST_BEVEL + 1;
  const path = new Path2D();
  for (const edge of edges) {
    for (const across of [-side, 0, side]) {
      for (const down of [-side, 0, side]) {
        if (!isNear(edge, across, down, side, reach)) continue;
        path.moveTo(edge.a.x + across, edge.a.y + down);
        path.lineTo(edge.b.x + across, edge.b.y + down);
      }
    }
  }
  return path;
}

function isNear({ a, b }: GroutEdge, across: number, down: number, side: number, reach: number): boolean {
  const isWithin = (one: number, other: number) =>
    Math.max(one, other) >= -reach && Math.min(one, other) <= side + reach;
  return isWithin(a.x + across, b.x + across) && isWithin(a.y + down, b.y + down);
}
