/** The texts on marks. They cannot be edited directly on the canvas. */
import { type FabricObject, FabricText, Rect, type XY } from 'fabric';
import { MARKUP_FONT, PAPER_COLOR } from './style.ts';

export interface LabelLook {
  tone: string;
  filled: boolean;
  scale: number;
}

const LABEL = { fontSize: 20, weight: 600, height: 32, padding: 11, stroke: 2 };

export function createText(text: string, { x, y }: XY, options: Partial<FabricText> = {}): FabricText {
  return new FabricText(text, { left: x, top: y, fontFamily: MARKUP_FONT, ...options });
}

/** A text in a rounded box that is centered on the point. */
export function createLabel(text: string, point: XY, { tone, filled, scale }: LabelLook): FabricObject[] {
  const words = createText(text, point, {
    fontSize: LABEL.fontSize * scale,
    fontWeight: LABEL.weight,
    fill: filled ? PAPER_COLOR : tone,
  });
  const height = LABEL.height * scale;
  const box = new Rect({
    left: point.x,
    top: point.y,
    width: words.width + 2 * LABEL.padding * scale,
    height,
    rx: height / 2,
    ry: height / 2,
    fill: filled ? tone : PAPER_COLOR,
    stroke: filled ? null : tone,
    strokeWidth: filled ? 0 : LABEL.stroke * scale,
  });
  return [box, words];
}
