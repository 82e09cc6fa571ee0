import { useState } from 'react';
import type { EstimateItem } from '../../../../../../shared/pages/pageEstimateContract.ts';
import type { VatChange } from './pasteRows.ts';
import { areAmountsSmall, type ColumnRole, hasAmounts, type Lines, unitsOfColumns } from './tableItems.ts';

type Answers = Readonly<Record<number, boolean>>;

/** What the user says about copied cells: what the columns are, which rows are pasted, and what the amounts mean. */
export function usePasteChoices(prefill: () => readonly ColumnRole[]) {
  const [roles, setRoles] = useState(prefill);
  /** The checkboxes that the user has changed, by copied line. */
  const [ticks, setTicks] = useState<Answers>({});
  /** Whether discounts that were copied without a minus sign are subtracted, by copied line. */
  const [subtracted, setSubtracted] = useState<Answers>({});
  /** Null until the user has answered. */
  const [vatChange, onVat] = useState<VatChange | null>(null);
  const [moneyUnit, onMoneyUnit] = useState<number | null>(null);
  const unit = moneyUnit ?? 1;
  return {
    roles,
    onRole(column: number, role: ColumnRole) {
      setRoles(chooseRole(roles, column, role));
      if (!hasAmounts([role])) return;
      // One column can be with VAT or in thousands, and another one not.
      onVat(null);
      onMoneyUnit(null);
    },
    ticks,
    onTick: (line: number, isTicked: boolean) => setTicks({ ...ticks, [line]: isTicked }),
    subtracted,
    onSubtract: (line: number, isSubtracted: boolean) => setSubtracted({ ...subtracted, [line]: isSubtracted }),
    vatChange,
    onVat,
    moneyUnit,
    onMoneyUnit,
    /** The number of won that a plain number stands for. */
    unit,
    /** `items` are the pasted ones. `isMentioned` tells whether the copied text is about a unit. */
    asksMoneyUnit(lines: Lines, items: readonly EstimateItem[], isMentioned: boolean): boolean {
      const units = unitsOfColumns(lines);
      return (
        // The user must be able to correct the answer.
        (moneyUnit !== null || isMentioned || areAmountsSmall(lines, items, unit)) &&
        roles.some((role, column) => hasAmounts([role]) && !units[column])
      );
    },
  };
}

/** Names and amounts can have several columns, the other fields only one. */
function chooseRole(roles: readonly ColumnRole[], column: number, role: ColumnRole): ColumnRole[] {
  const isOnly = role === 'q' || role === 'u' || role === 'p';
  return roles.map((other, index) => (index === column ? role : isOnly && other === role ? 'none' : other));
}
