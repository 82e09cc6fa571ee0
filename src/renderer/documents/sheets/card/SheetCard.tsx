/** The look of a sheet on a board. It doesn't load the sheet, because guests get its cells in another way. */
import { Table2 } from 'lucide-react';
import { type ComponentProps, type CSSProperties, useLayoutEffect, useRef } from 'react';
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
  const table = useRef<HTMLTableElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: other numbers can need more space
  useLayoutEffect(() => (table.current ? fitWidth(table.current) : undefined), [rows]);
  if (!rows) return null;
  if (rows.length === 0) return <p>{t('cardEmpty')}</p>;
  const isOutdated = rows.some((cells) => cells.some((cell) => cell.isOutdated));
  return (
    <>
      {isOutdated && <p className={styles.outdated}>{t('outdated')}</p>}
      <table className={styles.grid} ref={table}>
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
                  data-whole={isNumber || NUMBER_WITH_UNIT.test(text) || undefined}
                  data-bold={isBold || undefined}
                  data-filled={background ? true : undefined}
                  style={{ '--fill': background } as CSSProperties}
                >
                  <span>{text}</span>
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </>
  );
}

/** Texts can be cut off, but the start of "7,291,500" would be read as another price. */
const NUMBER_WITH_UNIT = /^[-₩$]?[\d,.]+\D{0,3}$/;

/** Makes the table smaller if its numbers need more than the width of the card. */
function fitWidth(table: HTMLTableElement): () => void {
  const card = table.parentElement as HTMLElement;
  const shrink = () => {
    table.style.zoom = '1';
    table.style.zoom = `${Math.min(1, card.clientWidth / table.offsetWidth)}`;
  };
  // An export can follow before the observer calls it.
  shrink();
  const observer = new ResizeObserver(shrink);
  observer.observe(card);
  return () => observer.disconnect();
}
