/** The tools that select a part of the document. */
import type { Point } from '../../../shared/board/model.ts';
import { type Selection, selectionOutlinePath } from '../document/selection.ts';
import type { ImageEditor } from '../editor/imageEditor.ts';
import { combineSelections, isSelected, selectColor, shiftSelection } from '../selection/selections.ts';
import type { Combination } from '../selection/selectionWorker.ts';
import { draggedBox, type Gesture, type StartGesture, snappedLine, type ToolPoint } from './gesture.ts';
import { pixelsFor } from './paintTools.ts';
import { toolOptions } from './toolOptions.ts';

/** Shift adds to the selection, Alt subtracts from it, and both keys together intersect. */
export function combinationOf({ shift, alt }: Pick<ToolPoint, 'shift' | 'alt'>): Combination {
  if (shift && alt) return 'intersect';
  if (shift) return 'add';
  return alt ? 'subtract' : 'new';
}

export async function applySelection(editor: ImageEditor, next: Selection | null, by: Combination): Promise<void> {
  const { document } = editor;
  const { selection } = document.state.getState();
  if (by === 'new' || !selection) {
    if (by === 'new' || by === 'add') document.select(next);
    return;
  }
  const combined = await editor.work(() => combineSelections(editor.doc(), selection, next, by));
  if (combined !== undefined) document.select(combined);
}

function showOutline(editor: ImageEditor, selection: Selection): void {
  editor.ui.setState({ draft: { kind: 'outline', path: selectionOutlinePath(selection) } });
}

/** Dragging inside the selection moves its outline. A click there removes the selection. */
function startMovingOutline(editor: ImageEditor, start: ToolPoint): Gesture | null {
  const { selection } = editor.document.state.getState();
  if (!selection || combinationOf(start) !== 'new' || !isSelected(selection, start)) return null;
  const movedTo = (to: ToolPoint) => {
    const { x, y } = to.shift ? snappedLine(start, to) : to;
    return shiftSelection(selection, { x: Math.round(x - start.x), y: Math.round(y - start.y) });
  };
  return {
    move(points) {
      const last = points.at(-1);
      if (last) showOutline(editor, movedTo(last));
    },
    end(to, hasMoved) {
      editor.ui.setState({ draft: null });
      editor.document.select(hasMoved ? movedTo(to) : null);
    },
    cancel: () => editor.ui.setState({ draft: null }),
  };
}

function boxSelect(kind: 'rect' | 'ellipse'): StartGesture {
  return (editor, start) => {
    const moving = startMovingOutline(editor, start);
    if (moving) return moving;
    const by = combinationOf(start);
    // Shift and Alt first choose how to combine the selections. They only affect the shape after they were released
    // once.
    const boxOf = (to: ToolPoint) =>
      draggedBox(start, { ...to, shift: to.shift && !start.shift, alt: to.alt && !start.alt });
    return {
      move(points) {
        const last = points.at(-1);
        if (last) showOutline(editor, { kind, ...boxOf(last) });
      },
      async end(to, hasMoved) {
        editor.ui.setState({ draft: null });
        const box = boxOf(to);
        const isEmpty = !hasMoved || box.width === 0 || box.height === 0;
        if (!isEmpty || by === 'new') await applySelection(editor, isEmpty ? null : { kind, ...box }, by);
      },
      cancel: () => editor.ui.setState({ draft: null }),
    };
  };
}

const startLasso: StartGesture = (editor, start) => {
  const moving = startMovingOutline(editor, start);
  if (moving) return moving;
  const points: Point[] = [{ x: start.x, y: start.y }];
  const by = combinationOf(start);
  return {
    move(next) {
      points.push(...next.map(({ x, y }) => ({ x, y })));
      showOutline(editor, { kind: 'polygon', points });
    },
    async end(_, hasMoved) {
      editor.ui.setState({ draft: null });
      const isArea = hasMoved && points.length > 2;
      if (isArea || by === 'new') await applySelection(editor, isArea ? { kind: 'polygon', points } : null, by);
    },
    cancel: () => editor.ui.setState({ draft: null }),
  };
};

/** In screen pixels. A click this close to the first corner, or to the last one again, closes the polygon. */
const CLOSING_DISTANCE = 8;

/** Each click adds a corner. The keys at the first click determine how the polygon is combined with the selection. */
const startPolygon: StartGesture = (editor, start) => {
  const { corners, view } = editor.ui.getState();
  const [first] = corners;
  const moving = first ? null : startMovingOutline(editor, start);
  if (moving) return moving;
  const last = corners.at(-1);
  const cornerAt = (to: ToolPoint) => {
    const { x, y } = last && to.shift ? snappedLine(last, to) : to;
    return { x, y };
  };
  if (!first) polygonModes.set(editor, combinationOf(start));
  return {
    move(points) {
      const to = points.at(-1);
      if (to) showOutline(editor, { kind: 'polygon', points: [...corners, cornerAt(to)] });
    },
    async end(to) {
      editor.ui.setState({ draft: null });
      const isClosed = [first, last].some(
        (corner) => corner && Math.hypot(corner.x - to.x, corner.y - to.y) * view.zoom < CLOSING_DISTANCE,
      );
      if (isClosed) await closePolygon(editor);
      else editor.ui.setState({ corners: [...corners, cornerAt(to)], nextCorner: null });
    },
    cancel: () => editor.ui.setState({ draft: null }),
  };
};

const polygonModes = new WeakMap<ImageEditor, Combination>();

export async function closePolygon(editor: ImageEditor): Promise<void> {
  const { corners } = editor.ui.getState();
  editor.ui.setState({ corners: [] });
  const selection = corners.length > 2 ? ({ kind: 'polygon', points: corners } as const) : null;
  const by = polygonModes.get(editor) ?? 'new';
  if (selection || by === 'new') await applySelection(editor, selection, by);
}

const startWand: StartGesture = (editor, start): Gesture => ({
  async end() {
    const { tolerance, isContiguous, allLayers } = toolOptions.getState().wand;
    const layer = editor.activeLayer();
    const own = layer?.type === 'raster' ? ({ layerId: layer.id, field: 'canvas' } as const) : null;
    const found = await editor.work(async () =>
      selectColor(editor.doc(), await pixelsFor(editor, allLayers ? null : own), start, { tolerance, isContiguous }),
    );
    if (found !== undefined) await applySelection(editor, found, combinationOf(start));
  },
});

export const SELECT_GESTURES = {
  rectSelect: boxSelect('rect'),
  ellipseSelect: boxSelect('ellipse'),
  lasso: startLasso,
  polygonSelect: startPolygon,
  wand: startWand,
};
