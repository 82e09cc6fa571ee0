import { type RefObject, useEffect } from 'react';
import { isEditableTarget } from '../keyboard/isEditableTarget.ts';
import { matchesShortcut } from '../keyboard/shortcuts.ts';

export interface FocusOptions {
  maxZoom: number;
  padding: number;
  duration: number;
}

export interface CanvasFocus {
  focusNodeIds: (nodeIds: readonly string[], options: FocusOptions) => void;
}

interface FocusableNode {
  id: string;
  selected?: boolean;
}

const ONE: FocusOptions = { maxZoom: 2, padding: 0.4, duration: 200 };
const ALL: FocusOptions = { maxZoom: 1, padding: 0.15, duration: 200 };

/** Z zooms to the selected node, Shift+Z to the whole selection. Without a selection, both use all nodes. */
export function useCanvasFocusKey({
  canvasFocus,
  nodesRef,
  pendingSingleSelectionNodeIdRef,
  disabled = false,
}: {
  canvasFocus: CanvasFocus | null;
  nodesRef: RefObject<readonly FocusableNode[]>;
  /** The node that was just pressed and will become the only selected one. */
  pendingSingleSelectionNodeIdRef: RefObject<string | null>;
  disabled?: boolean;
}): void {
  useEffect(() => {
    if (!canvasFocus) return;
    const focus = (event: KeyboardEvent) => {
      if (!isFocusKey(event, disabled)) return;
      const selected = nodesRef.current.filter((node) => node.selected);
      const candidates = selected.length ? selected : nodesRef.current;
      const pending = candidates.find(({ id }) => id === pendingSingleSelectionNodeIdRef.current);
      const nodes = event.shiftKey ? candidates : [pending ?? candidates[0]].filter((node) => node !== undefined);
      if (!nodes.length) return;
      event.preventDefault();
      event.stopPropagation();
      canvasFocus.focusNodeIds(
        nodes.map(({ id }) => id),
        event.shiftKey ? ALL : ONE,
      );
    };
    addEventListener('keydown', focus, { capture: true });
    return () => removeEventListener('keydown', focus, { capture: true });
  }, [canvasFocus, nodesRef, pendingSingleSelectionNodeIdRef, disabled]);
}

/** Dialogs and the viewers that cover the board. */
const ABOVE_BOARD = '[role="dialog"], section[data-own-pointer]';

function isFocusKey(event: KeyboardEvent, disabled: boolean): boolean {
  const { isComposing, target } = event;
  const isElsewhere = isEditableTarget(target) || (target instanceof Element && target.closest(ABOVE_BOARD));
  return matchesShortcut(event, ['Z', 'Shift+Z']) && !disabled && !isComposing && !isElsewhere;
}
