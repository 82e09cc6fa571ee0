/*
 * Shows the Gantt view of a planning and turns what the user does into updates of the plan. Edits
 * go through `change`, which takes a function from the old plan to the new one, and the result
 * comes back in `planning`. The chart reports through callbacks, while the cells get their edit
 * functions from a context that is null for read-only users. Zoom, selection, menu and dialog are
 * local state. A new task can be scrolled to only after its groups are open and the chart has
 * rendered, so that order matters.
 */
import { ChartGantt, Download } from 'lucide-react';
import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PlanningUpdate } from '../../../../shared/pages/planning/boardPlanning.ts';
import { createQuickTask, type PlanningTask } from '../../../../shared/pages/planning/planningTask.ts';
import { PLANNING_COLORS, PLANNING_TRADES } from '../../../../shared/pages/planning/planningValues.ts';
import * as edits from '../../../../shared/pages/planning/taskEdits.ts';
import { ancestorsOf, groupIdsOf, nextStart, taskDays } from '../../../../shared/pages/planning/taskSchedule.ts';
import { applyTaskEdit, insertPlanningTask, subtreeOf } from '../../../../shared/pages/planning/taskTree.ts';
import { showBoardNotice } from '../../../board/canvas/notices.ts';
import { textOf } from '../../../locales/index.ts';
import { usePrintShortcut } from '../../../platform/downloads/usePrintShortcut.ts';
import {
  ActionMenu,
  Button,
  type MenuAnchor,
  type MenuGroup,
  Message,
  PointMenu,
  SegmentedControl,
} from '../../../ui/index.ts';
import { followWorkArea, workArea } from '../../../ui/workArea.ts';
import { showDeleted } from '../deletedToast.ts';
import { useKeptLayout } from '../scheduleLayout.ts';
import { TaskDialog } from '../TaskDialog.tsx';
import { useFormDraft } from '../useFormDraft.ts';
import { checkCanEdit, type PlanningEditor } from '../usePlanning.ts';
import { chartRows } from './chartLayout.ts';
import { editListedTask } from './editListedTask.ts';
import { GanttChart, type GanttChartHandle } from './GanttChart.tsx';
import styles from './GanttPage.module.css';
import { GanttPage } from './ganttPageContext.ts';
import { printGantt } from './printGantt.ts';
import { QuickAdd, type Trade } from './QuickAdd.tsx';

/**
 * Pixels per day. A week takes 7 × 14 = 98 px at the `week` zoom.
 */
const DAY_WIDTHS = { day: 36, week: 14, month: 5 } as const;
type Zoom = keyof typeof DAY_WIDTHS;
/**
 * The order of the keys above is also the order in the zoom control.
 */
const ZOOMS = Object.keys(DAY_WIDTHS) as Zoom[];
/** The default duration of a task that was added with quick add. */
const QUICK_DAYS = 3;

export interface GanttPageProps extends PlanningEditor {
  projectName: string;
  /** Renders the tools of this view in the bar of the page. */
  bar: (tools: ReactNode) => ReactNode;
  /** The task that a link to this page refers to. */
  openIntent?: string | null;
  onOpenIntentDone?: () => void;
}

export function BoardPlanningGanttPage({
  boardId,
  planning,
  canEdit,
  onPlanningChange: change,
  projectName,
  bar,
  openIntent = null,
  onOpenIntentDone,
}: GanttPageProps) {
  const { t, i18n } = useTranslation('canvas');
  const chart = useRef<GanttChartHandle>(null);
  const [zoom, setZoom] = useState<Zoom>('week');
  // May name a task that is hidden or deleted. Use `selected` below for actions. Keeping the id
  // here brings the selection back when the group is opened again.
  const [selectedId, setSelected] = useState<string | null>(null);
  const [renaming, setRenaming] = useState<string | null>(null);
  const [menu, setMenu] = useState<{ taskId: string; anchor: MenuAnchor } | null>(null);
  // `isNew` means that the task isn't in the plan yet. It gets there when the dialog is saved, so
  // closing the dialog leaves nothing behind.
  const [editing, setEditing] = useState<{ task: PlanningTask; isNew: boolean } | null>(null);
  /** The groups that a read-only user has opened or closed. This is not saved. */
  const [toggled, setToggled] = useState<ReadonlySet<string>>(new Set());
  /**
   * The first task moves the field for new ones below the chart, also if undo brings it back. The field keeps the focus,
   * or the next task would be lost.
   */
  const [isAdding, setAdding] = useState(false);
  /** Kept here, because the field also moves when somebody else adds the first task while the user is typing. */
  const [newTask, setNewTask] = useState({ name: '' });
  // A name that the user has already typed wins over the one passed to this callback.
  useFormDraft(`${boardId} new task name`, newTask, ({ name = '' }) =>
    setNewTask((typed) => (typed.name ? typed : { name })),
  );
  useKeptLayout(newTask.name !== '');
  const { ganttTasks } = planning;
  // An id in `toggled` means the opposite of the saved state, not open or closed as such. Without
  // any, the same array is passed on and nothing that depends on it is computed again.
  const tasks = useMemo(
    () =>
      toggled.size
        ? ganttTasks.map((task) => (toggled.has(task.id) ? { ...task, open: !task.open } : task))
        : ganttTasks,
    [ganttTasks, toggled],
  );
  /** Null while the selected task is in a closed group. Otherwise, Delete would remove a task that nobody sees. */
  const selected = useMemo(
    () => chartRows(tasks).find(({ task }) => task.id === selectedId)?.task.id ?? null,
    [tasks, selectedId],
  );
  // Looks in the saved tasks, so `open` is the saved state here, even if a read-only user sees the
  // group differently.
  const taskOf = (taskId: string | null) => ganttTasks.find(({ id }) => id === taskId);
  const nameOf = (task: PlanningTask | undefined) => task?.text || t('planning.untitled');

  /** Waits until the chart contains the latest changes. */
  const showTask = (taskId: string) => setTimeout(() => chart.current?.showTask(taskId));
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs once for each new intent
  useEffect(() => {
    if (!openIntent) return;
    setSelected(openIntent);
    // The row doesn't exist while a group around it is closed, so open those first and scroll
    // afterwards.
    openGroups(ancestorsOf(ganttTasks, openIntent));
    showTask(openIntent);
    onOpenIntentDone?.();
  }, [openIntent]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new name ends when its task is deleted
  useEffect(() => {
    if (!renaming || taskOf(renaming)) return;
    setRenaming(null);
    tellDeletedByOthers();
  }, [renaming, ganttTasks]);

  // Null without edit rights, which disables the cells and turns `context?.` calls below into
  // no-ops.
  const context = useMemo(() => {
    if (!canEdit) return null;
    const edit = (taskId: string, update: PlanningUpdate) => {
      if (!editListedTask(change, { tasks: ganttTasks, taskId, update })) tellDeletedByOthers();
    };
    return {
      // Takes the parent from the plan that is being updated and not from the last render, so a
      // task that was moved in the meantime keeps its new parent. 0 stands for the top level.
      editTask: (taskId: string, patch: Partial<PlanningTask>) =>
        edit(taskId, (plan) =>
          applyTaskEdit(taskId, patch, plan.ganttTasks.find(({ id }) => id === taskId)?.parent ?? 0)(plan),
        ),
      moveTask: (taskId: string, wanted: { start?: string; days?: number }) =>
        edit(taskId, edits.moveTask(taskId, wanted)),
      groupIds: groupIdsOf(ganttTasks),
    };
  }, [canEdit, change, ganttTasks]);

  // Adds all names in one call of `change`. Each step receives the plan with the tasks before it,
  // so the start of the third task already takes the first two into account.
  function addQuickTasks(names: readonly string[], trade?: Trade): void {
    setAdding(true);
    // New tasks become siblings of the selected one, or go to the top level without a selection.
    const parent = taskOf(selected)?.parent ?? 0;
    // Colors repeat when there are more trades than colors: with 8 colors, the trade at index 9
    // would get the one at index 1.
    const color = trade && PLANNING_COLORS[PLANNING_TRADES.indexOf(trade) % PLANNING_COLORS.length];
    let newest = '';
    change((planning) =>
      names.reduce((plan, text) => {
        // Noon makes this local time. A date without a time is parsed as UTC, which is still the
        // previous day west of Greenwich.
        const start = new Date(`${nextStart(plan.ganttTasks, parent)}T12:00`);
        const task = createQuickTask({
          text,
          start,
          days: QUICK_DAYS,
          ...(trade && { trade }),
          ...(color && { color }),
        });
        newest = task.id;
        return insertPlanningTask(task, parent)(plan);
      }, planning),
    );
    // `newest` is set inside the update, so this depends on `change` running it before it returns.
    showTask(newest);
  }

  function openGroups(groupIds: readonly string[]): void {
    // Ids that match no task or an open group drop out, so callers can pass a parent without
    // checking it. If none are left, the plan isn't touched.
    const closed = new Set(groupIds.filter((id) => taskOf(id)?.open === false));
    if (closed.size === 0) return;
    const open = (task: PlanningTask) => (closed.has(task.id) ? { ...task, open: true } : task);
    // For a read-only user, this replaces earlier toggles. The ids are all saved as closed, so
    // flipping them opens them.
    if (canEdit) change((plan) => ({ ...plan, ganttTasks: plan.ganttTasks.map(open) }), 'none');
    else setToggled(closed);
  }

  // A subtask starts with its parent, other tasks at the next start on the top level. If the
  // parent is gone, today is used. The task exists only in the dialog until it is saved.
  function openNewTask(parentId: string | 0 = 0): void {
    const start = parentId
      ? taskDays(taskOf(parentId) ?? createQuickTask({ text: '', start: new Date(), days: 1 })).start
      : nextStart(ganttTasks, 0);
    const task = createQuickTask({ text: '', start: new Date(`${start}T12:00`), days: QUICK_DAYS });
    setEditing({ task: { ...task, parent: parentId }, isNew: true });
  }

  function remove(taskId: string): void {
    const name = nameOf(taskOf(taskId));
    // The subtree includes the task itself: a group with 3 subtasks gives 4 − 1 = 3.
    const subtasks = subtreeOf(ganttTasks, taskId).length - 1;
    // The message appears only if the change was accepted. The selection is cleared either way.
    if (change(edits.deleteTask(taskId))) showDeleted(name, { subtasks });
    setSelected(null);
  }

  // Returns no groups if the task has been deleted in the meantime. Milestones have no entries for
  // subtasks and levels. A top-level task has parent 0, which matches no task and so disables
  // moving it out.
  function menuGroups(taskId: string): MenuGroup[] {
    const task = taskOf(taskId);
    if (!task) return [];
    const [previous, next] = edits.neighborsOf(ganttTasks, taskId);
    const isMilestone = task.type === 'milestone';
    // The update is prepared when the menu is built, but gets the plan as it is when the entry is
    // chosen.
    const run = (update: ReturnType<typeof edits.indentTask>) => () => void change(update);
    // The task moves into the row before it. If that group is closed, the task would disappear
    // from view, so open it too.
    function indent(): void {
      change(edits.indentTask(taskId));
      if (previous) openGroups([previous.id]);
    }
    return [
      {
        entries: [
          { label: t('planning.editTask'), run: () => setEditing({ task, isNew: false }) },
          { label: t('planning.rename'), run: () => setTimeout(() => setRenaming(taskId)) },
          !isMilestone && { label: t('planning.addSubtask'), run: () => openNewTask(taskId) },
        ],
      },
      {
        entries: [
          { label: t('planning.moveUp'), disabled: !previous, run: run(edits.shiftTaskRow(taskId, 'up')) },
          { label: t('planning.moveDown'), disabled: !next, run: run(edits.shiftTaskRow(taskId, 'down')) },
          !isMilestone && {
            label: t('planning.indent'),
            disabled: !previous || previous.type === 'milestone',
            run: indent,
          },
          !isMilestone && {
            label: t('planning.outdent'),
            disabled: !taskOf(String(task.parent)),
            run: run(edits.outdentTask(taskId)),
          },
        ],
      },
      { entries: [{ label: t('planning.delete'), danger: true, run: () => remove(taskId) }] },
    ];
  }

  // Uses `tasks` and not the saved ones, so that groups a read-only user has toggled are passed on
  // as shown.
  const print = (target: 'pdf' | 'paper') =>
    void printGantt(target, { tasks, boardName: projectName, t: textOf, language: i18n.language });
  usePrintShortcut(() => print('paper'));
  const tools = (
    <>
      <Button size="sm" onClick={() => chart.current?.showToday()}>
        {t('planning.today')}
      </Button>
      <SegmentedControl
        size="xs"
        aria-label={t('planning.zoom')}
        data={ZOOMS.map((value) => ({ value, label: t(`planning.zooms.${value}`) }))}
        value={zoom}
        onChange={(value) => setZoom(value as Zoom)}
      />
      <ActionMenu
        groups={() => [
          {
            entries: [
              { label: t('planning.savePdf'), run: () => print('pdf') },
              { label: t('planning.print'), run: () => print('paper') },
            ],
          },
        ]}
      >
        <Button size="sm" icon={Download}>
          {t('planning.export')}
        </Button>
      </ActionMenu>
      {canEdit && (
        <Button size="sm" variant="primary" onClick={() => openNewTask()}>
          {t('planning.addTask')}
        </Button>
      )}
    </>
  );

  const quickAdd = canEdit && (
    <QuickAdd
      text={newTask.name}
      onType={(name) => setNewTask({ name })}
      hasFocus={isAdding}
      onFocus={setAdding}
      onAdd={addQuickTasks}
    />
  );
  return (
    <GanttPage value={context}>
      {bar(tools)}
      {tasks.length === 0 ? (
        <Message
          icon={ChartGantt}
          title={t('planning.emptyTasks')}
          detail={canEdit ? t('planning.emptyTasksDetail') : undefined}
        >
          {quickAdd}
        </Message>
      ) : (
        // biome-ignore lint/a11y/noStaticElementInteractions: handles the keys for the selected row
        <div
          ref={followChart}
          className={styles.chart}
          // Clicking a bar has to focus this element, so that it receives the keys.
          tabIndex={-1}
          onKeyDown={(event) => {
            const { target, currentTarget } = event;
            // React also reports the keys of open menus.
            const isInChart = target instanceof Element && currentTarget.contains(target);
            // In an input, Delete has to remove a character and not the task.
            if (!selected || !canEdit || !isInChart || target instanceof HTMLInputElement) return;
            // Tab leads from the last cell of a task to the next task, which isn't selected.
            if ((target.closest<HTMLElement>('[data-row]')?.dataset.row ?? selected) !== selected) return;
            if (event.key === 'Delete') remove(selected);
            else if (event.key === 'F2') setRenaming(selected);
            else return;
            // Reached after Delete and F2 only, so other keys keep their effect in the browser.
            event.preventDefault();
          }}
        >
          <GanttChart
            ref={chart}
            tasks={tasks}
            canEdit={canEdit}
            dayWidth={DAY_WIDTHS[zoom]}
            selected={selected}
            renaming={renaming}
            menuOf={menu?.taskId ?? null}
            onSelect={setSelected}
            onOpen={(taskId) => {
              // The chart also calls this for read-only users, so the right to edit is checked
              // here.
              const task = taskOf(taskId);
              if (task && canEdit) setEditing({ task, isNew: false });
            }}
            onMenu={(taskId, anchor) => setMenu(taskId && anchor && canEdit ? { taskId, anchor } : null)}
            onRename={setRenaming}
            onRenamed={(taskId, text) => {
              // Ends the renaming in any case. An empty name is dropped and the old one stays.
              setRenaming(null);
              // Otherwise, the next undo would seem to do nothing.
              if (text && text !== taskOf(taskId)?.text) context?.editTask(taskId, { text });
            }}
            onToggle={({ id, open, parent }) => {
              // Adds the id if it is missing and removes it if it is there, so toggling twice
              // restores the saved state.
              if (canEdit) change(applyTaskEdit(id, { open: !open }, parent), 'none');
              else setToggled((ids) => ids.symmetricDifference(new Set([id])));
            }}
            onMove={(taskId, wanted) => context?.moveTask(taskId, wanted)}
            footer={quickAdd}
          />
        </div>
      )}
      <PointMenu
        anchor={menu?.anchor ?? null}
        groups={() => (menu ? menuGroups(menu.taskId) : [])}
        onClose={() => setMenu(null)}
      />
      {editing && (
        <TaskDialog
          {...editing}
          boardId={boardId}
          planning={editing.isNew ? { ...planning, ganttTasks: [...ganttTasks, editing.task] } : planning}
          onClose={() => setEditing(null)}
          onSave={(form) => {
            // The right to edit can end while the dialog is open. Returning here keeps the dialog
            // and what the user has entered.
            if (!checkCanEdit(canEdit)) return;
            // `ganttTasks` is still the list from before the save and lacks a new task. That is
            // why the ancestors are looked up from the parent, which is added itself.
            const { task, isNew } = editing;
            change(isNew ? edits.addEditedTask(form, task) : edits.saveTask(form, task));
            // Otherwise, a new task in a closed group would seem to be lost.
            openGroups([form.parent, ...ancestorsOf(ganttTasks, form.parent)]);
            setEditing(null);
            setSelected(task.id);
            // An edited task gets no scrolling and no change of focus.
            if (!isNew) return;
            showTask(task.id);
            workArea.current?.focus();
          }}
          onDelete={() => {
            // `editing` keeps its value in this render, so its task can still be read after the
            // dialog is closed.
            setEditing(null);
            remove(editing.task.id);
          }}
        />
      )}
    </GanttPage>
  );
}

/**
 * Defined outside the component to stay the same function. With a new one on each render, React
 * would detach and attach the ref every time.
 */
const followChart = (chart: HTMLElement | null) => (chart ? followWorkArea(chart) : undefined);
/**
 * Shared by edits and renamings whose task is no longer in the plan.
 */
const tellDeletedByOthers = () => showBoardNotice('canvas:notices.editedTextDeleted', { type: 'warning' });
