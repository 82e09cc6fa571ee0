import { memo, type ReactNode } from 'react';
import type { VisibleTableCell } from '../../../../shared/board/table/tableModel.ts';
import { fontStackOf } from '../../text/textStyle.ts';
import { readableTextColorOn } from '../colors.ts';
import styles from './TableNode.module.css';

export interface DrawnCell extends VisibleTableCell {
  isSelected: boolean;
  hasEditor: boolean;
  /** The text is shown by the cell editor instead. */
  isWriting: boolean;
  isClipped: boolean;
  /** The cell is added to the table when the user types the first letter. */
  isAwaited?: boolean;
}

interface CellViewProps extends DrawnCell {
  children: ReactNode;
}

const ALIGN = new Map(Object.entries({ top: 'start', middle: 'center', bottom: 'end' }));

export const CellView = memo(function CellView(props: CellViewProps) {
  const { row, column, rowSpan, columnSpan, isSelected, isWriting, isClipped, isAwaited, children, cell } = props;
  return (
    <div
      className={styles.cell}
      data-cell={`${row}:${column}`}
      data-selected={isSelected || undefined}
      data-clipped={isClipped || undefined}
      data-writing={isWriting || undefined}
      data-awaited={isAwaited || undefined}
      style={{
        gridArea: `${row + 1} / ${column + 1} / span ${rowSpan} / span ${columnSpan}`,
        alignItems: ALIGN.get(cell.verticalAlign),
        textAlign: cell.textAlign as 'left',
        color: cell.textColor || readableTextColorOn(cell.backgroundColor),
        backgroundColor: cell.backgroundColor,
        fontFamily: fontStackOf(cell.fontFamily),
        fontSize: cell.fontSize,
        fontWeight: cell.fontWeight,
        fontStyle: cell.fontStyle,
        textDecoration: [cell.underline && 'underline', cell.linethrough && 'line-through'].filter(Boolean).join(' '),
      }}
    >
      {!isWriting && <span>{cell.text}</span>}
      {children}
    </div>
  );
});
