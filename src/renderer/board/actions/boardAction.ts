/** A command that a user can run on a board. The selection toolbar, the menus and the keyboard shortcuts all use it. */
import { Layers, type LucideIcon, Sparkles } from 'lucide-react';
import type { TextKey } from '../../locales/index.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { isLocked, selectedItems } from '../canvas/selection.ts';
import { canCancelAddition } from '../clipboard/pendingAdditions.ts';

export interface ActionContext {
  canvas: BoardCanvasCore;
  items: readonly SceneItem[];
  strokes: number;
  edges: number;
  /** True if every selected item is locked. */
  locked: boolean;
  editable: boolean;
  canUndo: boolean;
  canRedo: boolean;
}

export type ActionGroup =
  | 'ai'
  | 'text'
  | 'table'
  | 'board'
  | 'history'
  | 'edit'
  | 'file'
  | 'arrange'
  | 'layer'
  | 'align'
  | 'keep'
  | 'tail'
  | 'clipboard';

/** Groups that menus show as one labelled entry, which opens a menu of its actions. */
export const MENU_GROUPS: Readonly<Partial<Record<ActionGroup, { icon: LucideIcon; label: TextKey }>>> = {
  ai: { icon: Sparkles, label: 'canvas:actionGroups.ai' },
  layer: { icon: Layers, label: 'canvas:actionGroups.layer' },
};

export interface BoardAction {
  id: string;
  group: ActionGroup;
  /** The heading under which a long menu lists the action. */
  section?: TextKey;
  icon: LucideIcon;
  label: TextKey | ((context: ActionContext) => TextKey);
  /** Menus show only the first shortcut. "Mod" is the command key on a Mac and Ctrl elsewhere. */
  shortcut?: string | readonly string[];
  danger?: boolean;
  /** Returns the reason why the action is disabled, or null if it is enabled. */
  reason?: (context: ActionContext) => TextKey | null;
  enabled?: (context: ActionContext) => boolean;
  pressed?: (context: ActionContext) => boolean;
  visible?: (context: ActionContext) => boolean;
  run: (context: ActionContext) => void;
}

export function actionContextOf(canvas: BoardCanvasCore): ActionContext {
  const { scene, selection } = canvas.state.getState();
  const { editable, canUndo, canRedo } = canvas.board.store.getState();
  const items = selectedItems(scene, selection);
  return {
    canvas,
    items,
    strokes: selection.strokes.size,
    edges: selection.edges.size,
    locked: items.length > 0 && items.every(({ node }) => isLocked(node)),
    editable,
    canUndo: canUndo || canCancelAddition(canvas.board),
    canRedo,
  };
}

export function isActionOffered(action: BoardAction, context: ActionContext): boolean {
  return action.visible?.(context) ?? true;
}

export function isActionPossible(action: BoardAction, context: ActionContext): boolean {
  return isActionOffered(action, context) && (action.enabled?.(context) ?? true);
}
