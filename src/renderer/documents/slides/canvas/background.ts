/** The background of a page: a color, with an optional grid or dots. */
import { Pattern, Rect } from 'fabric';
import type { DrawingBackground } from '../../../../shared/drawing/drawingDocumentRepository.ts';
import { markScaleOf } from '../objects/style.ts';

const TILE = 32;
const PATTERNS: Readonly<Partial<Record<DrawingBackground['preset'], { paper: string; ink: string; dots: boolean }>>> =
  {
    'grid-light': { paper: '#FFFFFF', ink: '#DDDAD4', dots: false },
    'grid-dark': { paper: '#26282B', ink: '#3E4146', dots: false },
    'dot-light': { paper: '#FFFFFF', ink: '#BDB9B1', dots: true },
    'dot-dark': { paper: '#26282B', ink: '#5B5F66', dots: true },
  };

/** Creates the bottom object of the page. It is never stored. */
export function createPaper(size: { width: number; height: number }, background: DrawingBackground): Rect {
  return new Rect({
    ...size,
    originX: 'left',
    originY: 'top',
    left: 0,
    top: 0,
    // Without a shadow, because the browser would have to blur it again in every frame of a drag.
    strokeWidth: 0,
    fill: canvasBackgroundFill(background, markScaleOf(size)),
    selectable: false,
    evented: false,
    excludeFromExport: true,
    hoverCursor: 'default',
    sornRole: 'background',
  });
}

/** A page without a background is white, because it will be printed on paper. */
export function canvasBackgroundFill({ preset, color, patternScale }: DrawingBackground, scale = 1): string | Pattern {
  const pattern = PATTERNS[preset];
  if (!pattern) return preset === 'none' ? '#FFFFFF' : color;
  const side = Math.max(4, Math.round(TILE * patternScale * scale));
  const tile = document.createElement('canvas');
  tile.width = side;
  tile.height = side;
  const pen = tile.getContext('2d');
  if (!pen) return pattern.paper;
  pen.fillStyle = pattern.paper;
  pen.fillRect(0, 0, side, side);
  pen.fillStyle = pattern.ink;
  if (pattern.dots) {
    pen.beginPath();
    pen.arc(side / 2, side / 2, Math.max(1, side / 18), 0, 2 * Math.PI);
    pen.fill();
  } else {
    const line = Math.max(1, Math.round(side / 32));
    pen.fillRect(0, 0, side, line);
    pen.fillRect(0, 0, line, side);
  }
  return new Pattern({ source: tile, repeat: 'repeat' });
}
