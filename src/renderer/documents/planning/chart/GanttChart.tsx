/** The Gantt chart: the task list on the left and the bars on the right, in one scroll container. */
import { useElementSize } from '@mantine/hooks';
import { ChevronDown, ChevronRight } from 'lucide-react';
import { type CSSProperties, type ReactNode, type Ref, useImperativeHandle, useLayoutEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { daysBetween } from '../../../../shared/pages/planning/planningDates.ts';
import type { PlanningTask } from '../../../../shared/pages/planning/planningTask.ts';
import { taskDays } from '../../../../shared/pages/planning/taskSchedule.ts';
import { InlineName } from '../../../ui/InlineName.tsx';
import type { MenuAnchor } from '../../../ui/index.ts';
import { contextMenuHandlers, MoreButton } from '../../../ui/rowControls.tsx';
import { useToday } from '../useToday.ts';
import { barOf, type ChartRow, chartRange, chartRows, chartScale, todayX } from './chartLayout.ts';
import { GanttAssigneeCell, GanttDurationCell, GanttStartDateCell } from './GanttCells.tsx';
import styles from './GanttChart.module.css';
import { type BarDragMode, useBarDrag } from './useBarDrag.ts';

/**
 * Scrolling is a one-time action and not a state, so the parent triggers it through the ref.
 */
export interface GanttChartHandle {
  showToday: () => void;
  showTask: (taskId: string) => void;
}

/**
 * The parent owns the selection, the renaming and the open menu. The chart reports what the user
 * wants through the callbacks and shows the result when the props change.
 */
export interface GanttChartProps {
  ref?: Ref<GanttChartHandle>;
  tasks: readonly PlanningTask[];
  /**
   * Controls dragging, the handles, renaming and the menu button. The editable cells don't read
   * it, but take their permission from the page context.
   */
  canEdit: boolean;
  dayWidth: number;
  selected: string | null;
  renaming: string | null;
  menuOf: string | null;
  onSelect: (taskId: string | null) => void;
  onOpen: (taskId: string) => void;
  /**
   * Null closes the menu. Calls that open it pass the anchor as well.
   */
  onMenu: (taskId: string | null, anchor?: MenuAnchor) => void;
  onRename: (taskId: string | null) => void;
  onRenamed: (taskId: string, name: string | null) => void;
  onToggle: (task: PlanningTask) => void;
  onMove: (taskId: string, wanted: { start?: string; days?: number }) => void;
  /** Rendered below the last task. */
  footer?: ReactNode;
}

/**
 * In pixels. Bars are placed by multiplying this with the row index, while the rows of the list
 * get their height from the stylesheet. Both have to agree, or the bars drift away from their
 * tasks.
 */
export const ROW_HEIGHT = 36;

/**
 * Computes the whole layout on each render: the range of days, then the scale, the rows and the
 * bars, with x counted in pixels from the first day of the range. When that day or the zoom
 * changes, a layout effect corrects the scroll position, so that the same days stay in view.
 */
export function GanttChart(props: GanttChartProps) {
  const { ref, tasks, canEdit, dayWidth, selected, onSelect, onMove, footer } = props;
  const { t, i18n } = useTranslation('canvas');
  const scroller = useRef<HTMLDivElement>(null);
  const { ref: measured, width } = useElementSize();
  // The layout below uses `shownTasks` and not `tasks`, so that range, rows and bars agree with
  // each other during a drag.
  const { drag, shownTasks, ...pointer } = useBarDrag({ tasks, dayWidth, scroller, onMove });
  // The second argument is the number of days that fill the visible width: 1000 px at 14 px a day
  // gives 71.4, rounded up to 72. Before the first measurement, the width is 0.
  const planned = chartRange(shownTasks, Math.ceil(width / dayWidth));
  // Holds the first day of the last committed range. It is a ref because changing it must not
  // cause another render.
  const firstDay = useRef(planned.start);
  // Keep the first day during a drag. Adding days on the left would move the chart away from the pointer.
  const range = drag ? { ...planned, start: firstDay.current } : planned;
  const scale = chartScale(range, dayWidth, i18n.language);
  const rows = chartRows(shownTasks);
  const currentDay = useToday();
  const today = todayX(range, dayWidth, currentDay);
  // `y` is the middle of the row: index 2 gives 2.5 × 36 = 90, and the bar then starts half a row
  // higher, at 72.
  const bars = new Map(
    rows.map(({ task }, index) => [task.id, { ...barOf(task, range, dayWidth), y: (index + 0.5) * ROW_HEIGHT }]),
  );

  const previous = useRef({ start: range.start, dayWidth });
  // Runs before the browser paints, so the user doesn't see the chart jump and return.
  useLayoutEffect(() => {
    // Read the old values before they are overwritten. The refs are updated even without an
    // element, so the next run compares with the right range.
    const { start, dayWidth: before } = previous.current;
    previous.current = { start: range.start, dayWidth };
    firstDay.current = range.start;
    const element = scroller.current;
    if (!element) return;
    // Keeps the day at the left edge: 280 px at 14 px a day are 20 days, which is 720 px at 36.
    // This has to come before the next step, whose shift is already in the new day width.
    if (before !== dayWidth) element.scrollLeft = (element.scrollLeft / before) * dayWidth;
    // If the range now starts 7 days earlier, the content moves right by 7 days, and at 14 px a
    // day the scroll position follows by 98 px. A later start gives a negative number.
    element.scrollLeft += daysBetween(range.start, start) * dayWidth;
  }, [range.start, dayWidth]);

  // Places `x` a quarter of the width from the left edge: with x = 500 and a width of 800, the
  // chart scrolls to 300. Near the start, it stops at 0.
  const scrollTo = (x: number) => scroller.current?.scrollTo({ left: Math.max(0, x - width / 4), behavior: 'smooth' });
  // Without a dependency list, the handle is renewed on each render, so its methods use the
  // current bars and scale. A caller that has just changed the tasks has to wait for that render.
  useImperativeHandle(ref, () => ({
    // If all tasks are in the past, the end of the chart is closest to today.
    showToday: () => scrollTo(today ?? (currentDay < range.start ? 0 : scale.width)),
    // Scrolls vertically to the row and horizontally to the start of the bar. A task in a closed
    // group has neither, so nothing happens.
    showTask(taskId) {
      const bar = bars.get(taskId);
      // Do this first, because it stops a smooth scroll.
      scroller.current?.querySelector(`[data-row="${CSS.escape(taskId)}"]`)?.scrollIntoView({ block: 'nearest' });
      if (bar) scrollTo(bar.x);
    },
  }));

  return (
    <div
      ref={scroller}
      className={styles.scroller}
      data-dragging={drag?.mode}
      onPointerMove={pointer.move}
      onPointerUp={pointer.end}
      onPointerCancel={pointer.end}
    >
      <div ref={measured} className={styles.measure} />
      <div
        className={styles.sheet}
        style={{ '--chart-width': `${scale.width}px`, '--day': `${dayWidth}px` } as CSSProperties}
      >
        <div className={styles.head}>
          <div className={styles.columns} data-gantt-grid>
            <span>{t('planning.ganttColumns.name')}</span>
            <span>{t('planning.ganttColumns.assignee')}</span>
            <span>{t('planning.ganttColumns.start')}</span>
            <span>{t('planning.ganttColumns.duration')}</span>
          </div>
          <div className={styles.scale} aria-hidden>
            {(['top', 'bottom'] as const).map((line) => (
              <div key={line} className={styles[line]}>
                {scale[line].map(({ x, width: size, label, nonWorking }) => (
                  <span key={x} style={{ left: x, width: size }} data-off={nonWorking}>
                    <b>{label}</b>
                  </span>
                ))}
              </div>
            ))}
          </div>
        </div>
        <div className={styles.body}>
          <ul className={styles.grid} aria-label={t('planning.gantt')}>
            {rows.map((row) => (
              <GridRow key={row.task.id} row={row} {...props} />
            ))}
          </ul>
          <div
            className={styles.timeline}
            style={{ height: rows.length * ROW_HEIGHT }}
            onPointerDown={({ target, currentTarget }) => target === currentTarget && onSelect(null)}
          >
            {scale.shading.map(({ x, width: size }) => (
              <i key={x} className={styles.off} style={{ left: x, width: size }} />
            ))}
            {today !== null && <i className={styles.today} style={{ left: today + dayWidth / 2 }} />}
            {rows.map((row) => {
              // `bars` is built from the same rows, so the zeros only satisfy the type check.
              const { x = 0, width: size = 0, y = 0 } = bars.get(row.task.id) ?? {};
              const { id, type, color, text } = row.task;
              // Being a group comes first, so a milestone with subtasks is drawn as a group.
              // Progress and the two handles are for plain tasks, but the other kinds can still be
              // moved.
              const kind = row.isGroup ? 'group' : type === 'milestone' ? 'milestone' : 'task';
              // Selects the task even if the user can't edit. The timeline clears the selection
              // only when it is the target itself, so a press on a bar doesn't undo this.
              const begin = (mode: BarDragMode) => (event: React.PointerEvent<HTMLElement>) => {
                onSelect(id);
                if (canEdit) pointer.begin(event, id, mode);
              };
              return (
                <div key={id}>
                  {id === selected && <i className={styles.selected} style={{ top: y - ROW_HEIGHT / 2 }} />}
                  {/* biome-ignore lint/a11y/noStaticElementInteractions: the task list supports the keyboard */}
                  <div
                    className={styles.bar}
                    data-task={id}
                    data-kind={kind}
                    data-selected={id === selected || undefined}
                    style={{ left: x, top: y - ROW_HEIGHT / 2, width: size, '--bar': color } as CSSProperties}
                    title={`${text || t('planning.untitled')} · ${taskDays(row.task).start}`}
                    onPointerDown={begin('move')}
                    onDoubleClick={() => props.onOpen(id)}
                    {...contextMenuHandlers((anchor) => props.onMenu(id, anchor))}
                  >
                    <span className={styles.fill}>
                      {kind === 'task' && <i style={{ width: `${row.progress}%` }} />}
                    </span>
                    <b>{text || t('planning.untitled')}</b>
                    {canEdit && kind === 'task' && (
                      <>
                        <i className={styles.handle} data-side="start" onPointerDown={begin('start')} />
                        <i className={styles.handle} data-side="end" onPointerDown={begin('end')} />
                      </>
                    )}
                  </div>
                </div>
              );
            })}
          </div>
        </div>
        {footer && <div className={styles.footer}>{footer}</div>}
      </div>
    </div>
  );
}

/**
 * Selects on pointerdown, before a button in the row gets its click. On the name, `detail` is 0
 * for a click from the keyboard, so Enter opens the task, while a mouse click just selects and a
 * double click renames. Each level indents by 16 px: level 2 starts at 40.
 */
function GridRow({ row, ...props }: GanttChartProps & { row: ChartRow }) {
  const { t } = useTranslation('canvas');
  const { task, level, isGroup } = row;
  // For display and labels. The rename field gets `task.text` instead, or the placeholder could be
  // saved as a name.
  const name = task.text || t('planning.untitled');
  const Caret = task.open ? ChevronDown : ChevronRight;
  return (
    <li
      className={styles.row}
      data-row={task.id}
      data-selected={props.selected === task.id || undefined}
      onPointerDown={() => props.onSelect(task.id)}
      {...contextMenuHandlers((anchor) => props.onMenu(task.id, anchor))}
    >
      <span className={styles.name} style={{ paddingLeft: 8 + level * 16 }}>
        {isGroup ? (
          <button
            type="button"
            aria-expanded={task.open}
            aria-label={t(task.open ? 'planning.close' : 'planning.open', { name })}
            onClick={() => props.onToggle(task)}
          >
            <Caret size={14} strokeWidth={1.6} aria-hidden />
          </button>
        ) : (
          <i data-milestone={task.type === 'milestone' || undefined} style={{ '--bar': task.color } as CSSProperties} />
        )}
        {props.renaming === task.id ? (
          <InlineName
            name={task.text}
            label={t('planning.newNameOf', { name })}
            onDone={(text) => props.onRenamed(task.id, text)}
          />
        ) : (
          <button
            type="button"
            data-group={isGroup || undefined}
            data-entry
            title={name}
            onClick={(event) => event.detail === 0 && props.onOpen(task.id)}
            onDoubleClick={() => props.canEdit && props.onRename(task.id)}
          >
            {name}
          </button>
        )}
        {props.canEdit && (
          <MoreButton
            label={t('planning.menuOf', { name })}
            isOpen={props.menuOf === task.id}
            onOpen={(anchor) => props.onMenu(task.id, anchor)}
            onClose={() => props.onMenu(null)}
          />
        )}
      </span>
      <GanttAssigneeCell task={task} />
      <GanttStartDateCell task={task} />
      <GanttDurationCell task={task} />
    </li>
  );
}
