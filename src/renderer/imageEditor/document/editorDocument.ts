/**
 * An open document with its layers, pixels, selection and undo history. All changes go through this object. All
 * coordinates are document pixels.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
import { type CancelableInserts, createCancelableInserts } from '../../../shared/async/cancelableInserts.ts';
import { isSameValue } from '../../../shared/board/content/plainValues.ts';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import { findLayer, type ImageDocument } from '../../../shared/imageEditor/imageDocument.ts';
import { createHistory, type HistoryEntry } from './history.ts';
import { createPainting, type Painting, type PaintingOptions } from './painting.ts';
import { createReducedLayers, type ReducedLayers } from './reducedLayers.ts';
import type { Selection } from './selection.ts';
import { type Canvas, createSurfaceStore, type SurfaceField, type SurfaceStore } from './surfaces.ts';

export interface EditorState {
  doc: ImageDocument;
  selection: Selection | null;
  canUndo: boolean;
  canRedo: boolean;
  /** Increases with every finished change, including pixel changes. The selection is not part of the saved document. */
  revision: number;
}

export type SurfaceTriple = readonly [layerId: string, field: SurfaceField, canvas: Canvas];

export interface ChangeOptions {
  /** Quick successive changes with the same key are combined into one undo step, for example those of a slider. */
  mergeKey?: string;
  /** The user can still redo earlier steps. Use it for AI results, which arrive at any time. */
  keepsRedo?: boolean;
  /** If undefined, the selection stays, unless the document was cropped, resized or rotated. */
  selection?: Selection | null;
  /** New canvases, or canvases that replace others. `undefined` removes a canvas. */
  surfaces?: readonly (readonly [layerId: string, field: SurfaceField, canvas: Canvas | undefined])[];
}

/** `layerId` is null if layers were added, moved or changed in another way than by painting. */
export interface PixelChange {
  layerId: string | null;
  field: SurfaceField;
  /** The changed area, or null if everything may have changed. */
  area: Rect | null;
}

export interface EditorDocument {
  readonly state: StoreApi<EditorState>;
  readonly surfaces: SurfaceStore;
  /** Smaller copies of the layers, for drawing the document at a small size. */
  readonly reduced: ReducedLayers;
  /** Changes the document in one undo step. If `change` returns the same document, nothing happens. */
  change(change: (doc: ImageDocument) => ImageDocument, options?: ChangeOptions): void;
  /** Changes the selection in one undo step. */
  select(selection: Selection | null): void;
  /** Returns null for a layer without its own pixels, such as a text, and for a mask that does not exist. */
  startPainting(layerId: string, field?: SurfaceField, options?: PaintingOptions): Painting | null;
  /**
   * Resolves when no stroke is in progress and no expected change is being computed. Saves wait for this, and so do changes
   * from other sources, such as AI results.
   */
  idle(): Promise<void>;
  /** Call it with a change that the user has made, but that is still being computed. Otherwise, the next save would lack it. */
  expectChange(change: Promise<unknown>): void;
  isPainting(): boolean;
  /** Identifies the latest change to the pixels of a layer that was not undone. */
  lastPainted(layerId: string): symbol | undefined;
  /** Photos that are being read, and are added as layers afterwards. Undo cancels them. */
  readonly inserts: CancelableInserts;
  undo(): void;
  redo(): void;
  /**
   * Changes data that needs no undo step, such as the active layer. The change applies to the current document and to
   * all undo steps.
   */
  annotate(change: (doc: ImageDocument) => ImageDocument): void;
  /**
   * Shows another version of the document, which somebody else has saved. The undo history is cleared, because its steps
   * would bring back the old version.
   */
  replace(doc: ImageDocument, canvases: Iterable<SurfaceTriple>): void;
  /** Adds a listener that is also called during a stroke. Returns the function that removes it. */
  onPixels(listener: (change: PixelChange) => void): () => void;
}

function changesDocument({ patches, swaps, docBefore, docAfter }: HistoryEntry): boolean {
  return patches.length > 0 || swaps.length > 0 || docBefore !== docAfter;
}

/** Returns the painted areas of an undo step, or null if it also changed layers or replaced canvases. */
function paintedAreas({ patches, swaps, docBefore, docAfter }: HistoryEntry): PixelChange[] | null {
  if (swaps.length > 0 || docBefore.layers !== docAfter.layers) return null;
  return patches.flatMap(({ layerId, field, rect }) => {
    const layer = findLayer(docAfter.layers, layerId);
    const { x = 0, y = 0 } = (field === 'maskCanvas' ? layer?.mask : (layer as Partial<Rect> | undefined)) ?? {};
    return { layerId, field, area: { ...rect, x: rect.x + x, y: rect.y + y } };
  });
}

const EVERYWHERE: PixelChange = { layerId: null, field: 'canvas', area: null };

export function createEditorDocument(doc: ImageDocument, canvases: Iterable<SurfaceTriple> = []): EditorDocument {
  const surfaces = createSurfaceStore();
  for (const [layerId, field, canvas] of canvases) surfaces.assign(layerId, field, canvas);
  const reduced = createReducedLayers(surfaces);
  const history = createHistory();
  const listeners = new Set<(change: PixelChange) => void>();
  const state = createStore<EditorState>(() => ({
    doc,
    selection: null,
    canUndo: false,
    canRedo: false,
    revision: 0,
  }));
  const inserts = createCancelableInserts(history.latest);
  let painting: Painting | null = null;
  const waiting: (() => void)[] = [];
  const expected = new Set<Promise<unknown>>();

  const notify = (change: PixelChange) => {
    const { layerId, field, area } = change;
    const layer = layerId && field === 'canvas' ? findLayer(state.getState().doc.layers, layerId) : null;
    if (area && layer?.type === 'raster')
      reduced.refresh(layer.id, { ...area, x: area.x - layer.x, y: area.y - layer.y });
    for (const listener of listeners) listener(change);
  };

  function show(next: Pick<EditorState, 'doc' | 'selection'>, isEdited = true): void {
    const { canUndo, canRedo } = history;
    const { revision } = state.getState();
    state.setState({ ...next, canUndo: canUndo(), canRedo: canRedo(), revision: revision + Number(isEdited) });
  }

  function add(...added: Parameters<typeof history.add>): void {
    const [entry] = added;
    history.add(...added);
    show({ doc: entry.docAfter, selection: entry.selectionAfter }, changesDocument(entry));
  }

  function step(direction: 'undo' | 'redo'): void {
    // Undo is disabled during a stroke. It would restore pixels that the stroke then records as its own.
    if (painting) return;
    const next = history.step(direction, surfaces);
    if (!next) return;
    show(next, changesDocument(next.entry));
    const areas = paintedAreas(next.entry);
    for (const change of areas ?? [EVERYWHERE]) notify(change);
  }

  return {
    state,
    surfaces,
    reduced,
    change(change, { mergeKey, keepsRedo, selection, surfaces: replaced = [] } = {}) {
      // Finish the stroke first. Otherwise, it would later restore the document from before this change.
      painting?.commit();
      const { doc: docBefore, selection: selectionBefore } = state.getState();
      const docAfter = change(docBefore);
      const selectionAfter =
        selection === undefined && hasSameFrame(docBefore, docAfter) ? selectionBefore : (selection ?? null);
      if (docAfter === docBefore && selectionAfter === selectionBefore && replaced.length === 0) return;
      const swaps = replaced.map(([layerId, field, after]) => {
        const before = surfaces.get(layerId)?.[field];
        surfaces.assign(layerId, field, after);
        return { layerId, field, before, after };
      });
      const entry = { patches: [], swaps, docBefore, docAfter, selectionBefore, selectionAfter };
      add(entry, { mergeKey, changeUndone: keepsRedo ? change : undefined });
      if (docAfter !== docBefore || swaps.length > 0) notify(EVERYWHERE);
    },
    select(selection) {
      this.change((same) => same, { selection });
    },
    startPainting(layerId, field = 'canvas', options = {}) {
      painting?.commit();
      const { doc: docBefore, selection } = state.getState();
      const current = options.addLayer?.(docBefore) ?? docBefore;
      const layer = findLayer(current.layers, layerId);
      if (!layer || (field === 'canvas' ? layer.type !== 'raster' : !layer.mask)) return null;
      const started = createPainting(
        { docBefore, doc: current, layer, field, selection, surfaces, ...options },
        {
          onPixels: notify,
          onGrow(grown) {
            state.setState({ doc: grown });
            notify(EVERYWHERE);
          },
          onEnd(entry) {
            painting = null;
            if (entry) add(entry);
            for (const resolve of waiting.splice(0)) resolve();
          },
        },
      );
      painting = started;
      return started;
    },
    async idle() {
      while (painting || expected.size > 0) {
        if (painting) await new Promise<void>((resolve) => void waiting.push(resolve));
        else await Promise.allSettled(expected);
      }
    },
    expectChange(change) {
      expected.add(change);
      // An error must stay unhandled, because the window logs only those.
      void change.finally(() => expected.delete(change));
    },
    isPainting: () => painting !== null,
    lastPainted: history.lastPainted,
    inserts,
    undo() {
      if (painting || !inserts.cancelLatest()) step('undo');
    },
    redo: () => step('redo'),
    annotate(change) {
      history.annotate(change);
      state.setState(({ doc: current }) => ({ doc: change(current) }));
    },
    replace(next, canvases) {
      // The entries are kept: their version numbers must go on, because other modules cache pixels by version.
      for (const layerId of surfaces.surfaces.keys())
        for (const field of ['canvas', 'maskCanvas'] as const) surfaces.assign(layerId, field, undefined);
      for (const [layerId, field, canvas] of canvases) surfaces.assign(layerId, field, canvas);
      history.clear();
      const { doc: before, selection } = state.getState();
      const { activeLayerId, foreground, background } = before;
      const active = findLayer(next.layers, activeLayerId) ? { activeLayerId } : {};
      show({
        doc: { ...next, foreground, background, ...active },
        selection: hasSameFrame(before, next) ? selection : null,
      });
      notify(EVERYWHERE);
    },
    onPixels(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

function hasSameFrame(first: ImageDocument, second: ImageDocument): boolean {
  const isSameSize = first.width === second.width && first.height === second.height;
  return isSameSize && isSameValue(first.matrix, second.matrix);
}
