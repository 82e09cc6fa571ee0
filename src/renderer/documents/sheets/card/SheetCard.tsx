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
