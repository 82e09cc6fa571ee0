/*
 * Shows the commands and look fields for a table on the slide. The first selected object supplies
 * the table, and the editor store supplies the selected cells. Each button or field sends an
 * action to editor.changeTable, and nothing is edited here directly. Two helpers translate between
 * a stored cell and the look that the text fields understand, including the scale of the object.
 */
import {
  BetweenHorizontalEnd,
  BetweenVerticalEnd,
  Columns2,
  Rows2,
  TableCellsMerge,
  TableCellsSplit,
} from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { cellIndex, EMPTY_CELL, type TableCell } from '../../../../shared/board/table/tableModel.ts';
import { IconButton } from '../../../ui/index.ts';
import { type TextLook, textScaleOf } from '../editor/selectionRecord.ts';
import { BOLD, MARKUP_FONT } from '../objects/style.ts';
import { textColorOf } from '../objects/table.ts';
import { useEditor, useWorkspace } from '../workspaceContext.ts';
import { ColorField, TextFields } from './LookFields.tsx';
import styles from './PropertyPanel.module.css';

/**
 * The commands apply to the selected cells. If none are selected, rows cannot be deleted, because it would be unclear
 * which ones.
 */
export function TableFields() {
  const { t } = useTranslation('markup');
  const { editor, surface } = useWorkspace();
  // Null while no cells are selected. This disables deleting, merging and splitting, but inserting
  // rows and columns stays possible.
  const { cells } = useEditor((state) => state);
  const change = editor.changeTable;
  // Sends only the fields that changed, so the other properties of the cells are not part of the
  // payload.
  const changeCells = (payload: Partial<TableCell>) => change({ action: 'change-cells', payload });
  const [object] = surface.selected();
  const table = object?.sornTable;
  // The font size of a cell is stored without the scaling of the table object, so the fields need
  // this factor in both directions.
  const scale = object ? textScaleOf(object) : 1;
  // The fields show the values of one cell, at the row and column of the selection, or the first
  // cell if there is none. A position without a stored cell shows the defaults of EMPTY_CELL. If
  // the selected object is not a table, this is undefined and the look fields are hidden.
  const cell = table && (table.cells[cellIndex(table, cells?.row ?? 0, cells?.column ?? 0)] ?? EMPTY_CELL);
  return (
    <div className={styles.tableFields}>
      <div className={styles.actions}>
        <IconButton
          icon={BetweenHorizontalEnd}
          size="sm"
          label={t('table.rowBelow')}
          onClick={() => change({ action: 'insert-row' })}
        />
        <IconButton
          icon={BetweenVerticalEnd}
          size="sm"
          label={t('table.columnRight')}
          onClick={() => change({ action: 'insert-column' })}
        />
        <IconButton
          icon={Rows2}
          size="sm"
          label={t('table.deleteRows')}
          disabled={!cells}
          onClick={() => change({ action: 'delete-rows' })}
        />
        <IconButton
          icon={Columns2}
          size="sm"
          label={t('table.deleteColumns')}
          disabled={!cells}
          onClick={() => change({ action: 'delete-columns' })}
        />
        <IconButton
          icon={TableCellsMerge}
          size="sm"
          label={t('table.merge')}
          disabled={!cells}
          onClick={() => change({ action: 'merge-cells' })}
        />
        <IconButton
          icon={TableCellsSplit}
          size="sm"
          label={t('table.split')}
          disabled={!cells}
          onClick={() => change({ action: 'split-cells' })}
        />
      </div>
      {!cells && <p className={styles.quiet}>{t('table.chooseCell')}</p>}
      {cell && (
        <>
          <ColorField
            label={t('table.cellColor')}
            color={cell.backgroundColor}
            none={t('table.noCellColor')}
            onChange={(backgroundColor) => changeCells({ backgroundColor })}
          />
          <ColorField
            label={t('table.textColor')}
            color={textColorOf(cell)}
            onChange={(textColor) => changeCells({ textColor })}
          />
          <TextFields text={textLookOfCell(cell, scale)} onChange={(look) => changeCells(cellFieldsOf(look, scale))} />
        </>
      )}
    </div>
  );
}

/**
 * The size is rounded for display only: a stored size of 15 at scale 1.25 is 18.75 and shows as
 * 19. An empty font family shows as MARKUP_FONT, and weights from BOLD upwards count as bold.
 */
function textLookOfCell(cell: TableCell, scale: number): TextLook {
  return {
    fontFamily: cell.fontFamily || MARKUP_FONT,
    fontSize: Math.round(cell.fontSize * scale),
    bold: cell.fontWeight >= BOLD,
    italic: cell.fontStyle === 'italic',
    underline: cell.underline,
    align: cell.textAlign,
  };
}

/**
 * Reverse of textLookOfCell for a partial change. The font family and the underline have the same
 * names in both types and pass through in the rest object.
 */
function cellFieldsOf(
  { bold, italic, align, fontSize, ...look }: Partial<TextLook>,
  scale: number,
): Partial<TableCell> {
  // The checks compare with undefined because false is a real value here: it turns bold or italic
  // off. Fields that were not changed add no key, so they cannot overwrite the cell. A size of 30
  // at scale 1.5 is stored as 20, without rounding.
  return {
    ...look,
    ...(fontSize !== undefined && { fontSize: fontSize / scale }),
    ...(bold !== undefined && { fontWeight: bold ? BOLD : EMPTY_CELL.fontWeight }),
    ...(italic !== undefined && { fontStyle: italic ? 'italic' : 'normal' }),
    ...(align !== undefined && { textAlign: align }),
  };
}
