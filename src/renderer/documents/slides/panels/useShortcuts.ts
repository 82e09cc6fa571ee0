import { useEffect } from 'react';
import { embeddedImages, readFullImages } from '../../../board/clipboard/readTransfer.ts';
import { needsKey } from '../../../board/keyboard/isEditableTarget.ts';
import { hasOnlyCells, readCells, readWholeTable } from '../../../board/nodes/table/readCells.ts';
import { shownPlainText } from '../../../board/text/shownText.ts';
import { i18n } from '../../../locales/index.ts';
import { readCopiedFromBoard } from '../../../project/pictures/copiedFromBoard.ts';
import { addToast } from '../../../ui/index.ts';
import { copiedObjects } from '../editor/clipboard.ts';
import type { Workspace } from '../editor/createWorkspace.ts';
import { type CharacterLook, toggleTextStyle } from '../editor/selectionRecord.ts';
import { toolForKey } from '../tools/toolList.ts';

const ARROWS: Readonly<Record<string, readonly [number, number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

const STYLE_KEYS: Readonly<Record<string, CharacterLook>> = {
  b: 'bold',
  i: 'italic',
  u: 'underline',
};

type PasteTarget = Pick<Workspace, 'insertPictures' | 'insertText' | 'insertTable' | 'takeFiles'> & {
  editor: Pick<Workspace['editor'], 'pasteCells'>;
  commands: Pick<Workspace['commands'], 'paste'>;
};

/** Handles the shortcuts of the canvas, unless the focus is in a text field or a dialog is open. */
export function useShortcuts(workspace: Workspace | null): void {
  useEffect(() => {
    if (!workspace) return;
    const { editor } = workspace;
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.defaultPrevented || event.isComposing) return;
      // Right after a click on a slider, this key may be the one that returns the focus to the open text. The text gets the
      // letter, but not Escape.
      const isForField =
        isElsewhere(event.target, event.key) ||
        (event.key !== 'Escape' && isElsewhere(document.activeElement, event.key));
      if (isForField && !isStyleKeyInText(event) && !restoresPage(workspace, event)) return;
      if (runShortcut(workspace, event)) event.preventDefault();
    };
    const onKeyUp = ({ key }: KeyboardEvent) => key === ' ' && editor.holdSpace(false);
    // The window receives no keyup event if the key is released in another one.
    const onBlur = () => editor.holdSpace(false);
    const onPaste = (event: ClipboardEvent) => {
      if (event.defaultPrevented || isElsewhere(event.target) || !canEdit(workspace)) return;
      event.preventDefault();
      pasteOnSlide(workspace, event.clipboardData);
    };
    addEventListener('keydown', onKeyDown);
    addEventListener('keyup', onKeyUp);
    addEventListener('blur', onBlur);
    addEventListener('paste', onPaste);
    return () => {
      removeEventListener('keydown', onKeyDown);
      removeEventListener('keyup', onKeyUp);
      removeEventListener('blur', onBlur);
      removeEventListener('paste', onPaste);
    };
  }, [workspace]);
}

function isElsewhere(target: EventTarget | null, key = ''): boolean {
  return target instanceof HTMLElement && needsKey(target, key);
}

/** In an open text, these change its style. The other shortcuts with Ctrl belong to the text field. */
function isStyleKeyInText(event: KeyboardEvent): boolean {
  const isStyleKey = (event.ctrlKey || event.metaKey) && keyNameOf(event).toLowerCase() in STYLE_KEYS;
  return isStyleKey && event.target instanceof Element && event.target.matches('[data-fabric]');
}

/** A text stays open while the user deletes another page. Undo in that text would remove letters instead. */
function restoresPage({ session }: Workspace, event: KeyboardEvent): boolean {
  const isUndo = (event.ctrlKey || event.metaKey) && !event.shiftKey && keyNameOf(event).toLowerCase() === 'z';
  const isInText =
    event.target instanceof Element && event.target.matches('[data-fabric], [data-slide-stage] textarea');
  return isUndo && isInText && session.store.getState().deletedPageId !== null;
}

/** Until the images of the new page are loaded, the canvas shows the previous one. */
function isPageLoading({ surface, session }: Workspace): boolean {
  const { isChanging, canvasVersion } = session.store.getState();
  return isChanging || surface.page()?.key !== canvasVersion;
}

/** Returns false for users who may only view the slides, while another user edits them, and while a page is loading. */
export function canEdit(workspace: Workspace): boolean {
  return workspace.surface.page()?.isReadOnly === false && !isPageLoading(workspace);
}

/**
 * Pastes the content that was copied last: objects of slides, or tables, images and texts from boards and other programs.
 */
export function pasteOnSlide(workspace: PasteTarget, transfer: Pick<DataTransfer, 'files' | 'getData'> | null): void {
  if (!transfer) return;
  const { commands, editor, insertPictures, insertTable, insertText, takeFiles } = workspace;
  const html = transfer.getData('text/html');
  const copied = copiedObjects(html);
  if (copied) return void commands.paste(copied);
  const fromBoard = readCopiedFromBoard(html);
  if (fromBoard) {
    const { text, hasOthers, hasImages } = fromBoard;
    if (hasOthers) addToast({ type: 'warning', message: i18n.t('markup:notice.othersLeftOut') });
    return void insertPictures(hasImages ? fromBoard.readImages() : [], { text });
  }
  const cells = readCells(transfer);
  if (cells && editor.pasteCells(cells)) return;
  const table = readWholeTable(transfer);
  // Spreadsheets also put an image of the cells on the clipboard.
  const files = hasOnlyCells(transfer) ? [] : [...transfer.files];
  const text = shownPlainText(transfer.getData('text/plain').trim(), html);
  if (table?.isWhole) insertTable(table.table);
  else if (files.length) takeFiles(files);
  else if (embeddedImages(html).length) void insertPictures(readFullImages(html), { text });
  else if (text) insertText(text);
}

/**
 * Returns the name of a key for shortcuts. Korean letters and brackets are identified by their position on the
 * keyboard, because Shift turns brackets into other characters. Letters that an input method handles are reported as
 * "Process".
 */
export function keyNameOf({ key, code }: Pick<KeyboardEvent, 'key' | 'code'>): string {
  const bracket = { BracketLeft: '[', BracketRight: ']' }[code];
  const isForeign = key === 'Process' || (key.length === 1 && key > '~');
  return bracket ?? (isForeign ? /^Key([A-Z])$/.exec(code)?.[1] : undefined) ?? key;
}

function turnPage({ session }: Workspace, step: 1 | -1): void {
  const { document } = session.store.getState();
  const open = document?.pages.findIndex(({ id }) => id === document.activePageId) ?? 0;
  const next = document?.pages[open + step];
  if (next) void session.openPage(next.id);
}

/** Returns whether the key is a shortcut. */
function runShortcut(workspace: Workspace, event: KeyboardEvent): boolean {
  const { editor, surface, commands, session } = workspace;
  const { shiftKey, ctrlKey, metaKey, altKey } = event;
  const key = keyNameOf(event);
  const isButton = event.target instanceof HTMLButtonElement || event.target instanceof HTMLAnchorElement;
  const isEditable = canEdit(workspace);
  if (ctrlKey || metaKey) {
    const style = STYLE_KEYS[key.toLowerCase()];
    const edits: Partial<Record<string, () => unknown>> = {
      ...(style && { [key.toLowerCase()]: () => toggleTextStyle(surface, style) }),
      z: shiftKey ? surface.redo : surface.undo,
      y: surface.redo,
      x: commands.cut,
      d: commands.duplicate,
      g: shiftKey ? commands.ungroup : commands.group,
      ']': () => commands.order(shiftKey ? 'front' : 'forward'),
      '[': () => commands.order(shiftKey ? 'back' : 'backward'),
    };
    const others: Partial<Record<string, () => unknown>> = {
      a: commands.selectAll,
      c: commands.copy,
      s: () => session.flush({ withPreview: true, isLeaving: false }),
      '0': () => surface.view.zoomTo(1),
      '=': () => surface.view.zoomBy(1.25),
      '+': () => surface.view.zoomBy(1.25),
      '-': () => surface.view.zoomBy(1 / 1.25),
    };
    const run = others[key.toLowerCase()] ?? (isEditable ? edits[key.toLowerCase()] : undefined);
    void run?.();
    return run !== undefined;
  }
  if (altKey) return false;
  // With Shift, the character depends on the keyboard layout.
  if (shiftKey && event.code === 'Digit1') {
    surface.view.showWhole();
    return true;
  }
  if (key === 'PageDown' || key === 'PageUp') {
    if (!isPageLoading(workspace)) turnPage(workspace, key === 'PageDown' ? 1 : -1);
    return true;
  }
  if (key === 'Escape') editor.cancel();
  else if (key === ' ' && !isButton) editor.holdSpace(true);
  else if (key === 'Enter' && !isButton) editor.finish();
  else if (!isEditable) return false;
  else if (key === 'Delete' || key === 'Backspace') {
    // As on boards, this deletes the texts of selected cells, and not their table.
    if (editor.store.getState().cells) editor.changeTable({ action: 'clear-cells' });
    else commands.remove();
  } else if (ARROWS[key] && surface.selected().length > 0) {
    const [x, y] = ARROWS[key];
    const step = shiftKey ? 10 : 1;
    commands.nudge(x * step, y * step);
  } else {
    const tool = key.length === 1 ? toolForKey(key, shiftKey) : undefined;
    if (!tool) return false;
    editor.chooseTool(tool);
  }
  return true;
}
