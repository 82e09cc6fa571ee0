/** Texts on pages have no tab stops, so no-break spaces replace the tabs. */
import type { TextParagraph, TextRun } from '../model/text.ts';
import { estimateTextWidth } from './textMetrics.ts';

const POINT = 12_700;
/** One inch, as in PowerPoint. */
const DEFAULT_STOP = 914_400;
const SPACE = '\u00a0';

/** Without the spaces, the columns of a price list would run together. */
export function replaceTabs({ runs, tabStops = [], defTabSz, marL = 0, indent = 0 }: TextParagraph): TextRun[] {
  if (!runs.some(({ text }) => text.includes('\t'))) return runs;
  const step = defTabSz || DEFAULT_STOP;
  let position = Math.max(0, marL + indent);
  return runs.map((run) => {
    const fontSize = (run.fontSize ?? 18) * POINT;
    const width = (text: string) => estimateTextWidth(text, fontSize);
    const [start = '', ...columns] = run.text.split('\t');
    let text = start;
    position = start.includes('\n') ? marL : position + width(start);
    for (const column of columns) {
      const stop = tabStops.find(({ pos }) => pos > position);
      const end = stop?.pos ?? (Math.floor(position / step) + 1) * step;
      const share = { r: 1, ctr: 0.5 }[stop?.algn ?? ''] ?? 0;
      const gap = end - position - share * width(column);
      const spaces = SPACE.repeat(Math.max(1, Math.round(gap / width(SPACE))));
      text += spaces + column;
      position += width(spaces + column);
    }
    return { ...run, text };
  });
}
