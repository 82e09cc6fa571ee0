import { GripVertical, Plus } from 'lucide-react';
import { type CSSProperties, type PointerEvent, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { Size } from '../../../../shared/board/model.ts';
import type { TableCommand } from '../../../../shared/board/table/tableCommands.ts';
import { MAX_TABLE_COLUMNS, MAX_TABLE_ROWS, type TableModel } from '../../../../shared/board/table/tableModel.ts';
import { useCanvas, useCanvasState, usePointerInput } from '../../canvas/CanvasContext.ts';
import { CLICK_DISTANCE } from '../../gestures/gesture.ts';
import { beginMove } from '../../gestures/moveGesture.ts';
import type { BorderMove } from './boardTables.ts';
import styles from './TableNode.module.css';
import { edgesOf } from './tableEdges.ts';

interface TableHandlesProps {
  table: TableModel;
  size: Size;
  onChange: (command: TableCommand) => void;
  /** Adds a row or column at the end. */
  onAdd: (axis: 'row' | 'column') => void;
  /** Called when a dragged border is released. */
  onSettle: (command: BorderMove) => void;
  /** Called for a click on a border without a drag. It selects the cell there. */
  onPress: (event: PointerEvent) => void;
}

/** Borders of smaller rows and columns have no handles, because these would cover the whole cell. In window pixels. */
const SMALLEST_TRACK = 16;

/** The draggable borders of a table, and the buttons that move it and add a row or column. */
export function TableHandles({ table, size, onAdd, ...handlers }: TableHandlesProps) {
  const { t } = useTranslation('canvas');
  const zoom = useCanvasState(({ restZoom }) => restZoom);
  const bordersOf = (axis: 'row' | 'column', edges: readonly number[]) =>
    edges.slice(1, -1).flatMap((edge, index) => {
      const smaller = Math.min(edge - (edges[index] ?? 0), (edges[index + 2] ?? edge) - edge);
      return smaller * zoom < SMALLEST_TRACK ? [] : { axis, edge, index };
    });
  const borders = [
    ...bordersOf('column', edgesOf(table.columnWidths, size.width)),
    ...bordersOf('row', edgesOf(table.rowHeights, size.height)),
  ];
  return (
    <>
      <MoveButton />
      {borders.map(({ axis, edge, index }) => (
        <Border key={`${axis}:${index}`} axis={axis} border={index + 1} edge={edge} size={size} {...handlers} />
      ))}
      <TableAddButton
        axis="column"
        label={t('table.addColumn')}
        placement={{ top: 0, bottom: 0, left: '100%' }}
        disabled={table.columns >= MAX_TABLE_COLUMNS}
        onAdd={onAdd}
      />
      <TableAddButton
        axis="row"
        label={t('table.addRow')}
        placement={{ left: 0, right: 0, top: '100%' }}
        disabled={table.rows >= MAX_TABLE_ROWS}
        onAdd={onAdd}
      />
    </>
  );
}

/** While cells are selected, a drag inside the table selects other cells. */
function MoveButton() {
  const { t } = useTranslation('canvas');
  const canvas = useCanvas();
  const pointerInput = usePointerInput();
  return (
    <div
      className={styles.move}
      title={t('table.move')}
      data-own-pointer
      onPointerDown={(event) => {
        if (event.button !== 0) return;
        const point = canvas.viewport.toBoard({ x: event.clientX, y: event.clientY });
        pointerInput.startGesture(beginMove(canvas, point), event.nativeEvent);
      }}
    >
      <GripVertical strokeWidth={1.8} aria-hidden />
    </div>
  );
}

interface TableAddButtonProps {
  axis: 'row' | 'column';
  disabled?: boolean;
  label: string;
  placement: CSSProperties;
  onAdd: (axis: 'row' | 'column') => void;
}

export function TableAddButton({ axis, disabled = false, label, placement, onAdd }: TableAddButtonProps) {
  return (
    <button
      type="button"
      className={styles.add}
      style={placement}
      disabled={disabled}
      aria-label={label}
      title={label}
      data-board-table-add={axis}
      data-own-pointer
      onClick={() => onAdd(axis)}
    >
      <Plus size={14} strokeWidth={1.8} aria-hidden />
    </button>
  );
}

interface BorderProps extends Omit<TableHandlesProps, 'table' | 'onAdd'> {
  axis: 'row' | 'column';
  border: number;
  edge: number;
}

function Border({ axis, border, edge, size, onChange, onSettle, onPress }: BorderProps) {
  const { viewport } = useCanvas();
  const last = useRef<number | null>(null);
  const hasMoved = useRef(false);
  const [along, length, place] =
    axis === 'column' ? (['clientX', size.width, 'left'] as const) : (['clientY', size.height, 'top'] as const);
  const drag = (event: PointerEvent) => {
    if (last.current === null) return;
    // The mouse often moves a little during a click, which selects the cell.
    if (!hasMoved.current && Math.abs(event[along] - last.current) < CLICK_DISTANCE) return;
    const delta = (event[along] - last.current) / viewport.get().zoom / length;
    if (!delta) return;
    last.current = event[along];
    hasMoved.current = true;
    onChange({ action: `resize-${axis}`, payload: { border, delta } });
  };
  const letGo = (event: PointerEvent) => {
    if (last.current === null) return;
    last.current = null;
    if (hasMoved.current) onSettle({ action: `resize-${axis}`, payload: { border, delta: 0 } });
    else onPress(event);
  };
  return (
    <div
      className={styles.border}
      data-axis={axis}
      data-own-pointer
      style={{ [place]: edge }}
      onPointerDown={(event) => {
        if (event.button !== 0) return;
        event.currentTarget.setPointerCapture(event.pointerId);
        last.current = event[along];
        hasMoved.current = false;
      }}
      onPointerMove={drag}
      onPointerUp={letGo}
      onPointerCancel={letGo}
    />
  );
}
