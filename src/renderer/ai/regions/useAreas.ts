/** The areas that the user is editing. They are kept while the window is open, even if the user leaves the page. */
import { useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { MaskTool } from '../kit/mask/MaskLayer.tsx';
import { isMaskEmpty } from '../kit/mask/maskShapes.ts';
import { limitBrush, type MaskEdit, START_BRUSH } from '../kit/mask/useMask.ts';
import { pictureKey } from '../kit/page/toolState.ts';
import { marksId } from '../kit/page/usePictureDraft.ts';
import type { ToolSession } from '../kit/page/useTool.ts';
import { type Areas, activeAreaOf, drawInArea, NO_AREAS, redoStep, replaceMarks, undoStep } from './areas.ts';

interface AreasEdit {
  areas: Areas;
  /** True if the areas have become a layer and were not changed since. */
  isDone: boolean;
}

/** Areas contain mask pictures, so only those of the latest pictures stay in memory. */
const MOST_PICTURES = 6;

/** Keyed by `areasKey`. An outline can arrive after the user has opened another picture, which must keep its own areas. */
const edits = createStore<ReadonlyMap<string, AreasEdit>>(() => new Map());

export function areasKey({ source, version }: Pick<ToolSession, 'source' | 'version'>): string {
  return marksId(pictureKey(source), version);
}

/** The areas in memory, for `usePictureDraft`. */
export const storedAreas = {
  has: (key: string) => edits.getState().has(key),
  add: (key: string, { selections, sketch, facts }: Areas) =>
    changeAreas(key, (before) => {
      const areas = replaceMarks(before, { selections, sketch }, facts);
      return before === NO_AREAS ? { ...areas, past: [] } : areas;
    }),
};

export function changeAreas(key: string, change: (areas: Areas) => Areas): void {
  const before = edits.getState();
  const others = [...before].filter(([other, { isDone }]) => other !== key && !isDone).slice(1 - MOST_PICTURES);
  const areas = change(before.get(key)?.areas ?? NO_AREAS);
  edits.setState(new Map([...others, [key, { areas, isDone: false }]]), true);
}

export function markDone(key: string): void {
  const edit = edits.getState().get(key);
  if (edit) edits.setState(new Map(edits.getState()).set(key, { ...edit, isDone: true }), true);
}

export const useIsDone = (key: string) => useStore(edits, (state) => state.get(key)?.isDone ?? false);
export const isDone = (key: string) => edits.getState().get(key)?.isDone ?? false;

/** Keeps the quality and the references for the next edit. */
export function startNextEdit(session: ToolSession): void {
  const { settings, change } = session;
  changeAreas(areasKey(session), () => NO_AREAS);
  change({ shown: null, settings: { ...settings, areas: [], wishes: '', sketchPrompt: '', atmosphere: {} } });
}

export const newAreaId = () => `area_${crypto.randomUUID()}`;

export function useAreas(key: string): Areas {
  return useStore(edits, (state) => state.get(key)?.areas ?? NO_AREAS);
}

/** Connects the mask editor to the active area. */
export function useAreaMask(key: string, areas: Areas): MaskEdit {
  const [tool, setTool] = useState<MaskTool>('brush');
  const [brush, setBrush] = useState(START_BRUSH);
  return useMemo(() => {
    const shapes = activeAreaOf(areas)?.shapes ?? [];
    return {
      shapes,
      isEmpty: isMaskEmpty(shapes),
      tool,
      brush,
      canUndo: areas.past.length > 0,
      canRedo: areas.future.length > 0,
      setTool,
      setBrush: (next) => setBrush(limitBrush(next)),
      draw: (shape) => changeAreas(key, (before) => drawInArea(before, shape, newAreaId())),
      undo: () => changeAreas(key, undoStep),
      redo: () => changeAreas(key, redoStep),
    };
  }, [key, areas, tool, brush]);
}
