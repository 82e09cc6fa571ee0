/** One canvas on one open board: what is selected, edited and moved right now, and what is drawn how. */
import { createStore } from 'zustand/vanilla';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { BoardAssets } from '../assets/boardAssets.ts';
import type { OpenBoard } from '../store/openBoard.ts';
import { createFarPictures } from './far/farPictures.ts';
import { createScene, type Scene } from './scene.ts';
import { createViewportControl } from './viewportControl.ts';

export interface Selection {
  nodes: ReadonlySet<string>;
  edges: ReadonlySet<string>;
  strokes: ReadonlySet<string>;
}

/** Things under the hand: shown at once, committed when they are let go. */
export interface Draft {
  /** Nodes and strokes that travel together. */
  moving?: { ids: ReadonlySet<string>; x: number; y: number };
  /** Nodes whose size changes with their place, on the board itself. */
  rects?: ReadonlyMap<string, Rect>;
}

export interface CanvasState {
  scene: Scene;
  selection: Selection;
  draft: Draft | null;
  /** The node whose text is being written. */
  editing: string | null;
  /** Nodes drawn whole; all others in view are drawn simply. */
  mounted: ReadonlySet<string>;
}

export const NOTHING: Selection = { nodes: new Set(), edges: new Set(), strokes: new Set() };

export interface CanvasOptions {
  board: OpenBoard;
  assets: BoardAssets;
}

export type BoardCanvasCore = ReturnType<typeof createCanvas>;

export function createCanvas({ board, assets }: CanvasOptions) {
  const viewport = createViewportControl();
  const pictures = createFarPictures(assets);
  const state = createStore<CanvasState>(() => ({
    scene: createScene(board.store.getState().content.nodes),
    selection: NOTHING,
    draft: null,
    editing: null,
    mounted: new Set(),
  }));

  const release = board.store.subscribe(({ content }, before) => {
    if (content === before.content) return;
    const { scene, selection, editing } = state.getState();
    const next = content.nodes === before.content.nodes ? scene : createScene(content.nodes, scene);
    state.setState({
      scene: next,
      selection: {
        nodes: still(selection.nodes, (id) => next.byId.has(id)),
        edges: still(selection.edges, (id) => content.edges.some((edge) => edge.id === id)),
        strokes: still(selection.strokes, (id) => content.flowStrokes.some((stroke) => stroke.id === id)),
      },
      editing: editing && next.byId.has(editing) ? editing : null,
    });
  });

  return {
    board,
    assets,
    pictures,
    viewport,
    state,
    select(selection: Partial<Selection>): void {
      state.setState({ selection: { ...NOTHING, ...selection } });
    },
    dispose(): void {
      release();
      pictures.dispose();
    },
  };
}

/** The same set while everything in it is still there. */
function still(ids: ReadonlySet<string>, isThere: (id: string) => boolean): ReadonlySet<string> {
  const kept = [...ids].filter(isThere);
  return kept.length === ids.size ? ids : new Set(kept);
}
