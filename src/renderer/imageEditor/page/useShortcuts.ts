import { useEffect } from 'react';
import { needsKey } from '../../board/keyboard/isEditableTarget.ts';
import { unlessBusy } from '../editor/imageEditor.ts';
import type { DialogName } from '../editor/menus.ts';
import { runToolbarCommand } from '../editor/toolbarCommands.ts';
import { closePolygon } from '../tools/selectTools.ts';
import { toolForKey } from '../tools/toolList.ts';
import { setToolOptions, toolOptions } from '../tools/toolOptions.ts';
import type { EditorParts } from './editorContext.ts';

export interface ShortcutActions {
  openDialog: (dialog: DialogName) => void;
  save: () => void;
}

const ARROWS: Readonly<Record<string, readonly [number, number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

/**
 * The shortcuts work unless the user is typing or a dialog is open. Letters are identified by their position on the
 * keyboard, so they also work with Korean input.
 */
export function useShortcuts(parts: EditorParts, actions: ShortcutActions): void {
  useEffect(() => {
    const { editor } = parts;
    const onKeyDown = (event: KeyboardEvent) => {
      const target = event.target instanceof HTMLElement ? event.target : null;
      // Also in text fields, and while a Korean syllable is being composed. Otherwise, the user would think that the text
      // is saved.
      if (isSaveKey(event) && !event.defaultPrevented && !target?.closest('[role="dialog"]')) {
        event.preventDefault();
        if (!event.repeat) actions.save();
        return;
      }
      if (event.defaultPrevented || event.isComposing || needsKey(target, event.key)) return;
      if (press(parts, actions, event)) event.preventDefault();
    };
    const onKeyUp = ({ key, code }: KeyboardEvent) => {
      if (code === 'Space' || key === 'Alt') editor.ui.setState({ heldTool: null });
    };
    const release = () => editor.ui.setState({ heldTool: null });
    addEventListener('keydown', onKeyDown);
    addEventListener('keyup', onKeyUp);
    addEventListener('blur', release);
    return () => {
      removeEventListener('keydown', onKeyDown);
      removeEventListener('keyup', onKeyUp);
      removeEventListener('blur', release);
    };
  }, [parts, actions]);
}

function isSaveKey({ ctrlKey, metaKey, altKey, shiftKey, code }: KeyboardEvent): boolean {
  return (ctrlKey || metaKey) && !altKey && !shiftKey && code === 'KeyS';
}

/** Returns the character of a key code: "KeyB" is B, "BracketLeft" is [. */
function nameOf({ code, key }: KeyboardEvent): string {
  const named: Record<string, string> = { BracketLeft: '[', BracketRight: ']', Equal: '=', Minus: '-', NumpadAdd: '=' };
  return /^Key([A-Z])$/.exec(code)?.[1] ?? /^Digit(\d)$/.exec(code)?.[1] ?? named[code] ?? key;
}

/** Returns true if the key was handled. */
function press(parts: EditorParts, actions: ShortcutActions, event: KeyboardEvent): boolean {
  const { editor, commands } = parts;
  const name = nameOf(event);
  const isFixed = editor.isReadOnly;
  if (event.ctrlKey || event.metaKey) {
    const keys = `${event.altKey ? 'Alt+' : ''}${event.shiftKey ? 'Shift+' : ''}${name}`;
    const edit = isFixed ? undefined : editKeys(parts, actions)[keys];
    // A held key would merge or copy one layer after another.
    if (edit && event.repeat && !REPEATABLE.includes(keys)) return true;
    const run = edit ?? viewKeys(parts)[keys];
    // Otherwise, merging layers, for example, would use them without the transform that the user already sees.
    if (edit && keys !== 'Z') editor.endTransform({ isApplied: true });
    run?.();
    return run !== undefined;
  }
  const { transform, crop, tool, corners } = editor.ui.getState();
  if (event.altKey && name === 'Backspace' && !isFixed) {
    commands.fill(editor.doc().foreground);
    return true;
  }
  if (name === 'Alt' && ['brush', 'fill', 'gradient', 'rectangle', 'ellipse', 'line'].includes(tool)) {
    editor.ui.setState({ heldTool: 'eyedropper' });
    return true;
  }
  if (event.altKey) return false;
  if (event.code === 'Space') {
    editor.ui.setState({ heldTool: 'hand' });
    return !(event.target instanceof HTMLButtonElement);
  }
  if (name === 'Enter' && transform) editor.endTransform({ isApplied: true });
  else if (name === 'Enter' && crop) editor.crop(crop);
  else if (name === 'Enter' && corners.length > 0) void closePolygon(editor);
  else if (name === 'Escape') {
    if (!transform && !crop && corners.length === 0) return false;
    editor.ui.setState({ transform: null, crop: null, corners: [] });
  } else if ((name === 'Delete' || name === 'Backspace') && corners.length > 0) {
    editor.ui.setState({ corners: corners.slice(0, -1) });
  } else if ((name === 'Delete' || name === 'Backspace') && !isFixed) {
    // The next layer becomes active, so a held key would delete all of them.
    if (!event.repeat) unlessBusy(editor, () => removeChosen(parts));
  } else if (ARROWS[name] && !isFixed) nudge(parts, ARROWS[name], event.shiftKey ? 10 : 1);
  else if (name === '[' || name === ']') changeBrush(parts, name === ']' ? 1 : -1, event.shiftKey);
  else if (/^\d$/.test(name)) changeOpacity(parts, Number(name));
  // A held letter would go through all tools of its group, or swap the colors again and again.
  else if (event.repeat && /^[A-Z]$/.test(name)) return true;
  else if (name === 'X' || name === 'D') {
    const nothing = () => {};
    runToolbarCommand(editor, name === 'X' ? 'swapColors' : 'resetColors', null, {
      openColor: nothing,
      pickPicture: nothing,
    });
  } else {
    const next = /^[A-Z]$/.test(name) ? toolForKey(name, tool) : undefined;
    if (!next) return false;
    editor.chooseTool(next);
  }
  return true;
}

/** Undo, redo, and moving a layer through the list. */
const REPEATABLE = ['Z', 'Shift+Z', 'Y', ']', '['];

type Keys = Readonly<Record<string, (() => void) | undefined>>;

function editKeys({ editor, layers, commands }: EditorParts, { openDialog }: ShortcutActions): Keys {
  const { document } = editor;
  return {
    Z: editor.undo,
    'Shift+Z': document.redo,
    Y: document.redo,
    T: () => layers.startTransform(),
    J: () => layers.copyToLayer(),
    G: layers.group,
    'Shift+G': layers.ungroup,
    'Alt+G': layers.toggleClipping,
    E: layers.mergeDown,
    'Shift+E': () => void layers.mergeVisible(),
    'Shift+N': layers.addEmpty,
    ']': () => layers.shift(1),
    '[': () => layers.shift(-1),
    Backspace: () => commands.fill(editor.doc().background),
    'Alt+I': () => openDialog('imageSize'),
    'Alt+C': () => openDialog('canvasSize'),
  };
}

function viewKeys({ editor, commands }: EditorParts): Keys {
  return {
    A: commands.selectAll,
    D: commands.deselect,
    'Shift+I': commands.invertSelection,
    '0': editor.fit,
    '1': () => editor.zoomTo(1 / devicePixelRatio),
    '=': () => editor.zoomBy(2),
    'Shift+=': () => editor.zoomBy(2),
    '-': () => editor.zoomBy(-2),
  };
}

function removeChosen({ editor, layers, commands }: EditorParts): void {
  const { selection } = editor.document.state.getState();
  if (selection || editor.ui.getState().editsMask) commands.clear();
  else layers.remove();
}

function nudge({ editor, layers }: EditorParts, [x, y]: readonly [number, number], step: number): void {
  const { tool, transform } = editor.ui.getState();
  if (tool === 'move' || transform) layers.nudge({ x: x * step, y: y * step });
}

type Brush = 'brush' | 'eraser' | 'clone';

function brushInHand({ editor }: EditorParts): Brush {
  const { tool } = editor.ui.getState();
  return tool === 'eraser' || tool === 'clone' ? tool : 'brush';
}

function changeBrush(parts: EditorParts, direction: 1 | -1, isHardness: boolean): void {
  const tool = brushInHand(parts);
  const { size, hardness } = toolOptions.getState()[tool];
  if (isHardness) {
    setToolOptions(tool, { hardness: Math.min(100, Math.max(0, hardness + 25 * direction)) });
    return;
  }
  const step = Math.max(1, Math.round(size / 10));
  setToolOptions(tool, { size: Math.min(2000, Math.max(1, size + step * direction)) });
}

/** The key 5 sets 50 %, and 0 sets 100 %. If the tool has no opacity, it applies to the layer. */
function changeOpacity({ editor, layers }: EditorParts, digit: number): void {
  const { tool } = editor.ui.getState();
  const percent = digit ? digit * 10 : 100;
  if (tool === 'brush' || tool === 'eraser' || tool === 'clone' || tool === 'fill' || tool === 'gradient') {
    setToolOptions(tool, { opacity: percent });
  } else if (!editor.isReadOnly) layers.setOpacity(percent / 100);
}
