/** What the page of an open document works with: the document, the part of it that is shown, and the tool in the hand. */
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { Point, Size } from '../../../shared/board/model.ts';
import { findLayer, type ImageDocument, type ImageLayer } from '../../../shared/imageEditor/imageDocument.ts';
import { clampZoom, fittedView, keptInRoom, type View, ZOOM_STEP, zoomedTo } from '../canvas/view.ts';
import type { EditorDocument } from '../document/editorDocument.ts';
import type { ToolId } from '../tools/toolList.ts';
import { activateLayer } from './layerEdits.ts';
import { IDENTITY, type Matrix, transformLayers } from './transformLayer.ts';

/** Shown over the canvas while a tool is used. Paths are in pixels of the document. */
export type Draft =
  | { kind: 'outline'; path: string }
  | { kind: 'shape'; path: string; fill: string | null; stroke: string | null; strokeWidth: number }
  | { kind: 'line'; from: Point; to: Point };

export interface FreeTransform {
  layerIds: ReadonlySet<string>;
  /** Around the layers before the change. */
  box: Rect;
  matrix: Matrix;
}

export interface EditorUi {
  tool: ToolId;
  /** While a key is held, for example the space bar. */
  heldTool: ToolId | null;
  view: View;
  /** The whole document is shown, also after the window has changed its size. */
  isFitted: boolean;
  /** The size of the canvas on the screen. */
  room: Size;
  /** Brushes paint on the mask of the active layer. */
  editsMask: boolean;
  /** With the active layer, if there is one. */
  selectedIds: ReadonlySet<string>;
  draft: Draft | null;
  crop: Rect | null;
  /** For focus and extend. Whole pixels; may reach beyond the document. */
  frame: Rect | null;
  transform: FreeTransform | null;
  /** Layers that follow the pointer. */
  moving: { layerIds: ReadonlySet<string>; by: Point } | null;
  /** The text layer that is being written. */
  textId: string | null;
  /** Where a new text begins. Its layer is added with the first letter, so that a click alone leaves no undo step. */
  textStart: Point | null;
  /** The corners of a polygonal selection that is not closed yet. */
  corners: readonly Point[];
  /** Under the pointer. */
  nextCorner: Point | null;
  /** Where the clone stamp copies from. */
  cloneSource: Point | null;
  /** An AI layer that is hidden for a moment, to compare the picture without it. */
  comparedId: string | null;
  /** A worker is looking at the pixels. */
  isBusy: boolean;
}

export interface ImageEditor {
  document: EditorDocument;
  ui: StoreApi<EditorUi>;
  isReadOnly: boolean;
  doc(): ImageDocument;
  activeLayer(): ImageLayer | undefined;
  chooseTool(tool: ToolId): void;
  /** Without `adds`, the layer is the only selected one. With it, a selected layer is deselected. */
  chooseLayer(id: string | null, options?: { adds?: boolean; editsMask?: boolean }): void;
  /** The active layer becomes `activeId`. */
  chooseLayers(ids: Iterable<string>, activeId: string): void;
  /** Ends a free transform. The layers change only now. */
  endTransform(options: { isApplied: boolean }): void;
  setColors(colors: Partial<Pick<ImageDocument, 'foreground' | 'background'>>): void;
  setRoom(room: Size): void;
  setView(view: View): void;
  zoomTo(zoom: number, anchor?: Point): void;
  zoomBy(steps: number, anchor?: Point): void;
  fit(): void;
  /** Runs heavy work, one at a time. The canvas takes no input meanwhile. */
  work<Result>(run: () => Promise<Result>): Promise<Result | undefined>;
}

const FIRST_VIEW: View = { x: 0, y: 0, zoom: 1 };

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
  }));

  const editor: ImageEditor = {
    document,
    ui,
    isReadOnly,
    doc,
    activeLayer: () => findLayer(doc().layers, doc().activeLayerId),
    chooseTool(tool) {
      editor.endTransform({ isApplied: true });
      ui.setState({ tool, draft: null, crop: null, textId: null, corners: [] });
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
      // Which layer is active is no edit, so that undo doesn't stop at each click on the list.
      document.annotate((each) => (id === null || findLayer(each.layers, id) ? activateLayer(each, id) : each));
      const { selectedIds } = ui.getState();
      const next = new Set(adds ? selectedIds : []);
      if (id !== null) next.add(id);
      ui.setState({ selectedIds: next, editsMask, textId: null, comparedId: null });
    },
    chooseLayers(ids, activeId) {
      editor.chooseLayer(activeId);
      ui.setState({ selectedIds: new Set([...ids, activeId]) });
    },
    endTransform({ isApplied }) {
      const { transform } = ui.getState();
      if (!transform) return;
      ui.setState({ transform: null });
      if (isApplied && transform.matrix !== IDENTITY) {
        transformLayers(document, transform.layerIds, transform.matrix);
      }
    },
    setColors(colors) {
      document.annotate((each) => ({ ...each, ...colors }));
    },
    setRoom(room) {
      const { isFitted, view } = ui.getState();
      ui.setState({ room, view: isFitted ? fittedView(doc(), room) : keptInRoom(view, doc(), room) });
    },
    setView(view) {
      ui.setState({ view: keptInRoom(view, doc(), ui.getState().room), isFitted: false });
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

  // Undo may have removed the chosen layers, or changed the size of the document.
  document.state.subscribe(({ doc: next }, { doc: last }) => {
    if (next === last) return;
    const { selectedIds, isFitted, editsMask } = ui.getState();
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
