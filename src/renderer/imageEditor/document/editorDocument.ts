/**
 * An open document: its layers, their pixels, the selection, and undo. Everything that changes it goes through here. All
 * coordinates are pixels of the document.
 */
import { createStore, type StoreApi } from 'zustand/vanilla';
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
  /** Rises with every finished change, also of pixels. */
  revision: number;
}

export type SurfaceTriple = readonly [layerId: string, field: SurfaceField, canvas: Canvas];

export interface ChangeOptions {
  /** Changes with the same key that follow each other quickly become one step, for example those of a slider. */
  mergeKey?: string;
  /** Left out, the selection stays. */
  selection?: Selection | null;
  /** Canvases that are new, or replace others. `undefined` removes one. */
  surfaces?: readonly (readonly [layerId: string, field: SurfaceField, canvas: Canvas | undefined])[];
}

/** `layerId` is null when layers were added, moved or changed in other ways than by painting. */
export interface PixelChange {
  layerId: string | null;
  field: SurfaceField;
  /** Null means everywhere. */
  area: Rect | null;
}

export interface EditorDocument {
  readonly state: StoreApi<EditorState>;
  readonly surfaces: SurfaceStore;
  /** For drawing the document small. */
  readonly reduced: ReducedLayers;
  /** One undo step. Nothing happens if `change` returns the same document. */
  change(change: (doc: ImageDocument) => ImageDocument, options?: ChangeOptions): void;
  /** One undo step. */
  select(selection: Selection | null): void;
  /** Null for a layer without pixels of its own, such as a text, and for a mask that does not exist. */
  startPainting(layerId: string, field?: SurfaceField, options?: PaintingOptions): Painting | null;
  /** When no stroke is being painted. Changes that come from elsewhere, such as AI results, wait for it. */
  idle(): Promise<void>;
  isPainting(): boolean;
  undo(): void;
  redo(): void;
  /** Changes what is no edit and needs no undo step, such as the active layer, in this and in all undo steps. */
  annotate(change: (doc: ImageDocument) => ImageDocument): void;
  /** Also called while a stroke is painted. Returns the function that ends it. */
  onPixels(listener: (change: PixelChange) => void): () => void;
}

/** Null if an undo step has changed more than pixels in place. */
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
  let painting: Painting | null = null;
  const waiting: (() => void)[] = [];

  const notify = (change: PixelChange) => {
    const { layerId, field, area } = change;
    const layer = layerId && field === 'canvas' ? findLayer(state.getState().doc.layers, layerId) : null;
    if (area && layer?.type === 'raster')
      reduced.refresh(layer.id, { ...area, x: area.x - layer.x, y: area.y - layer.y });
    for (const listener of listeners) listener(change);
  };

  function show(next: Pick<EditorState, 'doc' | 'selection'>): void {
    const { canUndo, canRedo } = history;
    state.setState(({ revision }) => ({ ...next, canUndo: canUndo(), canRedo: canRedo(), revision: revision + 1 }));
  }

  function add(entry: HistoryEntry, mergeKey?: string): void {
    history.add(entry, mergeKey);
    show({ doc: entry.docAfter, selection: entry.selectionAfter });
  }

  function step(direction: 'undo' | 'redo'): void {
    // Undo during a stroke would put pixels back that the stroke then records as its own.
    if (painting) return;
    const next = history.step(direction, surfaces);
    if (!next) return;
    show(next);
    const areas = paintedAreas(next.entry);
    for (const change of areas ?? [EVERYWHERE]) notify(change);
  }

  return {
    state,
    surfaces,
    reduced,
    change(change, { mergeKey, selection, surfaces: replaced = [] } = {}) {
      // The stroke would otherwise end with the document from before this change.
      painting?.commit();
      const { doc: docBefore, selection: selectionBefore } = state.getState();
      const docAfter = change(docBefore);
      const selectionAfter = selection === undefined ? selectionBefore : selection;
      if (docAfter === docBefore && selectionAfter === selectionBefore && replaced.length === 0) return;
      const swaps = replaced.map(([layerId, field, after]) => {
        const before = surfaces.get(layerId)?.[field];
        surfaces.assign(layerId, field, after);
        return { layerId, field, before, after };
      });
      add({ patches: [], swaps, docBefore, docAfter, selectionBefore, selectionAfter }, mergeKey);
      if (docAfter !== docBefore || swaps.length > 0) notify(EVERYWHERE);
    },
    select(selection) {
      this.change((same) => same, { selection });
    },
    startPainting(layerId, field = 'canvas', options = {}) {
      painting?.commit();
      const { doc: current, selection } = state.getState();
      const layer = findLayer(current.layers, layerId);
      if (!layer || (field === 'canvas' ? layer.type !== 'raster' : !layer.mask)) return null;
      const started = createPainting(
        { doc: current, layer, field, selection, surfaces, ...options },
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
    idle: () => (painting ? new Promise((resolve) => void waiting.push(resolve)) : Promise.resolve()),
    isPainting: () => painting !== null,
    undo: () => step('undo'),
    redo: () => step('redo'),
    annotate(change) {
      history.annotate(change);
      state.setState(({ doc: current }) => ({ doc: change(current) }));
    },
    onPixels(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}
