import { type TextLook, textWidth } from './chartCanvas.ts';

export interface FittedLabels {
  texts: readonly string[];
  /** In degrees. */
  angle: number;
  height: number;
  /** Only every n-th label is shown. */
  interval: number;
}

const MOST_LINES = 3;
const LINE = 1.2;

/** Wraps the labels below an axis, or else tilts them, so that they don't overlap. `room` is the width of a category. */
export function fitLabels(labels: readonly string[], room: number, look: Pick<TextLook, 'size'>): FittedLabels {
  const { size } = look;
  const width = room - size * 0.5;
  const wrapped = labels.map((label) => wrapLabel(label, width, look));
  const lines = Math.max(1, ...wrapped.map((text) => text.split('\n').length));
  if (lines <= MOST_LINES && wrapped.every((text) => textWidth(text, look) <= width))
    return { texts: wrapped, angle: 0, height: lines * LINE * size, interval: 1 };
  const longest = Math.max(0, ...labels.map((label) => textWidth(label, look)));
  const interval = Math.max(1, Math.ceil((LINE * Math.SQRT2 * size) / Math.max(1, room)));
  return { texts: labels, angle: -45, height: (longest + size) * Math.SQRT1_2, interval };
}

function wrapLabel(label: string, width: number, look: Pick<TextLook, 'size'>): string {
  const lines: string[] = [];
  for (const word of label.split(' ')) {
    const longer = `${lines.at(-1)} ${word}`;
    if (lines.length > 0 && textWidth(longer, look) <= width) lines[lines.length - 1] = longer;
    else lines.push(word);
  }
  return lines.join('\n');
}
