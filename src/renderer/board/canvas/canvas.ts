/** The state of one canvas on an open board: selection, editing, unfinished gestures, and how each node is rendered. */
import { createStore } from 'zustand/vanilla';
import { isSameValue } from '../../../shared/board/content/plainValues.ts';
import {
  type DraggingParticipant,
  type LiveDragState,
  mergeRemoteDrags,
} from '../../../shared/board/geometry/liveDrags.ts';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { SnapGuide } from '../../../shared/board/geometry/snapGuides.ts';
import type {
  BoardContent,
  BoardEnvelope,
  BoardNode,
  CommitResult,
  FlowStroke,
  Point,
} from '../../../shared/board/model.ts';
import { followTableRect } from '../../../shared/board/table/mergeTables.ts';
import { awaitedCell, hasText, isRowAwaited } from '../../../shared/board/table/tableCommands.ts';
import {
  normalizeTableSelection,
  type TableModel,
  type TableSelection,
} from '../../../shared/board/table/tableModel.ts';
import type { BoardAssets } from '../assets/boardAssets.ts';
import { type AssetImportContext, snapshotAssetImportScope } from '../clipboard/assetImportScope.ts';
import type { ArrivingPicture } from '../clipboard/PastePreview.tsx';
import { type BoardFeature, combineFeatures } from '../features.ts';
import { tableOfNode } from '../nodes/table/tableOfNode.ts';
import { createCommitPaths } from '../store/commitPaths.ts';
import type { BoardEdit, OpenBoard } from '../store/openBoard.ts';
import { createFarPictures } from './far/farPictures.ts';
import { createScene, EMPTY_SCENE, type Scene, withReplacements } from './scene.ts';
import { createViewportControl } from './viewportControl.ts';

export interface Selection {
  nodes: ReadonlySet<string>;
  edges: ReadonlySet<string>;
  strokes: ReadonlySet<string>;
}

type NewSelection = Partial<{ [Kind in keyof Selection]: Iterable<string> }>;

/** The preview of an unfinished gesture. It is committed when the pointer is released. */
export interface Draft {
  /** The offset of nodes, including frame content, and of strokes that are being dragged. */
  moving?: { ids: ReadonlySet<string>; x: number; y: number };
  /** New bounds, in board coordinates, of nodes that are being resized. */
  rects?: ReadonlyMap<string, Rect>;
  /** The strokes that are being scaled with these nodes, by id. */
  strokes?: ReadonlyMap<string, FlowStroke>;
  guides?: readonly SnapGuide[];
  /** The selection rectangle, or the area of a new node. */
  area?: Rect;
  /** The stroke that is being drawn. */
  stroke?: FlowStroke;
  /** The line or arrow that is being drawn. Its position is in board coordinates. */
  line?: BoardNode;
  /** The edge that is being drawn between two nodes. */
  connection?: { source: string; target: string };
}

/** Reasons for hiding the selection toolbar. */
export type ToolbarHideReason = 'gesture' | 'panning';

export interface CanvasState {
  scene: Scene;
  selection: Selection;
  draft: Draft | null;
  /** The id of the node whose text is being edited. */
  editing: string | null;
  /** The id of a shape that was just drawn. Letters go into its text, all other keys go to the board. */
  awaitingText: string | null;
  tool: string;
  /**
   * The selected cells of the only selected table. `isMoved` is set when another user inserted or deleted rows or
   * columns before them.
   */
  cells: { nodeId: string; selection: TableSelection; isMoved?: true } | null;
  /** The ids of nodes that are rendered as React elements. All other visible nodes are painted by the far view. */
  mounted: ReadonlySet<string>;
  /** The zoom when the view last stopped moving. Images and small details are rendered for it. */
  restZoom: number;
  /** True while the view pans or zooms. */
  isMoving: boolean;
  /** True while the canvas is visible on the screen. */
  isShown: boolean;
  /** Images that are being saved and are not on the board yet. */
  arriving: readonly ArrivingPicture[];
  toolbarHidden: ReadonlySet<ToolbarHideReason>;
  /** The window position of each open menu, or null if it is closed. */
  menus: Readonly<Record<MenuKind, Point | null>>;
}

export type MenuKind = 'contextMenu' | 'canvasMenu';

export const SELECT_TOOL = 'select';
export const NOTHING: Selection = { nodes: new Set(), edges: new Set(), strokes: new Set() };

export interface CanvasOptions {
  board: OpenBoard;
  assets: BoardAssets;
  /** The order decides how their tools and actions are listed. */
  features: readonly BoardFeature[];
  /** Shows other users an unfinished drag. Called with null when the drag was canceled. */
  publishDrag?: (drag: LiveDragState | null) => void;
  /** Returns who owns the images on the board. Without it, they belong to the signed-in account. */
  assetContext?: () => AssetImportContext | null;
  /** Exported files are named after the project. */
  projectName?: () => string;
  /** The key under which the scroll position is saved, for boards that have several canvases. */
  viewId?: string;
  /** False if the tools stay at the side in narrow windows. */
  hasPhoneBar?: boolean;
  /** Fills the window when the board is shown for the first time, instead of leaving space around the content. */
  fillsWindow?: boolean;
}

export type BoardCanvasCore = ReturnType<typeof createCanvas>;

/** Returns whether a text or a table cell is open. False while a cell is only selected. */
export function isTextOpen({ editing, cells }: Pick<CanvasState, 'editing' | 'cells'>): boolean {
  return editing !== null || cells?.selection.mode === 'editing';
}

export function createCanvas({
  board,
  assets,
  features,
  publishDrag,
  assetContext = () => null,
  projectName = () => '',
  viewId = board.boardId,
  hasPhoneBar = true,
  fillsWindow = false,
}: CanvasOptions) {
  const viewport = createViewportControl(undefined, { hasPhoneBar });
  const pictures = createFarPictures(assets);
  const isGestureRunning = { current: false };
  /** The ids that `selectAdded` has selected. */
  let lastAdded = '';
  let participants: readonly DraggingParticipant[] = [];
  const state = createStore<CanvasState>(() => ({
    scene: sceneOf(board.store.getState().content, EMPTY_SCENE),
    selection: NOTHING,
    draft: null,
    editing: null,
    awaitingText: null,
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

  /** The cells that were selected before the user added rows or columns, by the earlier size of the table. */
  const cellsBefore = new Map<string, TableSelection>();
  const release = board.store.subscribe(({ content, editable }, before) => {
    // Also leave the table cell: its text would be refused, but stay visible in the field as if it were saved.
    if (!editable && before.editable) {
      state.setState({ draft: null, editing: null, awaitingText: null, cells: null });
    }
    if (content === before.content) return;
    const { scene, selection, editing, awaitingText, cells } = state.getState();
    const next = content.nodes === before.content.nodes ? scene : sceneOf(content, scene);
    // Another user may have deleted or locked the node while its text was being edited.
    const isWritable = (nodeId: string) => next.byId.has(nodeId) && next.byId.get(nodeId)?.node.data.locked !== true;
    state.setState({
      scene: next,
      selection: {
        nodes: withoutMissing(withReplacements(selection.nodes, next), next.byId),
        edges: selection.edges.size ? withoutMissing(selection.edges, idSetOf(content.edges)) : selection.edges,
        strokes: selection.strokes.size
          ? withoutMissing(selection.strokes, idSetOf(content.flowStrokes))
          : selection.strokes,
      },
      editing: editing && isWritable(editing) ? editing : null,
      awaitingText: awaitingText && isWritable(awaitingText) ? awaitingText : null,
      cells:
        cells && updatedCellSelection(next, cells, { before: scene, isOwnChange: board.isOwnChange(), cellsBefore }),
    });
  });

  /**
   * Mounts a node immediately when its text is edited. Until the editor exists, typed letters would act as shortcuts.
   */
  function mountedWith(nodeId: string): ReadonlySet<string> {
    const { mounted } = state.getState();
    return mounted.has(nodeId) ? mounted : new Set([...mounted, nodeId]);
  }

  function select(selection: NewSelection): void {
    const { nodes = [], edges = [], strokes = [] } = selection;
    const next = { nodes: new Set(nodes), edges: new Set(edges), strokes: new Set(strokes) };
    const isAlone = (nodeId: string) => next.nodes.has(nodeId) && next.nodes.size + next.strokes.size === 1;
    state.setState(({ editing, cells, awaitingText }) => ({
      selection: next,
      // The next keys are for the new selection, and must not change a text that was left open.
      editing: editing && next.nodes.has(editing) ? editing : null,
      cells: cells && isAlone(cells.nodeId) ? cells : null,
      awaitingText: awaitingText && isAlone(awaitingText) ? awaitingText : null,
    }));
  }

  function selectedIds(): string {
    const { nodes, edges, strokes } = state.getState().selection;
    return [...nodes, ...edges, ...strokes].join();
  }

  function hideToolbar(reason: ToolbarHideReason): void {
    if (state.getState().toolbarHidden.has(reason)) return;
    state.setState(({ toolbarHidden }) => ({ toolbarHidden: new Set([...toolbarHidden, reason]) }));
  }

  function clearBoardToolbarHideReasons(): void {
    if (state.getState().toolbarHidden.size) state.setState({ toolbarHidden: new Set() });
  }

  /**
   * Returns whether the user is dragging or typing. The view must not move then: the dragged items would jump to another
   * place, and the text would leave the window.
   */
  function isBusy(): boolean {
    return isGestureRunning.current || isTextOpen(state.getState());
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
    projectName,
    viewId,
    fillsWindow,
    /**
     * The pressed node of a multiple selection. It becomes the only selected node if the pointer is released without a
     * drag.
     */
    pendingSelection: { current: null as string | null },
    /** True from the press of a gesture to its end. */
    isGestureRunning,
    assetScope: () => snapshotAssetImportScope(assetContext()),
    content: (): BoardContent => board.store.getState().content,
    /**
     * The scene without the unfinished drags of other users, which `state` shows. Calculate new positions from it. Otherwise,
     * an edit would save half of a drag, and its end would move the nodes too far.
     */
    storedScene: (): Scene => createScene(board.store.getState().content.nodes, state.getState().scene),
    isEditable: (): boolean => board.store.getState().editable,

    /** Commits edits by node id. Tools use it after async work, when the signed-in account may have changed. */
    ...createCommitPaths({
      boardId: () => board.boardId,
      renderedBoardId: () => board.boardId,
      commitBoardMutation: board.commitBoardMutation,
    }),
    /** Commits the edits of a tool or an action as one undo step. */
    edit(edits: readonly BoardEdit[], undo?: BoardEnvelope['undo']): CommitResult {
      const result = board.edit(edits, undo);
      if (!result.ok) console.warn('[board-mutation] refused:', result.reason);
      return result;
    },
    select,
    /**
     * Selects what was added after a wait. While the user is typing, the selection stays: the next letters would be lost or
     * used as shortcuts. The same applies if the user has selected something else since `selectedBefore`, the result of
     * `selectedIds` before the wait: the next arrow key or Delete is meant for that. Of several pastes in a row, the last one
     * is selected.
     */
    selectAdded(selection: NewSelection, selectedBefore = selectedIds()): void {
      if (isTextOpen(state.getState()) || ![selectedBefore, lastAdded].includes(selectedIds())) return;
      select(selection);
      lastAdded = selectedIds();
    },
    selectedIds,
    isBusy,
    /** Scrolls to what was added after a wait, unless the user is busy. */
    showAdded(area: Rect, margin?: number): void {
      if (!isBusy()) viewport.show(area, margin);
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
      const isDrawing = tool !== SELECT_TOOL && tool !== 'hand';
      state.setState({ tool, editing: null, ...(isDrawing && { awaitingText: null }) });
    },
    /** Starts editing the text of a node. Null ends editing. */
    editText(nodeId: string | null): void {
      const isLocked = nodeId !== null && state.getState().scene.byId.get(nodeId)?.node.data.locked === true;
      if (nodeId !== null && (isLocked || !board.store.getState().editable)) return;
      state.setState({
        editing: nodeId,
        awaitingText: null,
        ...(nodeId !== null && { mounted: mountedWith(nodeId) }),
      });
    },
    /**
     * Closes the open text or table cell. Call it when the user drops or adds something. Otherwise, Delete would change this
     * text instead of removing the new items.
     */
    endEditing(): void {
      state.setState({ editing: null, awaitingText: null, cells: null });
    },
    /** Starts editing the text of a selected node with the first typed letter. */
    awaitText(nodeId: string): void {
      state.setState({ awaitingText: nodeId, mounted: mountedWith(nodeId) });
    },
    showMenu(kind: MenuKind, place: Point | null): void {
      // Guests who can only view the board have no actions, and would see an empty menu.
      if (place && !features.some(({ actions }) => actions?.length)) return;
      state.setState({ menus: { contextMenu: null, canvasMenu: null, [kind]: place } });
    },
    hideToolbar,
    /** Called when the middle button starts or stops panning the board. */
    setMiddlePanning(isPanning: boolean): void {
      if (isPanning) hideToolbar('panning');
      else clearBoardToolbarHideReasons();
    },
    clearBoardToolbarHideReasons,
    /** Updates the other users on a shared board, including the nodes that they are dragging. */
    setParticipants(next: readonly DraggingParticipant[]): void {
      const dragsOf = (people: typeof next) =>
        people.flatMap(({ sessionId, drag }) => (drag ? [{ sessionId, drag }] : []));
      const isSame = isSameValue(dragsOf(participants), dragsOf(next));
      participants = next;
      // Most updates only move pointers, many times a second, so the scene is rebuilt only when a drag has changed.
      if (isSame) return;
      state.setState(({ scene }) => ({ scene: sceneOf(board.store.getState().content, scene) }));
    },
    dispose(): void {
      release();
      pictures.dispose();
    },
  };
}

/**
 * Updates the cell selection after an undo or a remote edit, which may have moved or deleted rows or locked the table.
 */
function updatedCellSelection(
  { byId }: Scene,
  cells: NonNullable<CanvasState['cells']>,
  {
    before,
    isOwnChange,
    cellsBefore,
  }: { before: Scene; isOwnChange: boolean; cellsBefore: Map<string, TableSelection> },
): CanvasState['cells'] {
  const [node, last] = [byId.get(cells.nodeId)?.node, before.byId.get(cells.nodeId)?.node];
  const table = node && node.data.locked !== true && tableOfNode(node);
  if (!table) return null;
  if (node === last) return cells;
  const { selection: selected } = cells;
  const lastTable = last && tableOfNode(last);
  // Typing can change all texts of a row, and it would look like another one. Others can add one row and remove another.
  const isTyping = isOwnChange && lastTable?.rows === table.rows && lastTable.columns === table.columns;
  const followed = lastTable && (isTyping ? selected : followTableRect(selected, lastTable, table));
  const sizeOf = ({ rows, columns }: TableModel) => [cells.nodeId, rows, columns].join();
  const isLarger = lastTable && (table.rows > lastTable.rows || table.columns > lastTable.columns);
  if (isOwnChange && isLarger) cellsBefore.set(sizeOf(lastTable), selected);
  // If undo removes the new row, select the cell from before.
  const earlier = (isOwnChange && cellsBefore.get(sizeOf(table))) || selected;
  let selection = normalizeTableSelection(followed ?? earlier, table);
  // The cell was deleted, or merged with others.
  const isMissing = selection.row !== followed?.row || selection.column !== followed.column;
  if (isMissing && selected.mode === 'editing' && !isOwnChange) return null;
  if (isMissing) selection.mode = 'cell';
  // The next letter must not replace a text that others have just written, or the one that the user has just entered.
  const isTaken = lastTable && !hasText(lastTable, selected) && hasText(table, selection);
  const isEntered = followed && isRowAwaited(lastTable, selected);
  if (isEntered || (!isOwnChange && (isMissing || isTaken))) selection = awaitedCell(table, selection);
  return isSameValue(selection, selected) ? cells : { nodeId: cells.nodeId, selection, isMoved: true };
}

/** Removes ids that no longer exist. Returns the same set if nothing was removed, so that nothing rerenders. */
function withoutMissing(ids: ReadonlySet<string>, present: Pick<ReadonlySet<string>, 'has'>): ReadonlySet<string> {
  const left = [...ids].filter((id) => present.has(id));
  return left.length === ids.size ? ids : new Set(left);
}

function idSetOf(records: readonly { id: string }[]): ReadonlySet<string> {
  return new Set(records.map(({ id }) => id));
}
