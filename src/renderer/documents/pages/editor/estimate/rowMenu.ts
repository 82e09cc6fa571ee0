/** The menu for a row of an estimate, and for the format of the cell that was edited last. */
import { ArrowDown, ArrowUp, MoveDown, MoveUp, Trash2 } from 'lucide-react';
import {
  ESTIMATE_CELL_COLORS,
  ESTIMATE_CELL_SIZES,
  ESTIMATE_ITEM_MAX,
  type EstimateCellStyle,
  type EstimateDocument,
} from '../../../../../shared/pages/pageEstimateContract.ts';
import { i18n } from '../../../../locales/index.ts';
import type { MenuGroup } from '../../../../ui/index.ts';
import type { EstimateSheetModel } from './EstimateBlock.tsx';
import { changeEstimateItem } from './estimateFields.ts';
import { moveEstimateRow } from './estimateRows.ts';

export function rowMenuGroups(model: EstimateSheetModel, row: number): MenuGroup[] {
  const { data, styleTarget, change } = model;
  const column = styleTarget?.row === row ? styleTarget.column : 'd';
  const style: EstimateCellStyle = data.items[row]?.s?.[column] ?? {};
  const restyle = (next: EstimateCellStyle) => () => change(withCellStyle(data, row, column, { ...style, ...next }));
  const move = (step: -1 | 1) => ({
    disabled: !data.items[row + step],
    run() {
      change(moveEstimateRow(data, row, step));
      model.focusField(`items.${row + step}.d`);
    },
  });
  const isFull = data.items.length >= ESTIMATE_ITEM_MAX;
  const name = i18n.t(`estimate:columns.${column}`);
  return [
    {
      entries: [
        {
          label: i18n.t('estimate:row.above'),
          icon: ArrowUp,
          disabled: isFull,
          run: () => model.insertRow(row),
        },
        {
          label: i18n.t('estimate:row.below'),
          icon: ArrowDown,
          disabled: isFull,
          run: () => model.insertRow(row + 1),
        },
        { label: i18n.t('pages:moveUp'), icon: MoveUp, ...move(-1) },
        { label: i18n.t('pages:moveDown'), icon: MoveDown, ...move(1) },
      ],
    },
    {
      heading: i18n.t('estimate:look.of', { column: name }),
      entries: [
        {
          label: i18n.t('estimate:look.bold'),
          checked: style.weight === 'bold',
          run: restyle({ weight: style.weight === 'bold' ? undefined : 'bold' }),
        },
        ...ESTIMATE_CELL_SIZES.map((size) => ({
          label: i18n.t(`estimate:look.${size}`),
          checked: style.size === size,
          run: restyle({ size: style.size === size ? undefined : size }),
        })),
        ...ESTIMATE_CELL_COLORS.map((color) => ({
          label: i18n.t(`estimate:look.${color}`),
          checked: style.color === color,
          run: restyle({ color: style.color === color ? undefined : color }),
        })),
      ],
    },
    {
      entries: [
        {
          label: i18n.t('estimate:row.remove'),
          icon: Trash2,
          danger: true,
          disabled: data.items.length === 1,
          run: () => model.removeRow(row),
        },
      ],
    },
  ];
}

function withCellStyle(
  data: EstimateDocument,
  row: number,
  column: 'd' | 'q' | 'u' | 'p' | 'a',
  style: EstimateCellStyle,
): EstimateDocument {
  return changeEstimateItem(data, row, { s: { ...data.items[row]?.s, [column]: style } });
}
