/**
 * The schedule of a project: `#/planning?id=<project>`, with `view` and, for one entry, `task` or `event`. `canvas` is the
 * board from which it was opened.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { undoOrRedo } from '../../board/keyboard/shortcuts.ts';
import { BoardParticipants } from '../../board/people/BoardParticipants.tsx';
import { BoardPlanningCalendarPage } from '../../documents/planning/calendar/CalendarPage.tsx';
import { BoardPlanningGanttPage } from '../../documents/planning/chart/GanttPage.tsx';
import { MobilePlanningView } from '../../documents/planning/phone/MobilePlanningView.tsx';
import { SegmentedChoice } from '../../documents/planning/SegmentedChoice.tsx';
import { hasOpenForm, useIsPhoneSchedule } from '../../documents/planning/scheduleLayout.ts';
import { usePlanning } from '../../documents/planning/usePlanning.ts';
import { openPage, pageLink } from '../../platform/pages/navigation.ts';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { openBoards, projects } from '../../project/index.ts';
import type { BoardSession } from '../../project/session/boardSession.ts';
import { useOpenBoard } from '../../project/session/useOpenBoard.ts';
import { canvasLists, isDeletedCanvas } from '../../project/state/canvasLists.ts';
import { findBoard } from '../../project/state/projectsState.ts';
import { leaveBoard, showBoardTab } from '../../project/tabs.ts';
import { BackLink, Opening, UndoButtons } from '../../ui/index.ts';
import { OpeningFailure } from '../board/OpeningFailure.tsx';
import { SaveConflict } from '../board/SaveConflict.tsx';
import { SaveState } from '../board/SaveState.tsx';
import styles from './PlanningPage.module.css';
import { stepPlanHistory } from './planHistory.ts';

/**
 * Radio buttons are excluded, because they keep the focus after a click, for example on another zoom. So are fields
 * without unsaved typing: there, the browser would revert the last typing in another field.
 */
const HAS_OWN_UNDO = 'input:not([type="radio"], [data-unchanged]), textarea, [role="dialog"]';

/** How often the page checks whether the user has finished typing. */
const LOOK_AGAIN_MS = 500;

export default function PlanningPage({ params }: PageProps) {
  const { id = '' } = params;
  useTranslation(['common', 'project', 'canvas', 'pages']);
  // All boards of a project share one schedule, so open any of them.
  const [next, setNext] = useState<BoardPlace | null>(null);
  const opening = useOpenBoard(id, next?.boardId === id ? next.canvasId : null);
  const isListed = useStore(projects.store, (state) => findBoard(state.projects, id) !== null);
  useEffect(() => {
    if (isListed) showBoardTab(id);
  }, [id, isListed]);
  useEffect(() => () => leaveBoard(id), [id]);

  if (opening.status === 'opening') return <Opening />;
  if (opening.status === 'failed') return <OpeningFailure failure={opening} />;
  return <Planning key={opening.session.canvasId} session={opening.session} params={params} onDeleted={setNext} />;
}

type BoardPlace = Pick<BoardSession, 'boardId' | 'canvasId'>;

/**
 * Continues with another board of the project if this one is deleted on another computer. That board also takes over the
 * unsynced edits of the schedule, but not those of a shared board: there, the user decides what happens to them.
 */
function useNextBoard(session: BoardSession, open: (place: BoardPlace) => void): void {
  const { boardId } = session;
  const isDeleted = useStore(session.saving, ({ status }) => status === 'deleted-elsewhere');
  const canvasId = useStore(canvasLists, (lists) =>
    isDeletedCanvas(session) ? memberOf(lists, boardId)?.[0]?.id : undefined,
  );
  useEffect(() => {
    if (isDeleted) void openBoards.readCanvases(boardId);
  }, [isDeleted, boardId]);
  useEffect(() => {
    if (!isDeleted || !canvasId) return;
    // Opening the other board would discard what the user is typing.
    const isTyping = () => hasOpenForm() || Boolean(document.activeElement?.closest(HAS_OWN_UNDO));
    const leave = async () => {
      if (isTyping() || (session.people && session.unsyncedEdits())) return;
      // The other board takes over what is saved on this computer.
      if ((await session.saveLocally()) && !isTyping()) open({ boardId, canvasId });
    };
    const timer = setInterval(() => void leave(), LOOK_AGAIN_MS);
    return () => clearInterval(timer);
  }, [isDeleted, canvasId, boardId, session, open]);
}

interface PlanningProps {
  session: BoardSession;
  params: PageProps['params'];
  onDeleted: (next: BoardPlace) => void;
}

function Planning({ session, params, onDeleted }: PlanningProps) {
  useNextBoard(session, onDeleted);
  const { t } = useTranslation(['canvas', 'common', 'pages']);
  const { boardId, board } = session;
  const isPhone = useIsPhoneSchedule();
  const editor = usePlanning(board);
  const { canUndoPlanning, canRedoPlanning } = useStore(board.store);
  const name =
    useStore(projects.store, (state) => findBoard(state.projects, boardId)?.board.name) ?? session.projectName();
  const place = { id: boardId, ...(params.canvas && { canvas: params.canvas }) };
  const view = params.view === 'calendar' ? 'calendar' : 'gantt';
  useEffect(() => session.show(), [session]);
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const isElsewhere = event.target instanceof Element && event.target.closest(HAS_OWN_UNDO);
      const step = undoOrRedo(event);
      if (isElsewhere || !step) return;
      stepPlanHistory(board, step);
      event.preventDefault();
      event.stopPropagation();
    };
    // The fields of the chart keep their keys to themselves.
    addEventListener('keydown', onKeyDown, { capture: true });
    return () => removeEventListener('keydown', onKeyDown, { capture: true });
  }, [board]);

  const show = (next: 'gantt' | 'calendar', more: Record<string, string> = {}) =>
    openPage('planning', { ...place, view: next, ...more });
  const forgetEntry = () => history.replaceState(history.state, '', pageLink('planning', { ...place, view }));
  const back = {
    href: pageLink(params.canvas ? 'board' : 'project', place),
    label: t(params.canvas ? 'pages:backToBoard' : 'pages:backToProject'),
  };
  const state = (
    <>
      {editor.canEdit && (
        <span className={styles.history}>
          <UndoButtons
            size="sm"
            canUndo={canUndoPlanning}
            canRedo={canRedoPlanning}
            undo={() => stepPlanHistory(board, 'undo')}
            redo={() => stepPlanHistory(board, 'redo')}
          />
        </span>
      )}
      <SaveState session={session} />
    </>
  );
  const bar = (tools: ReactNode) => (
    <header className={styles.bar}>
      <BackLink {...back} />
      <h1 title={name}>{name}</h1>
      <SegmentedChoice
        label={t('planning.view')}
        value={view}
        options={[
          { value: 'gantt', label: t('planning.gantt') },
          { value: 'calendar', label: t('planning.calendar') },
        ]}
        onChange={show}
      />
      {state}
      <span className={styles.tools}>
        {session.people && <BoardParticipants people={session.people} />}
        {tools}
      </span>
    </header>
  );
  if (isPhone) {
    return (
      <div className={styles.page}>
        <header className={styles.bar}>
          <h1 title={name}>{name}</h1>
          {state}
        </header>
        <SaveConflict session={session} />
        <MobilePlanningView
          {...editor}
          onUndo={() => stepPlanHistory(board, 'undo')}
          initial={{ kind: view === 'calendar' ? 'event' : 'task', id: params.task ?? params.event ?? null }}
        />
      </div>
    );
  }
  return (
    <div className={styles.page}>
      <div className={styles.conflict}>
        <SaveConflict session={session} />
      </div>
      {view === 'gantt' ? (
        <BoardPlanningGanttPage
          {...editor}
          projectName={name}
          bar={bar}
          openIntent={params.task ?? null}
          onOpenIntentDone={forgetEntry}
        />
      ) : (
        <BoardPlanningCalendarPage
          {...editor}
          bar={bar}
          openIntent={params.event ?? null}
          onOpenIntentDone={forgetEntry}
          onShowTask={(task) => show('gantt', { task })}
        />
      )}
    </div>
  );
}
