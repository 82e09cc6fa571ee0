/** Pages have no texts with several columns, so each column becomes a text of its own. */
import type { TextBody, TextParagraph, TextRun } from '../model/text.ts';
import { bulletTexts } from './bulletTexts.ts';

interface TextColumn {
  body: TextBody;
  /** From the left edge of the text. */
  left: number;
  width: number;
}

type MeasureHeight = (body: TextBody, width: number) => number;

/** Fills one column after the other, as PowerPoint does. All lengths are in EMU. */
export function textColumns(
  body: TextBody,
  frame: { width: number; height: number },
  measure: MeasureHeight,
): TextColumn[] {
  const { numCol: count = 1, spcCol: gap = 0 } = body;
  const width = (frame.width - gap * (count - 1)) / count;
  if (count === 1 || width <= 0) return [{ body, left: 0, width: frame.width }];
  // A text that is too long would otherwise only overflow in the last column, and cover what is below.
  const height = Math.max(frame.height, measure(body, width) / count);
  const fits = (paragraphs: TextParagraph[]) => measure({ ...body, paragraphs }, width) <= height;
  const columns: TextColumn[] = [];
  let rest = withFixedNumbers(body.paragraphs);
  for (let index = 0; index < count && rest.length > 0; index += 1) {
    const isLast = index === count - 1;
    const [paragraphs, next] = isLast ? [rest, []] : splitAtHeight(rest, fits);
    columns.push({ body: { ...body, paragraphs }, left: index * (width + gap), width });
    rest = next;
  }
  return columns;
}

/** The numbers of a list would start again in the next column. */
function withFixedNumbers(paragraphs: readonly TextParagraph[]): TextParagraph[] {
  const bullets = bulletTexts(paragraphs);
  return paragraphs.map((paragraph, index) => {
    const { bullet } = paragraph;
    return bullet?.type === 'number'
      ? { ...paragraph, bullet: { ...bullet, type: 'char', char: bullets[index] ?? '' } }
      : paragraph;
  });
}

function splitAtHeight(
  paragraphs: readonly TextParagraph[],
  fits: (paragraphs: TextParagraph[]) => boolean,
): [TextParagraph[], TextParagraph[]] {
  const count = paragraphs.findIndex((_, index) => !fits(paragraphs.slice(0, index + 1)));
  const paragraph = paragraphs[count];
  if (!paragraph) return [[...paragraphs], []];
  const before = paragraphs.slice(0, count);
  const after = paragraphs.slice(count + 1);
  const ends = [...textOf(paragraph).matchAll(/\s+/g)].map(({ index, 0: space }) => index + space.length);
  const end = ends.findLast((position) => fits([...before, { ...paragraph, runs: cutRuns(paragraph, 0, position) }]));
  if (end !== undefined) {
    const start = { ...paragraph, runs: cutRuns(paragraph, 0, end) };
    const { bullet: _bullet, ...unmarked } = paragraph;
    return [
      [...before, start],
      [{ ...unmarked, indent: 0, runs: cutRuns(paragraph, end) }, ...after],
    ];
  }
  // A column that is lower than its first line contains that line nevertheless.
  return count > 0 ? [before, [paragraph, ...after]] : [[paragraph], after];
}

function textOf({ runs }: TextParagraph): string {
  return runs.map(({ text }) => text).join('');
}

function cutRuns({ runs }: TextParagraph, start: number, end = Infinity): TextRun[] {
  let position = 0;
  return runs.flatMap((run) => {
    const text = run.text.slice(Math.max(0, start - position), Math.max(0, end - position));
    position += run.text.length;
    return text ? [{ ...run, text }] : [];
  });
}
