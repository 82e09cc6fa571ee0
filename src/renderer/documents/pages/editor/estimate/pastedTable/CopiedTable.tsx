import { useTranslation } from 'react-i18next';
import { estimateLineAmount, isEstimateEmptyRow } from '../../../../../../shared/pages/estimateAmounts.ts';
import {
  formatEstimateKrw,
  formatEstimateQuantity,
  groupEstimateKrwDigits,
} from '../../../../../../shared/pages/estimateTexts.ts';
import type { EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { Checkbox } from '../../../../../ui/index.ts';
import { ColumnHeadings, CopiedCells, ResultCell } from './CopiedColumns.tsx';
import styles from './CopiedTable.module.css';
import type { ColumnRole, Lines } from './tableItems.ts';

interface TableRow {
  /** The item that the row becomes. */
  item: EstimateItem;
  /** The copied amounts, if several are added. */
  added: readonly number[];
  isTicked: boolean;
  /** Null if this isn't a discount that was copied without a minus sign. */
  isSubtracted: boolean | null;
  isStruckOut: boolean;
  /** Whether only the name is pasted, because the amount is the total of the rows below. */
  isHeading: boolean;
}

export interface CopiedTableProps {
  lines: Lines;
  /** What each column is. */
  roles: readonly ColumnRole[];
  onRole: (column: number, role: ColumnRole) => void;
  rows: readonly TableRow[];
  /**
   * The ticked rows as they will be in the estimate. There can be one more item that corrects the rounding, or fewer if the estimate is full.
   */
  items: readonly EstimateItem[];
  onTick: (row: number, isTicked: boolean) => void;
  onSubtract: (row: number, isSubtracted: boolean) => void;
}

/** The copied cells, with a list above each column and a checkbox before each row. The last column shows the result. */
export function CopiedTable({ lines, roles, rows, items, ...props }: CopiedTableProps) {
  const { t } = useTranslation('estimate');
  const tickedRows = rows.flatMap(({ isTicked }, row) => (isTicked ? row : []));
  const rounding = items[tickedRows.length];
  /** This column stays in view. */
  const names = roles.indexOf('d');
  const resultOf = (item: EstimateItem, added: readonly number[] = []) => {
    const amount = estimateLineAmount(item);
    if (amount === null) return t('paste.noAmount');
    const product = item.q && `${formatEstimateQuantity(item.q)} × ${groupEstimateKrwDigits(item.p)}`;
    return [product || added.map(formatEstimateKrw).join(' + '), formatEstimateKrw(amount)].filter(Boolean).join(' = ');
  };

  return (
    <div className={styles.scroller}>
      <table className={styles.table}>
        <thead>
          <tr>
            <td />
            <ColumnHeadings roles={roles} names={names} isUnanswered={tickedRows.length === 0} onRole={props.onRole} />
            <th scope="col">{t('paste.result')}</th>
          </tr>
        </thead>
        <tbody>
          {rows.map(({ item, added, isTicked, isSubtracted, isStruckOut, isHeading }, row) => {
            const pasted = items[tickedRows.indexOf(row)];
            let result = t(isStruckOut ? 'paste.struckOut' : 'paste.leftOut');
            if (pasted) result = resultOf(pasted, pasted === item ? added : []);
            else if (estimateLineAmount(item) === null) result = resultOf(item);
            if (isHeading) result = t('paste.heading');
            return (
              // biome-ignore lint/suspicious/noArrayIndexKey: the rows keep their order
              <tr key={row} data-ticked={pasted !== undefined || undefined}>
                <td>
                  <Checkbox
                    aria-label={item.d || t('paste.row', { number: row + 1 })}
                    checked={isTicked && !isHeading}
                    indeterminate={isHeading}
                    disabled={isEstimateEmptyRow(item)}
                    onChange={({ currentTarget }) => props.onTick(row, currentTarget.checked)}
                  />
                </td>
                <CopiedCells line={lines[row]} roles={roles} names={names} />
                <ResultCell
                  result={result}
                  isSubtracted={isTicked ? isSubtracted : null}
                  onSubtract={(wanted) => props.onSubtract(row, wanted)}
                />
              </tr>
            );
          })}
          {rounding && (
            <tr data-ticked>
              <td />
              <td colSpan={roles.length}>{rounding.d}</td>
              <td>{resultOf(rounding)}</td>
            </tr>
          )}
        </tbody>
      </table>
    </div>
  );
}
