/**
 * Stores typed texts without formats of their own as plain text. In a cell with a font or size, the editor stores the text
 * as a small document of 1 KB. Long lists were then too large to save, and totals left out amounts such as △500,000.
 */
import { AFTER_CELL_EDIT, SheetInterceptorService } from '@univerjs/preset-sheets-core';
import { defaultTheme, type ICellData, type Injector, type IStyleData, type Nullable } from '@univerjs/presets';
import { formattedParts } from '../export/formattedParts.ts';

/** Runs before texts are converted to numbers, which has the priorities 1 and 0. */
const BEFORE_CONVERSION = 2;

/** The editor gives it to the letters that are typed into an older text, which has no color of its own. */
const DEFAULT_COLOR = { cl: { rgb: defaultTheme.gray[900] } };

export function keepPlainTexts(injector: Injector): void {
  injector.get(SheetInterceptorService).writeCellInterceptor.intercept(AFTER_CELL_EDIT, {
    priority: BEFORE_CONVERSION,
    handler(cell, { workbook, worksheet, row, col }, next) {
      const text = cell?.p ? withPlainText(cell) : cell;
      const old = worksheet.getCellRaw(row, col);
      if (!text || !hasLink(old) || hasLink(text)) return next(text);
      const [oldStyle, style] = [old, text].map((part) => workbook.getStyles().getStyleByCell(part));
      // Otherwise, the new text would look like a link.
      const plain = { ...style, ul: null, cl: null } as unknown as IStyleData;
      return next(oldStyle?.ul || style?.ul ? { ...text, s: plain } : text);
    },
  });
}

const hasLink = (cell: Nullable<ICellData>) => Boolean(cell?.p?.body?.customRanges?.length);

function withPlainText(cell: ICellData): ICellData {
  const { body, documentStyle } = cell.p ?? {};
  const parts = formattedParts(cell.p) ?? [];
  // A cell that was copied in Excel ends with a line break. If it is pasted into an open cell, sums would leave it out.
  const text = parts
    .map((part) => part.text)
    .join('')
    .replace(/(.)\n$/, '$1');
  const hasObjects = Boolean(body?.customRanges?.length || body?.customBlocks?.length);
  // The first letter has no font, and gets that of the cell. The other letters repeat it.
  const styles = new Set(
    parts.map(({ style }) => JSON.stringify({ ...DEFAULT_COLOR, ...documentStyle?.textStyle, ...style })),
  );
  const [first] = parts;
  if (!first || styles.size > 1 || hasObjects || text.includes('\n') || first.style?.va) return cell;
  return { ...cell, v: text, p: null, s: (first.style as IStyleData | null) ?? cell.s };
}
