/** The look of a sheet on a board. It doesn't load the sheet, because guests get its cells in another way. */
import { Table2 } from 'lucide-react';
import type { ComponentProps, CSSProperties } from 'react';
import { useTranslation } from 'react-i18next';
import type { ExcerptCell } from '../../../../shared/office/sheetExcerpt.ts';
import styles from './SheetCard.module.css';

export function SheetCard({ title, children, ...rest }: ComponentProps<'div'> & { title: string }) {
  return (
    <div className={styles.card} {...rest}>
      <header className={styles.header}>
        <Table2 size={16} strokeWidth={1.6} aria-hidden />
        <h3>{title}</h3>
      </header>
      {children}
    </div>
  );
}

/** Pass null while the cells are unknown. */
export function SheetCells({ rows }: { rows: readonly (readonly ExcerptCell[])[] | null }) {
  const { t } = useTranslation('sheets');
  if (!rows) return null;
  if (rows.length === 0) return <p>{t('cardEmpty')}</p>;
  return (
    <table className={styles.grid}>
      <colgroup>
        {columnWeights(rows).map((weight, column, weights) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: columns have no id
          <col key={column} style={{ width: `${(100 * weight) / weights.reduce((sum, one) => sum + one)}%` }} />
        ))}
      </colgroup>
      <tbody>
        {rows.map((cells, row) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: rows have no id
          <tr key={row}>
            {cells.map(({ text, isNumber, isBold, background, columnSpan, rowSpan }, column) => (
              <td
                // biome-ignore lint/suspicious/noArrayIndexKey: cells have no id
                key={column}
                colSpan={columnSpan}
                rowSpan={rowSpan}
                data-number={isNumber || undefined}
                data-bold={isBold || undefined}
                data-filled={background ? true : undefined}
                style={{ '--fill': background } as CSSProperties}
              >
                {text}
              </td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  );
}

/** Columns of equal width would cut off the total of an estimate, although there is space beside short quantities. */
function columnWeights(rows: readonly (readonly ExcerptCell[])[]): number[] {
  const count = Math.max(...rows.map((cells) => cells.reduce((sum, { columnSpan = 1 }) => sum + columnSpan, 0)));
  const weights = Array.from({ length: count }, () => 5);
  /** The next row in which each column has a cell of its own. Beside merged cells, a cell's index isn't its column. */
  const nextRows = weights.map(() => 0);
  for (const [row, cells] of rows.entries())
    for (const cell of cells) {
      const { columnSpan = 1, rowSpan = 1 } = cell;
      const column = nextRows.findIndex((next) => next <= row);
      nextRows.fill(row + rowSpan, column, column + columnSpan);
      if (columnSpan === 1) weights[column] = Math.max(weights[column] ?? 0, neededWidth(cell, count));
    }
  return weights;
}

/** Returns the width in digits, including the padding. Names can be cut off, but amounts can't. */
function neededWidth({ text, isNumber }: ExcerptCell, columns: number): number {
  const { length } = text.replaceAll(WIDE_CHARACTER, '00');
  return isNumber ? Math.min(length + 3, 18) : Math.min(length + 1.5, 45 / columns);
}

const WIDE_CHARACTER = /[\u1100-\u11ff\u3000-\uffdc]/g;
