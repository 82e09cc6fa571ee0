/**
 * The state that the editor page shares with its tools: the document, the visible part of it, and the selected tool.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Point, Size } from '../../../shared/board/model.ts';
import {
  findLayer,
  type ImageDocument,
  type ImageLayer,
  type Matrix,
} from '../../../shared/imageEditor/imageDocument.ts';
import { clampZoom, fittedView, keptInView, type View, ZOOM_STEP, zoomedTo } from '../canvas/view.ts';
import type { EditorDocument } from '../document/editorDocument.ts';
import type { SelectedPixels } from '../document/selectedPixels.ts';
import { roundedFrame } from '../focusExtend/frame.ts';
import type { ToolId } from '../tools/toolList.ts';
import { activateLayer, cropDocument } from './layerEdits.ts';
import { checkDocumentSize } from './notices.ts';
import { applyTo, boxAfter, changeSince, IDENTITY, transformLayers } from './transformLayer.ts';
import { transformPixels } from './transformPixels.ts';

/** A preview that is drawn over the canvas while a tool is used. Paths are in document pixels. */
export type Draft =
  | { kind: 'outline'; path: string }
  | { kind: 'shape'; path: string; fill: string | null; stroke: string | null; strokeWidth: number }
  | { kind: 'line'; from: Point; to: Point };

export interface FreeTransform {
  layerIds: ReadonlySet<string>;
  /** The box around the layers before the transform. */
  box: Rect;
  matrix: Matrix;
  /** Set if only the selected pixels are transformed, instead of whole layers. */
  pixels?: SelectedPixels;
}

export interface EditorUi {
  tool: ToolId;
  /** The tool that is active while a key is held, for example the space bar. */
  heldTool: ToolId | null;
  view: View;
  /** True if the whole document is visible. It then stays fitted when the window is resized. */
  isFitted: boolean;
  /** The size of the canvas on the screen. */
  room: Size;
  /** If true, brushes paint on the mask of the active layer. */
  editsMask: boolean;
  /** The selected layers, including the active one. */
  selectedIds: ReadonlySet<string>;
  draft: Draft | null;
  crop: Rect | null;
  /** The frame for "focus and extend", in whole pixels. It can extend beyond the document. */
  frame: Rect | null;
  transform: FreeTransform | null;
  /** The layers that are being dragged. */
  moving: { layerIds: ReadonlySet<string>; by: Point } | null;
  /** The text layer that is being edited. */
  textId: string | null;
  /**
   * The position of a new text. Its layer is only created with the first letter, so that a mere click creates no undo
   * step.
   */
  textStart: Point | null;
  /** The corners of an unfinished polygonal selection. */
  corners: readonly Point[];
  /** The position of the pointer, where the next corner would be. */
  nextCorner: Point | null;
  /** The position from which the clone stamp copies. */
  cloneSource: Point | null;
  /** An AI layer that is temporarily hidden, to compare the picture without it. */
  comparedId: string | null;
  /** True while a worker is processing pixels. */
  isBusy: boolean;
  /** Set while the model for selecting objects is being prepared. `percent` is only set during its download. */
  objectModel: { percent: number | null; cancel: () => void } | null;
}

export interface ImageEditor {
  document: EditorDocument;
  ui: StoreApi<EditorUi>;
  isReadOnly: boolean;
  doc(): ImageDocument;
  activeLayer(): ImageLayer | undefined;
  chooseTool(tool: ToolId): void;
  /** Selects only this layer. With `adds`, the layer is added to the selection, or removed if it was selected. */
  chooseLayer(id: string | null, options?: { adds?: boolean; editsMask?: boolean }): void;
  /** Selects several layers and makes `activeId` the active one. */
  chooseLayers(ids: Iterable<string>, activeId: string): void;
  crop(box: Rect): void;
  /** Ends a free transform. The layers are only changed at this point. */
  endTransform(options: { isApplied: boolean }): void;
  /** Cancels a transform, crop or polygon that is not finished yet. Otherwise, undoes the last change. */
  undo(): void;
  setColors(colors: Partial<Pick<ImageDocument, 'foreground' | 'background'>>): void;
  setRoom(room: Size): void;
  setView(view: View): void;
  zoomTo(zoom: number, anchor?: Point): void;
  zoomBy(steps: number, anchor?: Point): void;
  fit(): void;
  /** Runs one heavy task at a time. The canvas is locked while it runs. */
  work<Result>(run: () => Promise<Result>): Promise<Result | undefined>;
}

const FIRST_VIEW: View = { x: 0, y: 0, zoom: 1 };

/** Returns true if undo has something to cancel, even if the document is unchanged. */
export const hasUnfinishedEdit = ({ transform, crop, corners }: EditorUi): boolean =>
  transform !== null || crop !== null || corners.length > 0;

/**
 * While a selection or a fill is being computed, commands do nothing. Otherwise, Delete would remove the whole layer, for
 * example. The canvas shows that it is busy.
 */
export function unlessBusy({ ui }: Pick<ImageEditor, 'ui'>, run: () => void): void {
  if (!ui.getState().isBusy) run();
}

export function createImageEditor(document: EditorDocument, { isReadOnly = false } = {}): ImageEditor {
  const doc = () => document.state.getState().doc;
  const { activeLayerId } = doc();
  const ui = createStore<EditorUi>(() => ({
    tool: 'move',
    heldTool: null,
    view: FIRST_VIEW,
    isFitted: true,
    room: { width: 0, height: 0 },
    editsMask: false,
    selectedIds: new Set(activeLayerId ? [activeLayerId] : []),
    draft: null,
    crop: null,
    frame: null,
    transform: null,
    moving: null,
    textId: null,
    textStart: null,
    corners: [],
    nextCorner: null,
    cloneSource: null,
    comparedId: null,
    isBusy: false,
    objectModel: null,
  }));

  const editor: ImageEditor = {
    document,
    ui,
    isReadOnly,
    doc,
    activeLayer: () => findLayer(doc().layers, doc().activeLayerId),
    chooseTool(tool) {
      editor.endTransform({ isApplied: true });
      const { crop } = ui.getState();
      // Like leaving the document, this applies what the user already sees. The crop tool itself continues with its frame.
      if (crop && tool !== 'crop') editor.crop(crop);
      ui.setState({ tool, draft: null, textId: null, corners: [] });
    },
    chooseLayer(id, { adds = false, editsMask = false } = {}) {
      const { selectedIds: chosen } = ui.getState();
      if (adds && id !== null && chosen.has(id) && chosen.size > 1) {
        const others = [...chosen].filter((other) => other !== id);
        const { activeLayerId } = doc();
        editor.chooseLayers(others, activeLayerId !== id && activeLayerId ? activeLayerId : (others.at(-1) ?? id));
        return;
      }
      editor.endTransform({ isApplied: true });
      // Activating a layer creates no undo step. Otherwise, undo would stop at each click in the layer list.
      document.annotate((each) => (id === null || findLayer(each.layers, id) ? activateLayer(each, id) : each));
      const next = new Set(adds ? chosen : []);
      if (id !== null) next.add(id);
      ui.setState({ selectedIds: next, editsMask, textId: null, comparedId: null });
    },
    chooseLayers(ids, activeId) {
      editor.chooseLayer(activeId);
      ui.setState({ selectedIds: new Set([...ids, activeId]) });
    },
    crop(box) {
      if (box.width < 1 || box.height < 1 || !checkDocumentSize(box)) return;
      unlessBusy(editor, () => {
        document.change((each) => cropDocument(each, box));
        ui.setState({ crop: null });
        editor.fit();
      });
    },
    endTransform({ isApplied }) {
      const { transform } = ui.getState();
      if (!transform) return;
      ui.setState({ transform: null });
      const { matrix, pixels, layerIds } = transform;
      if (!isApplied || matrix === IDENTITY) return;
      if (pixels) transformPixels(document, pixels, matrix);
      else transformLayers(document, layerIds, matrix);
    },
    undo() {
      const { transform, crop, corners } = ui.getState();
      if (transform) editor.endTransform({ isApplied: false });
      else if (crop) ui.setState({ crop: null });
      else if (corners.length > 0) ui.setState({ corners: corners.slice(0, -1) });
      else document.undo();
    },
    setColors(colors) {
      document.annotate((each) => ({ ...each, ...colors }));
    },
    setRoom(room) {
      const { isFitted, view } = ui.getState();
      ui.setState({ room, view: isFitted ? fittedView(doc(), room) : keptInView(view, doc(), room) });
    },
    setView(view) {
      ui.setState({ view: keptInView(view, doc(), ui.getState().room), isFitted: false });
    },
    zoomTo(zoom, anchor) {
      const { room, view } = ui.getState();
      editor.setView(zoomedTo(view, clampZoom(zoom), anchor ?? { x: room.width / 2, y: room.height / 2 }));
    },
    zoomBy(steps, anchor) {
      editor.zoomTo(ui.getState().view.zoom * ZOOM_STEP ** steps, anchor);
    },
    fit() {
      ui.setState(({ room }) => ({ isFitted: true, view: fittedView(doc(), room) }));
    },
    async work(run) {
      if (ui.getState().isBusy) return undefined;
      ui.setState({ isBusy: true });
      try {
        return await run();
      } finally {
        ui.setState({ isBusy: false });
      }
    },
  };

  // Undo may have removed selected layers or changed the size of the document.
  document.state.subscribe(({ doc: next }, { doc: last }) => {
    if (next === last) return;
    if (next.matrix !== last.matrix)
      ui.setState((now) => movedWithPicture(now, changeSince(last.matrix ?? IDENTITY, next)));
    const { selectedIds, isFitted, editsMask, textId, textStart } = ui.getState();
    // Otherwise, all letters would go to a text field that no longer exists, and shortcuts would not work.
    if (textId && !textStart && !findLayer(next.layers, textId)) ui.setState({ textId: null });
    const left = [...selectedIds].filter((id) => findLayer(next.layers, id));
    const hasActive = next.activeLayerId === null || left.includes(next.activeLayerId);
    if (left.length < selectedIds.size || !hasActive) {
      ui.setState({ selectedIds: new Set(hasActive ? left : next.activeLayerId ? [next.activeLayerId] : []) });
    }
    if (editsMask && !findLayer(next.layers, next.activeLayerId)?.mask) ui.setState({ editsMask: false });
    if (isFitted && (next.width !== last.width || next.height !== last.height)) editor.fit();
  });
  return editor;
}

/** Keeps the frames and points of unfinished edits on the same part of the picture. */
function movedWithPicture({ crop, frame, corners, cloneSource }: EditorUi, matrix: Matrix): Partial<EditorUi> {
  return {
    crop: crop && roundedFrame(boxAfter(matrix, crop)),
    frame: frame && roundedFrame(boxAfter(matrix, frame)),
    corners: corners.map((corner) => applyTo(matrix, corner)),
    nextCorner: null,
    cloneSource: cloneSource && applyTo(matrix, cloneSource),
  };
}
