import type { FabricObject } from 'fabric';
import { useEffect } from 'react';
import type { Size } from '../../../../shared/board/model.ts';
import { textToLines } from '../../../../shared/board/table/tableTransfer.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { textsAndTables } from '../../../board/clipboard/copiedParts.ts';
import {
  alternativeTextsOf,
  embeddedImages,
  hasLinkedImages,
  readFullImages,
} from '../../../board/clipboard/readTransfer.ts';
import { isLetter, needsKey, WAITING_FIELD } from '../../../board/keyboard/isEditableTarget.ts';
import { hasOnlyCells, type PastedTable, readCells, readWholeTable } from '../../../board/nodes/table/readCells.ts';
import { plainTextOf, withListMarkers } from '../../../board/text/sanitizeBoardHtml.ts';
import { shownPlainText, withShownText } from '../../../board/text/shownText.ts';
import { textWithBullets } from '../../../board/text/wordBullets.ts';
import { i18n } from '../../../locales/index.ts';
import { type CopiedFromBoard, readBoardSelection } from '../../../project/pictures/copiedFromBoard.ts';
import { showMissingImages } from '../../../project/pictures/missingImages.ts';
import { addToast, dismissToast } from '../../../ui/index.ts';
import { isUnknownToSlides } from '../editor/boardObjects.ts';
import { captionedImages } from '../editor/captionedImages.ts';
import { copiedObjects } from '../editor/clipboard.ts';
import type { Workspace } from '../editor/createWorkspace.ts';
import { type CharacterLook, toggleTextStyle } from '../editor/selectionRecord.ts';
import { isPageLoading } from '../editor/waitingInput.ts';
import { boardDocumentSources, type DocumentSourceEntry, readDocumentSource } from '../import/documentSources.ts';
import { toolForKey } from '../tools/toolList.ts';

const ARROWS: Readonly<Record<string, readonly [number, number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

type PasteTarget = Pick<
  Workspace,
  'insertPictures' | 'insertFromBoard' | 'insertText' | 'insertTable' | 'takeFiles'
> & {
  editor: Pick<Workspace['editor'], 'pasteCells'>;
  commands: Pick<Workspace['commands'], 'paste'>;
  surface: { page: () => Size | null };
};

/** Handles the shortcuts of the canvas, unless the focus is in a text field or a dialog is open. */
export function useShortcuts(workspace: Workspace | null): void {
  useEffect(() => {
    if (!workspace) return;
    const { editor } = workspace;
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.defaultPrevented || event.isComposing) return;
      if (isElsewhere(event.target, event.key) && !isStyleKeyInText(event)) return;
      // A click on a zoom button takes the focus from an open text, but the user goes on typing in it.
      if (isTyping(event) && editor.focusOpenText(event)) return;
      if (runShortcut(workspace, event)) event.preventDefault();
    };
    const onKeyUp = ({ key }: KeyboardEvent) => key === ' ' && editor.holdSpace(false);
    // The window receives no keyup event if the key is released in another one.
    const onBlur = () => editor.holdSpace(false);
    const onPaste = (event: ClipboardEvent) => {
      if (event.defaultPrevented || isElsewhere(event.target)) return;
      event.preventDefault();
      pasteWhenLoaded(workspace, event.clipboardData);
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
      // It says that the slides are view-only, which would be wrong on the next page.
      dismissToast(VIEW_ONLY_NOTICE);
    };
  }, [workspace]);
}

const VIEW_ONLY_NOTICE = 'view-only';

const TEXTS_ON_CANVAS = '[data-slide-stage] textarea';

function isElsewhere(target: EventTarget | null, key = ''): boolean {
  return target instanceof HTMLElement && !target.hasAttribute(WAITING_FIELD) && needsKey(target, key);
}

/** Space presses the button that has the focus. */
function isTyping(event: KeyboardEvent): boolean {
  const { key } = event;
  return key === 'Backspace' || key === 'Delete' || key in ARROWS || (key !== ' ' && isLetter(event));
}

const STYLE_KEYS: Readonly<Record<string, CharacterLook>> = {
  b: 'bold',
  i: 'italic',
  u: 'underline',
};

export function isStyleKey(event: KeyboardEvent): boolean {
  return (event.ctrlKey || event.metaKey) && keyNameOf(event).toLowerCase() in STYLE_KEYS;
}

/** In an open text or cell, these change its style. The other shortcuts with Ctrl belong to the text field. */
function isStyleKeyInText(event: KeyboardEvent): boolean {
  return isStyleKey(event) && event.target instanceof Element && event.target.matches(TEXTS_ON_CANVAS);
}

/** Returns false for users who may only view the slides, while another user edits them, and while a page is loading. */
export function canEdit({ surface, session }: Workspace): boolean {
  return surface.page()?.isReadOnly === false && !isPageLoading(session, surface);
}

/** While another page is loading, the pasted objects would be lost together with the previous one. */
export function pasteWhenLoaded(workspace: Workspace, transfer: DataTransfer | null): void {
  // The browser clears the data after the event, so read it now.
  const paste = readPaste(transfer);
  workspace.whenLoaded(() => canEdit(workspace) && paste(workspace));
}

/**
 * Returns a function that pastes the content that was copied last: objects of slides, or tables, images and texts from
 * boards and other programs.
 */
export function readPaste(transfer: Pick<DataTransfer, 'files' | 'getData'> | null): (workspace: PasteTarget) => void {
  const html = transfer?.getData('text/html') ?? '';
  const copied = copiedObjects(html);
  const plain = textWithBullets(shownPlainText(transfer?.getData('text/plain').trim() ?? '', html), html);
  const fromBoard = copied ? null : readBoardSelection(html);
  const other = copied || fromBoard?.isPlain === false ? null : transfer;
  const cells = other && readCells(other);
  const table = other && readWholeTable(other);
  // Spreadsheets also put an image of the cells on the clipboard, and write quotes around cells with several lines.
  const isOfCells = transfer !== null && hasOnlyCells(transfer);
  const lines = isOfCells ? textToLines(plain).map((line) => line.join('\t')) : plain.split(/\r?\n/);
  const files = isOfCells ? [] : [...(transfer?.files ?? [])];
  const pictures = files.filter(({ type }) => type.startsWith('image/'));
  const embedded = other && pictures.length === 0 ? embeddedImages(other.getData('text/html')) : [];
  // The copied text also contains the names of the images.
  const names = embedded.length ? alternativeTextsOf(html) : new Set();
  const words = lines.filter((line) => !names.has(line)).join('\n');
  const shown = other ? withShownText(html, other.getData('text/plain')) : '';
  const mixed = embedded.length || !isOfCells ? textsAndTables(shown).map(plainPart) : [];
  const parts = mixed.some((part) => part.table) ? mixed : words ? [{ text: words, table }] : [];
  const lacksImages = other !== null && pictures.length === 0 && hasLinkedImages(other.getData('text/html'));
  return (workspace) => {
    const { commands, editor, insertPictures, insertTable, surface, takeFiles } = workspace;
    const page = embedded.length ? surface.page() : null;
    const captioned = page && captionedImages(shown, page);
    if (lacksImages) void showMissingImages();
    if (copied) void commands.paste(copied);
    else if (cells && editor.pasteCells(cells)) return;
    else if (table?.isWhole && !embedded.length) insertTable(table.table);
    else if (fromBoard) {
      takeCards(workspace, fromBoard);
      workspace.insertFromBoard(fromBoard);
    } else if (pictures.length < files.length) takeFiles(Promise.resolve(files));
    else if (pictures.length) void insertPictures(pictures);
    else if (captioned) workspace.insertFromBoard(captioned);
    else if (embedded.length) void insertTogether(workspace, readFullImages(html), parts);
    else insertParts(workspace, parts);
  };
}

/** Imports the copied PDFs and presentations as pages, and tells the user if slides can't show other items. */
function takeCards({ takeFiles }: PasteTarget, { cards, boardId }: CopiedFromBoard): void {
  const documents = boardDocumentSources(cards);
  if (documents.length) takeFiles(readDocuments(documents, boardId));
  if (documents.length === cards.filter(isUnknownToSlides).length) return;
  addToast({ type: 'warning', message: i18n.t('markup:notice.cardsLeftOut') });
}

/** Leaves out documents that can't be read now, and tells the user. */
async function readDocuments(documents: readonly DocumentSourceEntry[], boardId: ProjectId): Promise<File[]> {
  const failed: string[] = [];
  const files = await Promise.all(
    documents.map((entry) =>
      readDocumentSource(entry, boardId).catch((error: unknown) => {
        console.warn('[slides] a copied document could not be read:', error);
        failed.push(entry.name);
        return [];
      }),
    ),
  );
  if (failed.length) {
    const message = i18n.t('markup:documentPicker.readFailed', { name: failed.join(', ') });
    addToast({ type: 'error', message, duration: 0 });
  }
  return files.flat();
}

/** A text, or a table with its text. */
interface PastedPart {
  text: string;
  table: PastedTable | null;
}

function plainPart(part: ReturnType<typeof textsAndTables>[number]): PastedPart {
  const text = plainTextOf(withListMarkers(part.textHtml)).trim();
  return { text, table: part.kind === 'table' ? part.table : null };
}

/** The texts come last, or the images would cover them. */
async function insertTogether(
  workspace: PasteTarget,
  images: Promise<readonly File[]>,
  parts: readonly PastedPart[],
): Promise<void> {
  const undoKey = crypto.randomUUID();
  const textBelow = parts.map(({ text }) => text).join('\n');
  const added = await workspace.insertPictures(images, undefined, { textBelow, undoKey });
  if (added) insertParts(workspace, parts, added, undoKey);
}

function insertParts(
  { insertText, insertTable }: PasteTarget,
  parts: readonly PastedPart[],
  above: readonly FabricObject[] = [],
  undoKey: string = crypto.randomUUID(),
): void {
  const inserted = [...above];
  for (const { text, table } of parts) {
    const place = { above: [...inserted], undoKey };
    inserted.push(table?.isWhole ? insertTable(table.table, place) : insertText(text, place));
  }
  if (parts.some(({ table }) => table?.isWhole === false)) {
    addToast({ type: 'warning', message: i18n.t('markup:notice.tableAsText') });
  }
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

function turnPage({ session, whenLoaded }: Workspace, step: 1 | -1): void {
  whenLoaded(() => {
    const { document } = session.store.getState();
    const open = document?.pages.findIndex(({ id }) => id === document.activePageId) ?? 0;
    const next = document?.pages[open + step];
    if (next) void session.openPage(next.id);
  });
}

/** Returns whether the key is a shortcut. */
function runShortcut(workspace: Workspace, event: KeyboardEvent): boolean {
  const { editor, surface, commands, session } = workspace;
  const { shiftKey, ctrlKey, metaKey, altKey } = event;
  const key = keyNameOf(event);
  const isButton = event.target instanceof HTMLButtonElement || event.target instanceof HTMLAnchorElement;
  const isEditable = surface.page()?.isReadOnly === false;
  /** Otherwise, Ctrl+Z would be ignored right after a page was turned and an object pasted there. */
  const editWhenLoaded = (edit: () => unknown) => workspace.whenLoaded(() => canEdit(workspace) && void edit());
  if (ctrlKey || metaKey) {
    const style = STYLE_KEYS[key.toLowerCase()];
    const toggleStyle = (look: CharacterLook) => editor.toggleFieldStyle(look) || toggleTextStyle(surface, look);
    const edits: Partial<Record<string, () => unknown>> = {
      ...(style && { [key.toLowerCase()]: () => toggleStyle(style) }),
      z: shiftKey ? surface.redo : surface.undo,
      y: surface.redo,
      x: commands.cut,
      d: commands.duplicate,
      g: shiftKey ? commands.ungroup : commands.group,
      ']': () => commands.order(shiftKey ? 'front' : 'forward'),
      '[': () => commands.order(shiftKey ? 'back' : 'backward'),
    };
    const others: Partial<Record<string, () => unknown>> = {
      // Right after a page turn, the canvas still has the objects of the previous page.
      a: () => workspace.whenLoaded(commands.selectAll),
      c: () => workspace.whenLoaded(commands.copy),
      s: () => session.flush({ withPreview: true, isLeaving: false }),
      '0': () => surface.view.zoomTo(1),
      '=': () => surface.view.zoomBy(1.25),
      '+': () => surface.view.zoomBy(1.25),
      '-': () => surface.view.zoomBy(1 / 1.25),
    };
    const run = others[key.toLowerCase()];
    const edit = isEditable ? edits[key.toLowerCase()] : undefined;
    if (run) void run();
    else if (edit) editWhenLoaded(edit);
    return run !== undefined || edit !== undefined;
  }
  if (altKey) return false;
  // With Shift, the character depends on the keyboard layout.
  if (shiftKey && event.code === 'Digit1') {
    surface.view.showWhole();
    return true;
  }
  if (key === 'PageUp' || key === 'PageDown') {
    // Each press waits for its page. A held key must not, or pages would go on turning long after it is released.
    if (!event.repeat || !isPageLoading(session, surface)) turnPage(workspace, key === 'PageDown' ? 1 : -1);
    return true;
  }
  if (key === 'Escape') editor.cancel();
  else if (key === ' ' && !isButton) editor.holdSpace(true);
  else if (key === 'Enter' && !isButton) editor.finish();
  else if (!isEditable) {
    // A colleague can start to edit while the user pauses in a text, whose next letters then come here. Space only comes here
    // if it presses a button.
    if (surface.page() && key !== ' ' && isLetter(event)) {
      addToast({ type: 'warning', message: i18n.t('markup:notice.viewOnly'), replaceKey: VIEW_ONLY_NOTICE });
    }
    return false;
  } else if (key === 'Delete' || key === 'Backspace') {
    // As on boards, this deletes the texts of selected cells, and not their table.
    const clearCells = () => editor.changeTable({ action: 'clear-cells' });
    editWhenLoaded(() => (editor.store.getState().cells ? clearCells() : commands.remove()));
  } else if (ARROWS[key] && surface.selected().length > 0) {
    const [x, y] = ARROWS[key];
    const step = shiftKey ? 10 : 1;
    editWhenLoaded(() => commands.nudge(x * step, y * step));
  } else {
    const tool = key.length === 1 ? toolForKey(key, shiftKey) : undefined;
    if (!tool) return false;
    editWhenLoaded(() => editor.chooseTool(tool));
  }
  return true;
}
