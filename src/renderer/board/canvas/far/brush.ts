/** What a node kind needs to draw itself simply: a surface in board units, the theme's colours and small pictures. */
import type { Rect } from '../../../../shared/board/geometry/rects.ts';

export interface Brush {
  surface: CanvasRenderingContext2D;
  colours: BoardColours;
  /** Surface pixels a board unit. */
  scale: number;
  /** The small form of a stored picture, or null until it has come. */
  picture(assetId: string): ImageBitmap | null;
}

export interface BoardColours {
  canvas: string;
  ink: string;
  muted: string;
  surface: string;
  raised: string;
  hairline: string;
  outline: string;
  accent: string;
}

const NAMES: Readonly<Record<keyof BoardColours, string>> = {
  canvas: '--sorn-canvas',
  ink: '--sorn-ink',
  muted: '--sorn-ink-muted',
  surface: '--sorn-surface',
  raised: '--sorn-surface-raised',
  hairline: '--sorn-hairline',
  outline: '--sorn-outline',
  accent: '--sorn-tarvex',
};

export function readBoardColours(element: Element): BoardColours {
  const style = getComputedStyle(element);
  return Object.fromEntries(
    Object.entries(NAMES).map(([name, property]) => [name, style.getPropertyValue(property).trim()]),
  ) as Record<keyof BoardColours, string>;
}

/** Fills the rectangle with the picture and cuts off what does not fit. */
export function drawCovering({ surface }: Brush, picture: ImageBitmap, { x, y, width, height }: Rect): void {
  const scale = Math.max(width / picture.width, height / picture.height);
  const [partWidth, partHeight] = [width / scale, height / scale];
  surface.drawImage(
    picture,
    (picture.width - partWidth) / 2,
    (picture.height - partHeight) / 2,
    partWidth,
    partHeight,
    x,
    y,
    width,
    height,
  );
}

/** Smaller letters are drawn as lines: nobody can read them, and letters cost the most. */
const SMALLEST_LETTERS = 5;

export interface FarText {
  text: string;
  fontSize: number;
  colour: string;
  weight?: number;
  align?: 'left' | 'center' | 'right';
}

/** Words wrapped into the rectangle, as far as they can be read from here. */
export function drawText(
  { surface, scale }: Brush,
  { text, fontSize, colour, weight = 400, align = 'left' }: FarText,
  rect: Rect,
): void {
  if (!text || fontSize * scale < 1.5) return;
  const lineHeight = fontSize * 1.4;
  surface.fillStyle = colour;
  if (fontSize * scale < SMALLEST_LETTERS) {
    surface.globalAlpha *= 0.5;
    const lines = Math.min(
      Math.ceil((text.length * fontSize * 0.55) / rect.width),
      Math.floor(rect.height / lineHeight) || 1,
    );
    const last = Math.min(rect.width, text.length * fontSize * 0.55 - (lines - 1) * rect.width);
    for (let line = 0; line < lines; line += 1) {
      const width = line === lines - 1 ? last : rect.width;
      const x =
        align === 'center'
          ? rect.x + (rect.width - width) / 2
          : align === 'right'
            ? rect.x + rect.width - width
            : rect.x;
      surface.fillRect(x, rect.y + line * lineHeight + fontSize * 0.45, width, fontSize * 0.5);
    }
    return;
  }
  surface.font = `${weight} ${fontSize}px "Pretendard Variable", sans-serif`;
  surface.textAlign = align;
  surface.textBaseline = 'middle';
  const x = align === 'center' ? rect.x + rect.width / 2 : align === 'right' ? rect.x + rect.width : rect.x;
  wrapped(surface, text, rect.width).forEach((line, index) => {
    const y = rect.y + (index + 0.5) * lineHeight;
    if (y < rect.y + rect.height + lineHeight) surface.fillText(line, x, y);
  });
}

function wrapped(surface: CanvasRenderingContext2D, text: string, width: number): string[] {
  return text.split('\n').flatMap((paragraph) => {
    const lines: string[] = [];
    let line = '';
    for (const word of paragraph.split(' ')) {
      const longer = line ? `${line} ${word}` : word;
      if (line && surface.measureText(longer).width > width) {
        lines.push(line);
        line = word;
      } else line = longer;
    }
    return [...lines, line];
  });
}
