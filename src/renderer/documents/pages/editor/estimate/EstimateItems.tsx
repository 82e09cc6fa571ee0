/*
 * Renders the items of an estimate as a table, one row for each entry of data.items. The text
 * cells are Fields addressed by paths such as items.2.q, while the amounts are read from the
 * totals of the same model. Focusing a field or clicking an amount tells the model which cell is
 * selected. One menu serves all rows: a key or the button of a row stores that row and a position
 * in the state, and PointMenu opens from it. The menu and the buttons exist only while the model
 * is live, and new rows are requested from the model.
 */
import { Ellipsis, Plus } from 'lucide-react';
import { useState } from 'react';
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
import { rowMenuGroups } from './rowMenu.ts';

/**
 * The columns that are Fields, in the order in which they are shown. The amount, a, is missing
 * because it comes from the totals: the header appends it, and each row renders its cell
 * separately. A column added here also needs one more cell in the empty rows and in the footer.
 */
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
  // totals.lines is read with the index of the item, so it must have one entry for each item, in
  // the same order.
  const { data, totals, live } = model;
  // Null while the menu is closed. The row is an index, not an identity, so it only fits the items
  // as they were when the menu was opened.
  const [menu, setMenu] = useState<{ row: number; anchor: MenuAnchor } | null>(null);
  const numbers = numberEstimateRows(data.items);
  // The form has the row number as an additional first column. The header, items, empty rows and
  // footer must agree on this: six cells in the form, five in the other designs.
  const isForm = design === 'form';
  // There is no separate flag for copies. An empty list of sums means that the table is shown in
  // the sheet, without a footer.
  const isCopy = sums.length > 0;
  // Fills a short form up to its minimum height. With a minimum of 10, for example, 7 items would
  // get 3 empty rows, and 12 items none. Copies get no empty rows, so their sums directly follow
  // the items.
  const empty = isForm && !isCopy ? Math.max(0, ESTIMATE_FORM_MIN_ROWS - data.items.length) : 0;
  // The formats of a cell become data attributes for the stylesheet. React omits attributes that
  // are undefined, so a cell without formats only has data-column.
  const cellProps = (item: EstimateItem, column: EstimateCell['column']) => {
    const { size, weight, color } = item.s?.[column] ?? {};
    return { 'data-column': column, 'data-size': size, 'data-weight': weight, 'data-colour': color };
  };
  // Takes only the key handler from the shared helper, so a row doesn't react to the right mouse
  // button here. Each row gets its own handler, which remembers its index.
  const menuKeys = (row: number) =>
    contextMenuHandlers(({ x, y }) => {
      // The focused element is read before the menu opens, since the focus can be inside the menu
      // afterwards.
      setMenu({ row, anchor: { x, y, returnFocus: document.activeElement as HTMLElement } });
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
          {[...data.items.entries()].map(([row, item]) => (
            <tr
              key={row}
              data-title={isEstimateTitleRow(item) || undefined}
              onKeyDown={live ? menuKeys(row) : undefined}
            >
              {isForm && <td data-column="n">{numbers[row]}</td>}
              {COLUMNS.map((column) => (
                <td key={column} {...cellProps(item, column)}>
                  <Field
                    model={model}
                    name={`items.${row}.${column}`}
                    label={t(`columns.${column}`)}
                    onFocus={() => model.selectCell({ row, column })}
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
                    data-entry
                    onClick={({ currentTarget }) => {
                      // The next keys would otherwise change the field that was edited before.
                      currentTarget.focus({ preventScroll: true });
                      // Fields report their cell when they get the focus, but the amount isn't a
                      // Field and must do so itself. The focus moves first, so the blur event of
                      // the earlier field is over before the selection changes.
                      model.selectCell({ row, column: 'a' });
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
                      // This is usually not the menu button: the sheet cancels the default action
                      // of mousedown on buttons, so the field that was being edited still has the
                      // focus and can get it back.
                      const returnFocus = document.activeElement as HTMLElement;
                      setMenu({ row, anchor: { x, y, height, returnFocus } });
                    }}
                  >
                    <Ellipsis size={14} strokeWidth={1.6} aria-hidden />
                  </button>
                )}
              </td>
            </tr>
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
          anchor={menu?.anchor ?? null}
          groups={() => rowMenuGroups(model, menu?.row ?? 0)}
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
