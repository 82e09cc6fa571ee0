/** The actions that every board has. */
import {
  AlignCenterHorizontal,
  AlignCenterVertical,
  AlignEndHorizontal,
  AlignEndVertical,
  AlignHorizontalDistributeCenter,
  AlignStartHorizontal,
  AlignStartVertical,
  AlignVerticalDistributeCenter,
  Bold,
  BringToFront,
  ClipboardPaste,
  Copy,
  CopyPlus,
  Group,
  Italic,
  Lock,
  type LucideIcon,
  MoveDown,
  MoveUp,
  Pencil,
  Redo2,
  RotateCw,
  Scissors,
  SendToBack,
  Spline,
  SquareDashedMousePointer,
  Trash2,
  Undo2,
  Ungroup,
} from 'lucide-react';
import { changesCanvas } from '../../../shared/board/editing/history.ts';
import type { AlignEdge } from '../../../shared/board/geometry/arranging.ts';
import { showBoardNotice } from '../canvas/notices.ts';
import { pasteFromMenu } from '../clipboard/boardClipboard.ts';
import { duplicateSelection } from '../clipboard/copies.ts';
import { cancelAddition } from '../clipboard/pendingAdditions.ts';
import { openNode } from '../nodes/openNode.ts';
import type { ActionContext, BoardAction } from './boardAction.ts';
import { FILE_ACTIONS } from './fileActions.ts';
import { PICTURE_ACTIONS } from './pictureActions.ts';
import * as edits from './selectionEdits.ts';
import { TABLE_ACTIONS } from './tableActions.ts';
import { supportsTextLook, toggleTextLook } from './textLooks.ts';

/**
 * `locked` is true only if every selected item is locked. One locked item among three still
 * passes, and so does a selection of strokes alone, where `locked` is false. The helpers here are
 * constants that the lists below call while the module loads, so they must stay above them.
 */
const isFree = ({ editable, locked }: ActionContext) => editable && !locked;
/**
 * Counts nodes only: two nodes and five strokes satisfy `hasNodes(2)`, but not `hasNodes(3)`.
 */
const hasNodes = (count: number) => (context: ActionContext) => isFree(context) && context.items.length >= count;
const hasAny = ({ items, strokes, edges }: ActionContext) => items.length + strokes + edges > 0;
/** Edges can't be copied without their nodes, so they don't count. */
const hasCopyable = ({ items, strokes }: ActionContext) => items.length + strokes > 0;

/** Returns the actions at the end of every node toolbar. */
export function nodeToolbarActions({ lock = true } = {}): BoardAction[] {
  // This entry and `removeTable` share one edit but never show together: `cells` is null for the
  // first and set for the second.
  const remove: BoardAction = {
    id: 'delete',
    group: 'tail',
    icon: Trash2,
    label: 'canvas:delete',
    shortcut: ['Delete', 'Backspace'],
    danger: true,
    // Explains only the lock. On a board that can't be edited the entry is disabled without a
    // reason.
    reason: ({ locked }) => (locked ? 'canvas:nodeToolbar.unlockFirst' : null),
    enabled: (context) => isFree(context) && hasAny(context),
    visible: ({ canvas }) => canvas.state.getState().cells === null,
    run: ({ canvas }) => edits.removeSelection(canvas),
  };
  /** While cells are selected, the Delete key only clears them, so this entry must not show it. */
  const removeTable: BoardAction = {
    id: 'deleteTable',
    group: 'tail',
    icon: Trash2,
    label: 'canvas:table.deleteTable',
    danger: true,
    enabled: isFree,
    visible: ({ canvas }) => canvas.state.getState().cells !== null,
    run: ({ canvas }) => edits.removeSelection(canvas),
  };
  // It tests `editable` instead of `isFree`, because a fully locked selection must still be able
  // to unlock itself.
  const toggleLock: BoardAction = {
    id: 'lock',
    group: 'tail',
    icon: Lock,
    // A partly locked selection offers to lock, since `locked` needs all items.
    label: ({ locked }) => (locked ? 'canvas:nodeToolbar.unlock' : 'canvas:nodeToolbar.lock'),
    shortcut: 'Mod+Shift+L',
    enabled: ({ editable }) => editable,
    pressed: ({ locked }) => locked,
    visible: hasCopyable,
    run: ({ canvas }) => edits.toggleLock(canvas),
  };
  return lock ? [toggleLock, remove, removeTable] : [remove, removeTable];
}

/**
 * The entries keep no state: labels and conditions are worked out from the context passed in, so
 * one list serves all boards. `visible` decides whether an entry is offered, `enabled` whether an
 * offered one can run, and a missing condition counts as true.
 */
export const BOARD_ACTIONS: readonly BoardAction[] = [
  {
    id: 'undo',
    group: 'history',
    icon: Undo2,
    label: 'common:actions.undo',
    shortcut: 'Mod+Z',
    // `canUndo` is also true while an addition can still be canceled, even if the history itself
    // has nothing to undo.
    enabled: ({ editable, canUndo }) => editable && canUndo,
    run({ canvas }) {
      // A pending addition goes first and uses up this undo. Without the return, one key press
      // would also take back an earlier change.
      if (cancelAddition(canvas.board)) return;
      const result = canvas.board.undo(changesCanvas);
      // Otherwise, undo would seem to be broken.
      if (result?.ok && !result.changed && result.skipped?.length) showBoardNotice('canvas:notices.changedSince');
    },
  },
  {
    id: 'redo',
    group: 'history',
    icon: Redo2,
    label: 'common:actions.redo',
    shortcut: ['Mod+Shift+Z', 'Mod+Y'],
    // Unlike `canUndo`, this comes from the board's store alone, so a canceled addition doesn't
    // enable redo.
    enabled: ({ editable, canRedo }) => editable && canRedo,
    run: ({ canvas }) => void canvas.board.redo(changesCanvas),
  },
  {
    id: 'write',
    group: 'edit',
    icon: Pencil,
    // Without a selected item, the label falls back to the one for writing.
    label: ({ canvas, items: [item] }) =>
      item && !canvas.features.viewOf(item.node).hasEditableText ? 'canvas:actions.open' : 'canvas:actions.write',
    shortcut: ['Enter', 'F2'],
    // `hasNodes(1)` contributes the checks for editing and locking, and the length test narrows it
    // to exactly one node.
    visible: (context) => hasNodes(1)(context) && context.items.length === 1 && canOpen(context),
    run: ({ canvas, items: [item] }) => item && openNode(canvas, item),
  },
  {
    id: 'cut',
    group: 'clipboard',
    icon: Scissors,
    label: 'canvas:actions.cut',
    shortcut: 'Mod+X',
    visible: hasCopyable,
    enabled: isFree,
    // The browser command fires the same cut event as the keyboard, so both ways reach the same
    // clipboard handlers.
    run: () => void document.execCommand('cut'),
  },
  {
    id: 'copy',
    group: 'clipboard',
    icon: Copy,
    label: 'canvas:actions.copy',
    shortcut: 'Mod+C',
    visible: hasCopyable,
    // Copying has no `enabled` test, so it also works for locked items and on boards that can't be
    // edited.
    run: () => void document.execCommand('copy'),
  },
  {
    id: 'paste',
    group: 'clipboard',
    icon: ClipboardPaste,
    label: 'canvas:actions.paste',
    shortcut: 'Mod+V',
    enabled: ({ editable }) => editable,
    // Reads the menus when the action runs, not when the list is built. If both are set, the
    // context menu wins.
    run: ({ canvas }) => {
      const { contextMenu, canvasMenu } = canvas.state.getState().menus;
      void pasteFromMenu(canvas, contextMenu ?? canvasMenu);
    },
  },
  {
    id: 'duplicate',
    group: 'clipboard',
    icon: CopyPlus,
    label: 'canvas:actions.duplicate',
    shortcut: 'Mod+D',
    visible: hasCopyable,
    // Locked items can be duplicated but not cut, so this asks only whether the board is editable.
    enabled: ({ editable }) => editable,
    run: ({ canvas }) => duplicateSelection(canvas),
  },
  {
    id: 'selectAll',
    group: 'board',
    icon: SquareDashedMousePointer,
    label: 'canvas:actions.selectAll',
    shortcut: 'Mod+A',
    run: ({ canvas }) => edits.selectAll(canvas),
  },
  ...(
    [
      ['bold', Bold, 'Mod+B'],
      ['italic', Italic, 'Mod+I'],
    ] as const
  ).map(
    ([look, icon, shortcut]): BoardAction => ({
      id: look,
      group: 'text',
      icon,
      label: `canvas:style.${look}`,
      shortcut,
      visible: (context) => hasNodes(1)(context) && supportsTextLook(context.canvas, context.items),
      // `look` serves as the id, the end of the label key and the argument. `as const` keeps its
      // literal type, without which the label would not be checked as a `TextKey`.
      run: ({ canvas }) => toggleTextLook(canvas, look),
    }),
  ),
  {
    id: 'turn',
    group: 'arrange',
    icon: RotateCw,
    label: 'canvas:actions.turn',
    shortcut: 'Mod+R',
    // One node that can't rotate hides the action for the whole selection.
    visible: (context) => hasNodes(1)(context) && context.items.every(({ node }) => edits.canRotate(node)),
    run: ({ canvas }) => edits.rotateSelection(canvas),
  },
  {
    id: 'connect',
    group: 'arrange',
    icon: Spline,
    label: 'canvas:actions.connect',
    shortcut: 'Mod+L',
    // Exactly two nodes: with three, it would be unclear which pair to connect.
    visible: (context) => hasNodes(2)(context) && context.items.length === 2,
    run: ({ canvas }) => edits.connectSelection(canvas),
  },
  {
    id: 'joinStrokes',
    group: 'arrange',
    icon: Group,
    label: 'canvas:actions.joinStrokes',
    shortcut: 'Mod+G',
    // Needs no lock test, because without items `locked` is false. Any selected node hides it.
    visible: ({ editable, strokes, items }) => editable && strokes > 0 && items.length === 0,
    run: ({ canvas }) => edits.joinStrokes(canvas),
  },
  {
    id: 'partDrawings',
    group: 'arrange',
    icon: Ungroup,
    label: 'canvas:actions.partDrawings',
    shortcut: 'Mod+Shift+G',
    // `every` is true for an empty list, so `hasNodes(1)` is what hides this when nothing is
    // selected.
    visible: (context) => hasNodes(1)(context) && context.items.every(({ node }) => node.type === 'drawNode'),
    run: ({ canvas }) => edits.splitDrawings(canvas),
  },
  ...(
    [
      ['front', BringToFront, 'Mod+Shift+]'],
      ['forward', MoveUp, 'Mod+]'],
      ['backward', MoveDown, 'Mod+['],
      ['back', SendToBack, 'Mod+Shift+['],
    ] as const
  ).map(
    ([move, icon, shortcut]): BoardAction => ({
      id: `layer-${move}`,
      group: 'layer',
      icon,
      label: `canvas:layers.${move}`,
      shortcut,
      visible: hasNodes(1),
      run: ({ canvas }) => edits.changeSelectionLayer(canvas, move),
    }),
  ),
  alignAction('left', AlignStartVertical, 'Alt+A'),
  alignAction('center', AlignCenterVertical, 'Alt+H'),
  alignAction('right', AlignEndVertical, 'Alt+D'),
  distributeAction('x', AlignHorizontalDistributeCenter, 'Alt+Shift+H'),
  alignAction('top', AlignStartHorizontal, 'Alt+W'),
  alignAction('middle', AlignCenterHorizontal, 'Alt+V'),
  alignAction('bottom', AlignEndHorizontal, 'Alt+S'),
  distributeAction('y', AlignVerticalDistributeCenter, 'Alt+Shift+V'),
  ...TABLE_ACTIONS,
  ...PICTURE_ACTIONS,
  ...FILE_ACTIONS,
  ...nodeToolbarActions(),
];

/**
 * Must remain a function declaration, like `distributeAction`: `BOARD_ACTIONS` calls both above
 * their definitions while the module loads, and a constant would not be initialized yet.
 */
function alignAction(edge: AlignEdge, icon: LucideIcon, shortcut: string): BoardAction {
  return {
    id: `align-${edge}`,
    group: 'align',
    icon,
    label: `canvas:align.${edge}`,
    shortcut,
    visible: hasNodes(2),
    run: ({ canvas }) => edits.alignSelection(canvas, edge),
  };
}

/**
 * Three nodes are the minimum, because two have only one gap between them and nothing to even out.
 */
function distributeAction(axis: 'x' | 'y', icon: LucideIcon, shortcut: string): BoardAction {
  return {
    id: `distribute-${axis}`,
    group: 'align',
    icon,
    label: axis === 'x' ? 'canvas:align.distributeX' : 'canvas:align.distributeY',
    shortcut,
    visible: hasNodes(3),
    run: ({ canvas }) => edits.distributeSelection(canvas, axis),
  };
}

/**
 * A node qualifies in either of two ways: its view has `open` and doesn't object through
 * `canOpen`, or its text is editable. A view with `open` but no `canOpen` accepts all its nodes.
 * If `canOpen` returns false, editable text can still qualify the node.
 */
function canOpen({ canvas, items: [item] }: ActionContext): boolean {
  if (!item) return false;
  const view = canvas.features.viewOf(item.node);
  return Boolean((view.open && (view.canOpen?.(item.node) ?? true)) || view.hasEditableText?.(item.node));
}
