/** Something that can be done on a board. The toolbar of the selection, the menus and the keyboard all offer it. */
import { Layers, type LucideIcon, Sparkles } from 'lucide-react';
import type { TextKey } from '../../locales/index.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { isLocked, selectedItems } from '../canvas/selection.ts';

export interface ActionContext {
  canvas: BoardCanvasCore;
  items: readonly SceneItem[];
  strokes: number;
  edges: number;
  /** Everything selected is locked. */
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
  /** A heading in a long menu, for the actions that stand together there. */
  section?: TextKey;
  icon: LucideIcon;
  label: TextKey | ((context: ActionContext) => TextKey);
  /** The first is shown; "Mod" is the command key on a Mac and Ctrl elsewhere. */
  shortcut?: string | readonly string[];
  danger?: boolean;
  /** Why it is not possible just now. */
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
    canUndo,
    canRedo,
  };
}

export function isActionOffered(action: BoardAction, context: ActionContext): boolean {
  return action.visible?.(context) ?? true;
}

export function isActionPossible(action: BoardAction, context: ActionContext): boolean {
  return isActionOffered(action, context) && (action.enabled?.(context) ?? true);
}
