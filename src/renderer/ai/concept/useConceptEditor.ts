/** The state of the room editor: the brief with undo and redo, the current step, and the selection. */
import { useCallback, useEffect, useMemo, useRef } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { useDebouncedSave } from '../../platform/drafts/useDebouncedSave.ts';
import { readToolState } from '../kit/page/toolState.ts';
import type { ToolSession } from '../kit/page/useTool.ts';
import { useUndoKeys } from '../retouch/useSettingsHistory.ts';
import { type ConceptBrief, readConceptBrief, recipeHasBriefContent, settingsOf } from './brief/conceptBrief.ts';
import { type EditHistory, EMPTY_HISTORY, recordHistoryEdit, stepHistory } from './furniture/editHistory.ts';
import type { Guide } from './furniture/moving.ts';
import type { Domain, SurfaceId } from './room/roomShape.ts';
import { readSavedRoom, removeSavedRoom, saveRoom, switchSavedRoom } from './savedRooms.ts';
import type { RoomView } from './scene/roomCameras.ts';
import { CONCEPT_TOOL } from './submitConcept.ts';

const STEP_IDS = ['room', 'surfaceInput', 'furniture', 'camera', 'wishes'] as const;
export type StepId = (typeof STEP_IDS)[number];

export function stepsOf(domain: Domain): readonly StepId[] {
  return domain === 'interior' ? STEP_IDS : STEP_IDS.filter((id) => id !== 'furniture');
}

export type Selection = { kind: 'furniture' | 'opening'; id: string } | { kind: 'surface'; id: SurfaceId };

interface EditorState {
  step: StepId;
  selection: Selection | null;
  /** The views that the user has selected. By default, each step has a suitable view. */
  views: Partial<Record<StepId, RoomView>>;
  history: EditHistory<ConceptBrief>;
  /** The last brief that this editor has shown or created. */
  known: ConceptBrief | null;
  /** The guide lines that are shown while furniture is dragged. */
  guides: readonly Guide[];
}

const FIRST_VIEWS: Readonly<Record<StepId, RoomView>> = {
  room: 'around',
  surfaceInput: 'camera',
  furniture: 'around',
  camera: 'camera',
  wishes: 'camera',
};

const FIRST_STATE: EditorState = {
  step: 'room',
  selection: null,
  views: {},
  history: EMPTY_HISTORY,
  known: null,
  guides: [],
};

/** The state is kept when the user leaves the page, like the settings of all tools. */
const editor = createStore<EditorState>(() => FIRST_STATE);
let isRoomRead = false;
const SAVE_DELAY_MS = 600;

export type ConceptEditor = ReturnType<typeof useConceptEditor>;

export function useConceptEditor(session: ToolSession) {
  const state = useStore(editor);
  const { step, selection, views, history, guides } = state;
  const brief = useMemo(() => readConceptBrief(session.settings), [session.settings]);
  // Pointer events arrive more often than the page renders, so the newest brief is kept in a ref.
  const scheduleSave = useDebouncedSave(CONCEPT_TOOL, SAVE_DELAY_MS);
  const newest = useRef(brief);
  newest.current = brief;
  const changeSession = useRef(session.change);
  changeSession.current = session.change;

  const apply = useCallback(
    (next: ConceptBrief) => {
      newest.current = next;
      editor.setState({ known: next });
      // A result on the page would hide the room while it is being changed. This is not necessary for the wishes, which
      // are edited beside the result.
      const hidesRoom = editor.getState().step !== 'wishes';
      const settings = settingsOf(next);
      changeSession.current({ settings, ...(hidesRoom && { shown: null }) });
      scheduleSave(() => saveRoom(settings));
    },
    [scheduleSave],
  );

  // Opening a result replaces the room, which may be the work of an hour. So this can be undone.
  useEffect(() => {
    const { known, history: before } = editor.getState();
    editor.setState({ known: brief, ...(known && { history: recordHistoryEdit(before, known, brief, null) }) });
  }, [brief]);

  useEffect(() => {
    if (isRoomRead) return;
    isRoomRead = true;
    void readSavedRoom().then((saved) => {
      if (!saved) return;
      const { settings } = readToolState(CONCEPT_TOOL);
      if (!recipeHasBriefContent(settings)) return changeSession.current({ settings: saved });
      // After a restart, the user has opened a result first.
      const replaced = readConceptBrief(saved);
      editor.setState(({ history }) => ({ history: recordHistoryEdit(history, replaced, newest.current, null) }));
    });
  }, []);

  /** Changes with the same `gesture` are undone in one step. */
  const change = useCallback(
    (changes: Partial<ConceptBrief>, gesture: string | null = null) => {
      const from = newest.current;
      const next = readConceptBrief(settingsOf({ ...from, ...changes }));
      editor.setState({ history: recordHistoryEdit(editor.getState().history, from, next, gesture) });
      apply(next);
    },
    [apply],
  );

  const travel = useCallback(
    (direction: 'undo' | 'redo') => {
      const gone = stepHistory(editor.getState().history, direction, newest.current);
      editor.setState({ history: gone.history });
      if (gone.state) apply(gone.state);
    },
    [apply],
  );
  const undo = useCallback(() => travel('undo'), [travel]);
  const redo = useCallback(() => travel('redo'), [travel]);
  useUndoKeys({ undo, redo, canUndo: history.undo.length > 0, canRedo: history.redo.length > 0 });

  return {
    brief,
    /** Returns the newest brief, also between two renders. */
    current: () => newest.current,
    change,
    undo,
    redo,
    canUndo: history.undo.length > 0,
    canRedo: history.redo.length > 0,
    step,
    selection,
    guides,
    showGuides: (next: readonly Guide[]) => editor.setState({ guides: next }),
    view: views[step] ?? FIRST_VIEWS[step],
    select: (next: Selection | null) => editor.setState({ selection: next }),
    setView: (view: RoomView) => editor.setState({ views: { ...views, [step]: view } }),
    goTo(next: StepId) {
      editor.setState({ step: next, selection: null });
      session.change({ shown: null });
    },
    /** Each domain keeps its own plan, which is restored when the user returns to it. */
    async enterDomain(domain: Domain) {
      const left = newest.current;
      if (left.domain === domain) return;
      const kept = await switchSavedRoom({ domain: left.domain, settings: settingsOf(left) }, domain);
      // This change can be undone, too.
      if (newest.current === left) change(readConceptBrief({ ...kept, domain }));
    },
    startAnew() {
      scheduleSave(removeSavedRoom);
      editor.setState(FIRST_STATE);
      const { domain } = newest.current;
      session.change({ settings: domain === 'interior' ? {} : { domain }, source: null, shown: null });
    },
  };
}
