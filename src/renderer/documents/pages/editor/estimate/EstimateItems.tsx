import { Ellipsis, Plus } from 'lucide-react';
import { Fragment, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isEstimateTitleRow, numberEstimateRows } from '../../../../../shared/pages/estimateAmounts.ts';
import { formatEstimateKrw } from '../../../../../shared/pages/estimateTexts.ts';
import {
  ESTIMATE_FORM_MIN_ROWS,
  ESTIMATE_ITEM_MAX,
  type EstimateItem,
  type PageEstimateDesign,
} from '../../../../../shared/pages/pageEstimateContract.ts';
import { type MenuAnchor, PointMenu } from '../../../../ui/index.ts';
import { contextMenuHandlers } from '../../../../ui/rowControls.tsx';
import type { EstimateCell, EstimateSheetModel } from './EstimateBlock.tsx';
import { Field } from './EstimateFieldInput.tsx';
import styles from './EstimateSheet.module.css';
import { changeEstimateItem } from './estimateFields.ts';
import { rowMenuGroups } from './rowMenu.ts';
import { wronglyAdded } from './typedItem.ts';

const COLUMNS = ['d', 'q', 'u', 'p'] as const;

interface EstimateItemsProps {
  model: EstimateSheetModel;
  design: PageEstimateDesign;
  /** Rows below the items, only in copies for other programs. */
  sums: readonly { label: string; amount: string }[];
}

/** The table with the items, and the button that adds a row. */
export function EstimateItems({ model, design, sums }: EstimateItemsProps) {
  const { t } = useTranslation('estimate');
  const { data, rowIds, totals, live } = model;
  const [menu, setMenu] = useState<{ rowId: number; anchor: MenuAnchor } | null>(null);
  // A colleague can add rows while the menu is open. "Delete" would then remove another item.
  const menuRow = menu ? rowIds.indexOf(menu.rowId) : -1;
  const rows = data.items.map((item, row) => ({ item, row, rowId: rowIds[row] ?? row }));
  const numbers = numberEstimateRows(data.items);
  const isForm = design === 'form';
  const isCopy = sums.length > 0;
  const empty = isForm && !isCopy ? Math.max(0, ESTIMATE_FORM_MIN_ROWS - data.items.length) : 0;
  const cellProps = (item: EstimateItem, column: EstimateCell['column']) => {
    const { size, weight, color } = item.s?.[column] ?? {};
    return { 'data-column': column, 'data-size': size, 'data-weight': weight, 'data-colour': color };
  };
  const menuKeys = (rowId: number) =>
    contextMenuHandlers(({ x, y }) => {
      setMenu({ rowId, anchor: { x, y, returnFocus: document.activeElement as HTMLElement } });
    }).onKeyDown;
  return (
    <>
      <table className={styles.items}>
        <thead>
          <tr>
            {isForm && <th data-column="n">{t('columns.n')}</th>}
            {[...COLUMNS, 'a' as const].map((column) => (
              <th key={column} data-column={column}>
                {t(`columns.${column}`)}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map(({ item, row, rowId }) => (
            <Fragment key={rowId}>
              <tr data-title={isEstimateTitleRow(item) || undefined} onKeyDown={live ? menuKeys(rowId) : undefined}>
                {isForm && <td data-column="n">{numbers[row]}</td>}
                {COLUMNS.map((column) => (
                  <td key={column} {...cellProps(item, column)}>
                    <Field
                      model={model}
                      name={`items.${row}.${column}`}
                      label={t(`columns.${column}`)}
                      onFocus={() => model.selectCell({ rowId, column })}
                    />
                  </td>
                ))}
                <td {...cellProps(item, 'a')}>
                  {live ? (
                    // Selects the amount for the formats in the row menu. The Tab key skips it on the way to the next row.
                    <button
                      type="button"
                      tabIndex={-1}
                      className={styles.field}
                      onClick={({ currentTarget }) => {
                        // The next keys would otherwise change the field that was edited before.
                        currentTarget.focus({ preventScroll: true });
                        model.selectCell({ rowId, column: 'a' });
                      }}
                    >
                      {formatEstimateKrw(totals.lines[row])}
                    </button>
                  ) : (
                    formatEstimateKrw(totals.lines[row])
                  )}
                  {live && (
                    <button
                      type="button"
                      // The Tab key would stop here between two rows, and the next text would be lost.
                      tabIndex={-1}
                      aria-keyshortcuts="Shift+F10"
                      className={styles.rowMenu}
                      aria-label={t('row.menu', { number: row + 1 })}
                      aria-haspopup="menu"
                      onClick={({ currentTarget }) => {
                        const { x, y, height } = currentTarget.getBoundingClientRect();
                        const returnFocus = document.activeElement as HTMLElement;
                        setMenu({ rowId, anchor: { x, y, height, returnFocus } });
                      }}
                    >
                      <Ellipsis size={14} strokeWidth={1.6} aria-hidden />
                    </button>
                  )}
                </td>
              </tr>
              {live && <WronglyAdded model={model} row={row} columns={isForm ? 6 : 5} />}
            </Fragment>
          ))}
          {Array.from({ length: empty }, (_, row) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: all empty rows are the same
            <tr key={`empty-${row}`} aria-hidden>
              {Array.from({ length: 6 }, (_, column) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: all empty cells are the same
                <td key={column} />
              ))}
            </tr>
          ))}
        </tbody>
        {isCopy && (
          <tfoot>
            {sums.map(({ label, amount }) => (
              <tr key={label}>
                {isForm && <td />}
                <td>{label}</td>
                <td />
                <td />
                <td />
                <td data-column="a">{amount}</td>
              </tr>
            ))}
          </tfoot>
        )}
      </table>
      {live && (
        <PointMenu
          anchor={menuRow < 0 ? null : (menu?.anchor ?? null)}
          groups={() => rowMenuGroups(model, menuRow)}
          onClose={() => setMenu(null)}
        />
      )}
      {live && data.items.length < ESTIMATE_ITEM_MAX && (
        <button type="button" className={styles.addRow} onClick={() => model.insertRow(data.items.length)}>
          <Plus size={14} strokeWidth={1.6} aria-hidden />
          {t('row.add')}
        </button>
      )}
      {live && data.items.length >= ESTIMATE_ITEM_MAX && (
        <p className={styles.full}>{t('row.full', { max: ESTIMATE_ITEM_MAX })}</p>
      )}
    </>
  );
}

/** Says below an item that it makes the total wrong, and offers to correct it. */
function WronglyAdded({ model, row, columns }: { model: EstimateSheetModel; row: number; columns: number }) {
  const { t } = useTranslation('estimate');
  const { data } = model;
  const mistake = wronglyAdded(data, row);
  if (!mistake) return null;
  const subtract = () => {
    model.change(changeEstimateItem(data, row, { p: `-${data.items[row]?.p}` }));
    model.focusField(`items.${row}.p`);
  };
  const isDiscount = mistake === 'discount';
  return (
    <tr className={styles.hint}>
      <td colSpan={columns} data-hint>
        {t(`added.${mistake}`)}{' '}
        <button
          type="button"
          // As for the row menu.
          tabIndex={-1}
          className={styles.correct}
          disabled={!isDiscount && data.items.length === 1}
          onClick={isDiscount ? subtract : () => model.removeRow(row)}
        >
          {t(isDiscount ? 'added.subtract' : 'row.remove')}
        </button>
      </td>
    </tr>
  );
}
