import { ArrowDownFromLine, ArrowUpToLine } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { estimateLineAmount } from '../../../../../../shared/pages/estimateAmounts.ts';
import {
  formatEstimateKrw,
  formatEstimateQuantity,
  groupEstimateKrwDigits,
} from '../../../../../../shared/pages/estimateTexts.ts';
import type { EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import { Checkbox, IconButton } from '../../../../../ui/index.ts';
import { ColumnHeadings, CopiedCells, ResultCell } from './CopiedColumns.tsx';
import styles from './CopiedTable.module.css';
import type { ColumnRole, Lines } from './tableItems.ts';

interface BesideRow {
  /** The item as it is in the estimate. */
  before: EstimateItem;
  /** The copied cells beside it. */
  line: Lines[number];
  /** Whether any of these cells can be pasted. */
  isChanged: boolean;
  isTicked: boolean;
  isStruckOut: boolean;
  /** Null if this isn't a discount that was copied without a minus sign. */
  isSubtracted: boolean | null;
}

interface BesideTableProps {
  rows: readonly BesideRow[];
  roles: readonly ColumnRole[];
  onRole: (column: number, role: ColumnRole) => void;
  /** The ticked rows as they will be in the estimate, and an item that corrects the rounding if necessary. */
  items: readonly EstimateItem[];
  onTick: (row: number, isTicked: boolean) => void;
  onSubtract: (row: number, isSubtracted: boolean) => void;
  onPushDown: (row: number) => void;
  onPullUp: (row: number) => void;
}

/** The rows of the estimate with the copied cells beside them, and their amounts before and after pasting. */
export function BesideTable({ rows, roles, items, ...props }: BesideTableProps) {
  const { t } = useTranslation('estimate');
  const ticked = rows.filter(({ isTicked }) => isTicked);
  const rounding = items[ticked.length];
  return (
    <div className={styles.scroller}>
      <table className={styles.table}>
        <thead>
          <tr>
            <td />
            <th scope="col" data-name>
              {t('columns.d')}
            </th>
            <td />
            <ColumnHeadings roles={roles} isUnanswered={ticked.length === 0} onRole={props.onRole} />
            <th scope="col" data-role="a">
              {t('paste.beside.before')}
            </th>
            <th scope="col">{t('paste.beside.after')}</th>
          </tr>
        </thead>
        <tbody>
          {rows.map((row, place) => {
            const { before, line, isChanged, isTicked } = row;
            const name = before.d || t('paste.row', { number: place + 1 });
            const pasted = isTicked ? items[ticked.indexOf(row)] : undefined;
            let result = isChanged ? t(row.isStruckOut ? 'paste.struckOut' : 'paste.leftOut') : t('paste.beside.same');
            if (pasted) result = calculationOf(pasted);
            return (
              // biome-ignore lint/suspicious/noArrayIndexKey: the rows keep their order
              <tr key={place} data-ticked={pasted !== undefined || undefined}>
                <td>
                  <Checkbox
                    aria-label={name}
                    checked={isTicked}
                    disabled={!isChanged}
                    onChange={({ currentTarget }) => props.onTick(place, currentTarget.checked)}
                  />
                </td>
                <td data-name>{before.d}</td>
                <td className={styles.moves}>
                  <IconButton
                    icon={ArrowUpToLine}
                    size="sm"
                    label={t('paste.beside.up', { name })}
                    onClick={() => props.onPullUp(place)}
                  />
                  <IconButton
                    icon={ArrowDownFromLine}
                    size="sm"
                    label={t('paste.beside.down', { name })}
                    onClick={() => props.onPushDown(place)}
                  />
                </td>
                <CopiedCells line={line} roles={roles} />
                <td data-role="a" className={styles.before}>
                  {calculationOf(before)}
                </td>
                <ResultCell
                  result={result}
                  isSubtracted={isTicked ? row.isSubtracted : null}
                  onSubtract={(wanted) => props.onSubtract(place, wanted)}
                />
              </tr>
            );
          })}
          {rounding && (
            <tr data-ticked>
              <td />
              <td colSpan={roles.length + 3}>{rounding.d}</td>
              <td>{calculationOf(rounding)}</td>
            </tr>
          )}
        </tbody>
      </table>
    </div>
  );
}

/** For example "2.5 m × 6,000 = 15,000". */
function calculationOf(item: EstimateItem): string {
  const count = [formatEstimateQuantity(item.q), item.u].filter(Boolean).join(' ');
  const product = [count, groupEstimateKrwDigits(item.p)].filter(Boolean).join(' × ');
  return item.q && item.p ? `${product} = ${formatEstimateKrw(estimateLineAmount(item))}` : product;
}
