/** One canvas on one open board: what is selected, edited and moved right now, and what is drawn how. */
import { createStore } from 'zustand/vanilla';
import { isSameValue } from '../../../shared/board/content/plainValues.ts';
import {
  type DraggingParticipant,
  type LiveDragState,
  mergeRemoteDrags,
} from '../../../shared/board/geometry/liveDrags.ts';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { SnapGuide } from '../../../shared/board/geometry/snapGuides.ts';
import type { BoardContent, BoardEnvelope, CommitResult, FlowStroke, Point } from '../../../shared/board/model.ts';
import { followTableRect } from '../../../shared/board/table/mergeTables.ts';
import { normalizeTableSelection, type TableSelection } from '../../../shared/board/table/tableModel.ts';
import type { BoardAssets } from '../assets/boardAssets.ts';
import { type AssetImportContext, snapshotAssetImportScope } from '../clipboard/assetImportScope.ts';
import type { ArrivingPicture } from '../clipboard/PastePreview.tsx';
import { type BoardFeature, combineFeatures } from '../features.ts';
import { tableOfNode } from '../nodes/table/tableOfNode.ts';
import { createCommitPaths } from '../store/commitPaths.ts';
import type { BoardEdit, OpenBoard } from '../store/openBoard.ts';
import { createFarPictures } from './far/farPictures.ts';
import { createScene, EMPTY_SCENE, type Scene } from './scene.ts';
import { createViewportControl } from './viewportControl.ts';

export interface Selection {
  nodes: ReadonlySet<string>;
  edges: ReadonlySet<string>;
  strokes: ReadonlySet<string>;
}

/** Things under the hand: shown at once, committed when they are let go. */
export interface Draft {
  /** Nodes, with what lies in them, and strokes that travel together. */
  moving?: { ids: ReadonlySet<string>; x: number; y: number };
  /** Nodes whose size changes with their place, on the board itself. */
  rects?: ReadonlyMap<string, Rect>;
  guides?: readonly SnapGuide[];
  /** The area that is being selected or drawn up. */
  area?: Rect;
  /** The line that is being drawn. */
  stroke?: FlowStroke;
  /** The edge that is being drawn from one node to the next. */
  connection?: { source: string; target: string | null; to: Point };
}

/** Why the toolbar of the selection is out of the way. */
export type ToolbarHideReason = 'gesture' | 'panning';

export interface CanvasState {
  scene: Scene;
  selection: Selection;
  draft: Draft | null;
  /** The node whose text is being written. */
  editing: string | null;
  tool: string;
  /** The chosen cells of the one selected table. `isMoved`: others have added or removed rows or columns before them. */
  cells: { nodeId: string; selection: TableSelection; isMoved?: true } | null;
  /** Nodes drawn whole; all others in view are drawn simply. */
  mounted: ReadonlySet<string>;
  /** The zoom at which the view last came to rest: pictures and small details are made for it. */
  restZoom: number;
  /** The view is being pushed or zoomed. */
  isMoving: boolean;
  /** The canvas is on the screen. */
  isShown: boolean;
  /** Pictures that are being saved and will be on the board in a moment. */
  arriving: readonly ArrivingPicture[];
  toolbarHidden: ReadonlySet<ToolbarHideReason>;
  /** Where a menu is open in the window: that of the selection, or that of the board. */
  menus: Readonly<Record<MenuKind, Point | null>>;
}

export type MenuKind = 'contextMenu' | 'canvasMenu';

export const SELECT_TOOL = 'select';
export const NOTHING: Selection = { nodes: new Set(), edges: new Set(), strokes: new Set() };

export interface CanvasOptions {
  board: OpenBoard;
  assets: BoardAssets;
  /** In the order in which their tools and actions are listed. */
  features: readonly BoardFeature[];
  /** Shows others on a shared board what the hand does before it is committed; null when it has put everything back. */
  publishDrag?: (drag: LiveDragState | null) => void;
  /** Whose pictures the board shows; without it they are the account's own. */
  assetContext?: () => AssetImportContext | null;
  /** Under which name the place where somebody looks is remembered, for boards with several canvases. */
  viewId?: string;
}

export type BoardCanvasCore = ReturnType<typeof createCanvas>;

export function createCanvas({
  board,
  assets,
  features,
  publishDrag,
  assetContext = () => null,
  viewId = board.boardId,
}: CanvasOptions) {
  const viewport = createViewportControl();
  const pictures = createFarPictures(assets);
  let participants: readonly DraggingParticipant[] = [];
  const state = createStore<CanvasState>(() => ({
    scene: sceneOf(board.store.getState().content, EMPTY_SCENE),
    selection: NOTHING,
    draft: null,
    editing: null,
    tool: SELECT_TOOL,
    cells: null,
    mounted: new Set(),
    restZoom: 1,
    isMoving: false,
    isShown: false,
    arriving: [],
    toolbarHidden: new Set(),
    menus: { contextMenu: null, canvasMenu: null },
  }));

  function sceneOf({ nodes }: BoardContent, before: Scene): Scene {
    return createScene(mergeRemoteDrags(nodes, participants), before);
  }

  const release = board.store.subscribe(({ content, editable }, before) => {
    if (!editable && before.editable) state.setState({ draft: null, editing: null });
    if (content === before.content) return;
    const { scene, selection, editing, cells } = state.getState();
    const next = content.nodes === before.content.nodes ? scene : sceneOf(content, scene);
    state.setState({
      scene: next,
      selection: {
        nodes: still(selection.nodes, (id) => next.byId.has(id)),
        edges: still(selection.edges, (id) => content.edges.some((edge) => edge.id === id)),
        strokes: still(selection.strokes, (id) => content.flowStrokes.some((stroke) => stroke.id === id)),
      },
      editing: editing && next.byId.has(editing) ? editing : null,
      cells: cells && cellsStillIn(next, cells, scene),
    });
  });

  /** A node that is written in is drawn whole at once: letters typed before its editor is there would choose tools. */
  function mountedWith(nodeId: string): ReadonlySet<string> {
    const { mounted } = state.getState();
    return mounted.has(nodeId) ? mounted : new Set([...mounted, nodeId]);
  }

  function hideToolbar(reason: ToolbarHideReason): void {
    if (state.getState().toolbarHidden.has(reason)) return;
    state.setState(({ toolbarHidden }) => ({ toolbarHidden: new Set([...toolbarHidden, reason]) }));
  }

  function clearBoardToolbarHideReasons(): void {
    if (state.getState().toolbarHidden.size) state.setState({ toolbarHidden: new Set() });
  }

  return {
    board,
    assets,
    features: combineFeatures(features),
    pictures,
    viewport,
    state,
    publishDrag,
    assetContext,
    viewId,
    /** One of several selected nodes that is pressed, and will be the only one when the hand lets go without moving it. */
    pendingSelection: { current: null as string | null },
    assetScope: () => snapshotAssetImportScope(assetContext()),
    content: (): BoardContent => board.store.getState().content,
    isEditable: (): boolean => board.store.getState().editable,

    /** For tools that edit nodes by their ids, also after a wait in which the account may have changed. */
    ...createCommitPaths({
      boardId: () => board.boardId,
      renderedBoardId: () => board.boardId,
      commitBoardMutation: board.commitBoardMutation,
    }),
    /** What a tool or an action changes, as one step of undo. */
    edit(edits: readonly BoardEdit[], undo?: BoardEnvelope['undo']): CommitResult {
      const result = board.edit(edits, undo);
      if (!result.ok) console.warn('[board-mutation] refused:', result.reason);
      return result;
    },
    select(selection: Partial<{ [Kind in keyof Selection]: Iterable<string> }>): void {
      const { nodes = [], edges = [], strokes = [] } = selection;
      const next = { nodes: new Set(nodes), edges: new Set(edges), strokes: new Set(strokes) };
      const isAlone = (nodeId: string) => next.nodes.has(nodeId) && next.nodes.size + next.strokes.size === 1;
      state.setState(({ cells }) => ({ selection: next, cells: cells && isAlone(cells.nodeId) ? cells : null }));
    },
    selectCells(nodeId: string, wanted: Partial<TableSelection>): void {
      const item = state.getState().scene.byId.get(nodeId);
      const table = item && tableOfNode(item.node);
      if (!table) return;
      const cells = { nodeId, selection: normalizeTableSelection(wanted, table) };
      state.setState({ cells, mounted: mountedWith(nodeId) });
    },
    setDraft(draft: Draft | null): void {
      state.setState({ draft });
    },
    setTool(tool: string): void {
      state.setState({ tool, editing: null });
    },
    /** Opens the text of a node, or with null closes what is open. */
    write(nodeId: string | null): void {
      const isLocked = nodeId !== null && state.getState().scene.byId.get(nodeId)?.node.data.locked === true;
      if (nodeId !== null && (isLocked || !board.store.getState().editable)) return;
      state.setState({ editing: nodeId, ...(nodeId !== null && { mounted: mountedWith(nodeId) }) });
    },
    showMenu(kind: MenuKind, place: Point | null): void {
      state.setState({ menus: { contextMenu: null, canvasMenu: null, [kind]: place } });
    },
    hideToolbar,
    /** The middle button pushes the board with every tool. */
    setMiddlePanning(isPanning: boolean): void {
      if (isPanning) hideToolbar('panning');
      else clearBoardToolbarHideReasons();
    },
    clearBoardToolbarHideReasons,
    /** The others on a shared board, with what they are dragging. */
    setParticipants(next: readonly DraggingParticipant[]): void {
      const dragsOf = (people: typeof next) =>
        people.flatMap(({ sessionId, drag }) => (drag ? [{ sessionId, drag }] : []));
      const isSame = isSameValue(dragsOf(participants), dragsOf(next));
      participants = next;
      // Mostly they only move their pointers, many times a second.
      if (isSame) return;
      state.setState(({ scene }) => ({ scene: sceneOf(board.store.getState().content, scene) }));
    },
    dispose(): void {
      release();
      pictures.dispose();
    },
  };
}

/** An undo, or somebody else, may have moved or removed their rows, or locked the table. */
function cellsStillIn(
  { byId }: Scene,
  cells: NonNullable<CanvasState['cells']>,
  { byId: before }: Scene,
): CanvasState['cells'] {
  const [node, last] = [byId.get(cells.nodeId)?.node, before.get(cells.nodeId)?.node];
  const table = node && node.data.locked !== true && tableOfNode(node);
  if (!table) return null;
  const lastTable = last && tableOfNode(last);
  const moved = lastTable && followTableRect(cells.selection, lastTable, table);
  const selection = normalizeTableSelection(moved ?? cells.selection, table);
  // What is written must not go on in another cell.
  if (selection.row !== moved?.row || selection.column !== moved.column) selection.mode = 'cell';
  return isSameValue(selection, cells.selection) ? cells : { nodeId: cells.nodeId, selection, isMoved: true };
}

/** The same set while everything in it is still there. */
function still(ids: ReadonlySet<string>, isThere: (id: string) => boolean): ReadonlySet<string> {
  const kept = [...ids].filter(isThere);
  return kept.length === ids.size ? ids : new Set(kept);
}
