/** Parts of a cell's text with a style of their own, such as a bold word. */
import { isRecord } from '../../records/looseValues.ts';
import type { TableCell } from './tableModel.ts';

/** Positions count UTF-16 code units. All other styles are those of the cell. */
export type TextRun = { start: number; end: number } & Partial<TextRunStyle>;

export type TextRunStyle = Pick<
  TableCell,
  'textColor' | 'fontFamily' | 'fontSize' | 'fontWeight' | 'fontStyle' | 'underline' | 'linethrough'
>;

const STYLES: Readonly<Record<keyof TextRunStyle, 'string' | 'number' | 'boolean'>> = {
  textColor: 'string',
  fontFamily: 'string',
  fontSize: 'number',
  fontWeight: 'number',
  fontStyle: 'string',
  underline: 'boolean',
  linethrough: 'boolean',
};

/** Removes parts that are empty or outside of the text, and unknown styles. */
export function validTextRuns(value: unknown, text: string): TextRun[] {
  return (Array.isArray(value) ? value.filter(isRecord) : []).flatMap((given) => {
    const [start, end] = [Number(given.start), Math.min(Number(given.end), text.length)];
    const styles = Object.entries(STYLES).flatMap(([name, type]) => {
      const style = given[name];
      const isValid = typeof style === type && (type !== 'number' || (Number.isFinite(style) && Number(style) > 0));
      return isValid ? [[name, style]] : [];
    });
    const isInside = Number.isInteger(start) && Number.isInteger(end) && start >= 0 && start < end;
    return isInside && styles.length > 0 ? [{ start, end, ...Object.fromEntries(styles) }] : [];
  });
}

/** A new style of the cell applies to the whole text. After an edit of the text, the styles stay with their letters. */
export function textRunsAfterChange({ text, textRuns = [] }: TableCell, change: Partial<TableCell>): TextRun[] {
  const restyled = textRuns.map((run) => {
    const styles = Object.entries(run).filter(([name]) => !(name in STYLES && name in change));
    return Object.fromEntries(styles) as TextRun;
  });
  const { text: next = text } = change;
  if (next === text) return restyled;
  let same = 0;
  while (same < text.length && text[same] === next[same]) same += 1;
  const longest = Math.min(text.length, next.length) - same;
  let sameAtEnd = 0;
  while (sameAtEnd < longest && text.at(-1 - sameAtEnd) === next.at(-1 - sameAtEnd)) sameAtEnd += 1;
  const [oldEnd, newEnd] = [text.length - sameAtEnd, next.length - sameAtEnd];
  const moved = (position: number) => (position >= oldEnd ? position - oldEnd + newEnd : Math.min(position, newEnd));
  return restyled.map((run) => ({ ...run, start: moved(run.start), end: moved(run.end) }));
}
