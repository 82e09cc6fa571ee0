/** The areas that the user is editing. They are kept while the window is open, even if the user leaves the page. */
import { useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { MaskTool } from '../kit/mask/MaskLayer.tsx';
import { isMaskEmpty } from '../kit/mask/maskShapes.ts';
import { limitBrush, type MaskEdit, START_BRUSH } from '../kit/mask/useMask.ts';
import { pictureKey } from '../kit/page/toolState.ts';
import type { ToolSession } from '../kit/page/useTool.ts';
import { type Areas, activeAreaOf, drawInArea, NO_AREAS, redoStep, undoStep } from './areas.ts';

/** Keyed by `areasKey`. An outline can arrive after the user has opened another picture, which must keep its own areas. */
const edits = createStore<ReadonlyMap<string, Areas>>(() => new Map());

export const areasKey = ({ source }: Pick<ToolSession, 'source'>) => pictureKey(source);

export function changeAreas(key: string, change: (areas: Areas) => Areas): void {
  storeAreas(key, change(areasOf(key)));
}

/** Lets the user change areas that were already sent, and send them again. */
export function reopenAreas(key: string): void {
  changeAreas(key, (areas) => ({ ...areas, jobId: null }));
}

/**
 * Remembers the run that was started with the areas. If the picture was added to the board for this, its areas move to
 * the new key: the user needs them to change the request.
 */
export function markSent(areas: Areas, jobId: string, { from, to }: { from: string; to: string }): void {
  const { photo, ...marked } = areasOf(from);
  // Another node shows the picture as it was sent, without the crop and rotation of the photo that it came from.
  const current = from === to && photo ? { ...marked, photo } : marked;
  if (from !== to) storeAreas(from, NO_AREAS);
  // Changes that were made while the run was starting are not part of it.
  const isUnchanged = (['selections', 'facts', 'sketch'] as const).every((part) => current[part] === areas[part]);
  storeAreas(to, isUnchanged ? { ...current, jobId } : current);
}

export const areasOf = (key: string) => edits.getState().get(key) ?? NO_AREAS;

function storeAreas(key: string, areas: Areas): void {
  edits.setState(new Map(edits.getState()).set(key, areas), true);
}

/** Keeps the quality and the references for the next edit. */
export function startNextEdit(session: ToolSession): void {
  const { settings, change } = session;
  changeAreas(areasKey(session), () => NO_AREAS);
  change({
    shown: null,
    settings: { ...settings, areas: [], wishes: '', sketchPrompt: '', atmosphere: {}, changedJobId: null },
  });
}

export const newAreaId = () => `area_${crypto.randomUUID()}`;

export function useAreas(key: string): Areas {
  return useStore(edits, (state) => state.get(key) ?? NO_AREAS);
}

/** Connects the mask editor to the active area. */
export function useAreaMask(key: string, areas: Areas): MaskEdit {
  const [tool, setTool] = useState<MaskTool>('brush');
  const [brush, setBrush] = useState(START_BRUSH);
  return useMemo(() => {
    const { id: areaId = null, shapes = [] } = activeAreaOf(areas) ?? {};
    return {
      shapes,
      isEmpty: isMaskEmpty(shapes),
      tool,
      brush,
      canUndo: areas.past.length > 0,
      canRedo: areas.future.length > 0,
      setTool,
      setBrush: (next) => setBrush(limitBrush(next)),
      draw: (shape) => changeAreas(key, (before) => drawInArea(before, shape, newAreaId(), areaId)),
      undo: () => changeAreas(key, undoStep),
      redo: () => changeAreas(key, redoStep),
    };
  }, [key, areas, tool, brush]);
}
