import { useEffect } from 'react';
import type { Workspace } from '../editor/createWorkspace.ts';
import { toolForKey } from '../tools/toolList.ts';

const ARROWS: Readonly<Record<string, readonly [number, number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

/** Keys belong to the canvas unless somebody writes or a dialog is open. */
export function useShortcuts(workspace: Workspace | null): void {
  useEffect(() => {
    if (!workspace) return;
    const { editor } = workspace;
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.defaultPrevented || event.isComposing || isElsewhere(event.target)) return;
      if (runShortcut(workspace, event)) event.preventDefault();
    };
    const onKeyUp = ({ key }: KeyboardEvent) => key === ' ' && editor.holdSpace(false);
    addEventListener('keydown', onKeyDown);
    addEventListener('keyup', onKeyUp);
    return () => {
      removeEventListener('keydown', onKeyDown);
      removeEventListener('keyup', onKeyUp);
    };
  }, [workspace]);
}

function isElsewhere(target: EventTarget | null): boolean {
  return (
    target instanceof HTMLElement &&
    target.closest('input, textarea, [contenteditable="true"], [role="dialog"], [role="menu"], [role="listbox"]') !==
      null
  );
}

/** Korean letters, and brackets that become others with Shift, go by their place on the keyboard. */
export function keyNameOf({ key, code }: Pick<KeyboardEvent, 'key' | 'code'>): string {
  const bracket = { BracketLeft: '[', BracketRight: ']' }[code];
  const isForeign = key.length === 1 && key > '~';
  return bracket ?? (isForeign ? /^Key([A-Z])$/.exec(code)?.[1] : undefined) ?? key;
}

/** Returns whether the key meant something. */
function runShortcut({ editor, surface, commands, session }: Workspace, event: KeyboardEvent): boolean {
  const { shiftKey, ctrlKey, metaKey, altKey } = event;
  const key = keyNameOf(event);
  const isButton = event.target instanceof HTMLButtonElement || event.target instanceof HTMLAnchorElement;
  const canEdit = surface.page()?.isReadOnly === false && !session.store.getState().isChanging;
  if (ctrlKey || metaKey) {
    const edits: Partial<Record<string, () => unknown>> = {
      z: shiftKey ? surface.redo : surface.undo,
      y: surface.redo,
      x: commands.cut,
      v: commands.paste,
      d: commands.duplicate,
      g: shiftKey ? commands.ungroup : commands.group,
      ']': () => commands.order(shiftKey ? 'front' : 'forward'),
      '[': () => commands.order(shiftKey ? 'back' : 'backward'),
    };
    const others: Partial<Record<string, () => unknown>> = {
      a: commands.selectAll,
      c: commands.copy,
      s: () => session.flush({ withPreview: true }),
      '0': surface.view.showWhole,
      '=': () => surface.view.zoomBy(1.25),
      '+': () => surface.view.zoomBy(1.25),
      '-': () => surface.view.zoomBy(1 / 1.25),
    };
    const run = others[key.toLowerCase()] ?? (canEdit ? edits[key.toLowerCase()] : undefined);
    void run?.();
    return run !== undefined;
  }
  if (altKey) return false;
  if (key === 'Escape') editor.cancel();
  else if (key === ' ' && !isButton) editor.holdSpace(true);
  else if (key === 'Enter' && !isButton) editor.finish();
  else if (!canEdit) return false;
  else if (key === 'Delete' || key === 'Backspace') commands.remove();
  else if (ARROWS[key] && surface.selected().length > 0) {
    const [x, y] = ARROWS[key];
    const step = shiftKey ? 10 : 1;
    commands.nudge(x * step, y * step);
  } else {
    const tool = key.length === 1 ? toolForKey(key) : undefined;
    if (!tool) return false;
    editor.chooseTool(tool);
  }
  return true;
}
