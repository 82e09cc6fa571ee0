/**
 * Handles content from other programs that is pasted into a page or dropped on it. Pages can only show stored images.
 */
import { createExtension, markdownToHTML, trackPosition } from '@blocknote/core';
import type { Slice } from 'prosemirror-model';
import { Plugin, Selection, TextSelection } from 'prosemirror-state';
import { cellAround, isInTable } from 'prosemirror-tables';
import { codeOf } from '../../../../../shared/errors/codedError.ts';
import type { PageBlock } from '../../../../../shared/pages/pageBlocks.ts';
import { extractPageImageAssetIds } from '../../../../../shared/pages/pageImages.ts';
import { captureAccountScope, invokeMain } from '../../../../bridge/index.ts';
import { i18n } from '../../../../locales/index.ts';
import { type CopiedFromBoard, readCopiedFromBoard } from '../../../../project/pictures/copiedFromBoard.ts';
import { showMissingImages } from '../../../../project/pictures/missingImages.ts';
import { addToast, dismissToast } from '../../../../ui/index.ts';
import { noteInsert } from '../../state/pictureInserts.ts';
import {
  emptyLineBelow,
  findLowestBlock,
  isEmptyParagraph,
  isKeptByImages,
  type PageBlockInEditor,
  type PlaceBesideBlock,
  placeForImages,
} from '../currentBlock.ts';
import { cursorAt, isBetweenBlocks, placeBetweenBlocks } from '../cursorBetweenBlocks.ts';
import { deleteText } from '../layout/textAcrossCells.ts';
import type { PageEditorCore, PagePartialBlock } from '../pageSchema.tsx';
import { markdownAsWritten } from '../typing/pastedText.ts';
import { beginUndoStep, insertsOf } from '../undo.ts';
import { addBlocksToClosedPage, addToClosedPage } from './closedPage.ts';
import { hasBlocksForPage, withImagesInCells } from './contentInCells.ts';
import { withImagesBetweenLines } from './imagesBetweenLines.ts';
import { insertPictures, insertPicturesInCell, requireOpenPage } from './insertPictures.ts';
import { readBlocksOfOtherProject } from './otherProjectPictures.ts';
import {
  outsideAddress,
  type PasteNotice,
  type PasteTarget,
  pasteHtmlWithCopiedImages,
  pasteMarkdownWithCopiedImages,
  pasteUriListImage,
} from './outsidePictures.ts';
import { openPage, uploadPageImage } from './pagePictures.ts';
import { groupOf } from './sideBySide.ts';

/** The editor marks its own content with this type. */
export const OWN_CONTENT = 'blocknote/html';

const PASTE_NOTICE = 'page-paste';

/** Returns false if the editor can handle the paste itself. */
export function pasteWithPictures({ clipboardData }: ClipboardEvent, editor: PageEditorCore): boolean {
  if (!clipboardData) return false;
  const isOwn = clipboardData.types.includes(OWN_CONTENT);
  const { selection } = editor.prosemirrorState;
  const place = placeBetweenBlocks(selection)?.pos;
  const { from, to } = place === undefined ? selection : { from: place, to: place };
  return (
    (isOwn
      ? takeFromOtherProject(editor, clipboardData, () => ownContentTarget(editor))
      : takeContent(clipboardData, editor, { from, to })) ||
    pasteBelowTable(editor, clipboardData.getData(isOwn ? OWN_CONTENT : 'text/html'))
  );
}

/** Returns false if the cursor is not in a table, or if the content fits into its cells. */
function pasteBelowTable(editor: PageEditorCore, html: string): boolean {
  const { from } = editor.prosemirrorState.selection;
  if (!isInTable(editor.prosemirrorState) || !hasBlocksForPage(editor, html)) return false;
  pasteTargetAt(editor, { from, to: from }).pasteHTML(html);
  return true;
}

/**
 * Drops text into a cell as if it were pasted there. The editor would split the table for several lines. Returns false for
 * other places, and for whole blocks, for example those that are dragged by their handles.
 */
function dropIntoCell(editor: PageEditorCore, event: DragEvent, { openStart }: Slice, isMoved: boolean): boolean {
  const { dataTransfer, clientX: left, clientY: top } = event;
  const place = editor.prosemirrorView?.posAtCoords({ left, top })?.pos;
  const html = dataTransfer?.getData(OWN_CONTENT) || dataTransfer?.getData('text/html') || '';
  const { selection, doc } = editor.prosemirrorState;
  if (place === undefined || (html && openStart === 0) || !cellAround(doc.resolve(place))) return false;
  if (isMoved && place >= selection.from && place <= selection.to) return true;
  const [from, to] = [trackPosition(editor, selection.from, 'right'), trackPosition(editor, selection.to)];
  beginUndoStep(editor);
  editor.transact((change) => change.setSelection(Selection.near(change.doc.resolve(place))));
  if (!html) editor.pasteText(dataTransfer?.getData('text/plain') ?? '');
  else if (!pasteBelowTable(editor, html)) editor.pasteHTML(html, true);
  if (isMoved)
    editor.transact((change) => {
      // Undo puts the text back in the same step.
      change.setMeta('appendedTransaction', change);
      deleteText(change, from(), to());
    });
  editor.focus();
  return true;
}

/** Returns false for blocks of the same project. `rememberPlace` returns the function that inserts the copied blocks. */
function takeFromOtherProject(
  editor: PageEditorCore,
  data: DataTransfer,
  rememberPlace: () => (html: string) => void,
): boolean {
  const copyBlocks = readBlocksOfOtherProject(data, data.getData(OWN_CONTENT));
  if (!copyBlocks) return false;
  pasteWhenCopied(editor, copyBlocks, rememberPlace(), 'blocks');
  return true;
}

function pasteWhenCopied(
  editor: PageEditorCore,
  copy: () => Promise<{ html: string; failedCount: number }>,
  paste: (html: string) => void,
  content: 'pictures' | 'blocks',
): void {
  const pasted = insertsOf(editor).run(async ({ signal, apply }) => {
    const notice = noticeUntil(signal, content);
    notice('copying', {});
    const { html, failedCount } = await copy();
    apply(() => paste(html));
    notice(failedCount ? 'failed' : 'copied', { failedCount });
  });
  noteInsert(pasted).catch((error) => {
    console.error('[pages] copied content could not be pasted:', error);
    showPasteFailure();
  });
}

/** Remembers the selection that the editor's own content replaces. The user may continue elsewhere meanwhile. */
function ownContentTarget(editor: PageEditorCore): (html: string) => void {
  const { selection } = editor.prosemirrorState;
  const [from, to] = [trackPosition(editor, selection.from), trackPosition(editor, selection.to)];
  const target = pasteTargetAt(editor, { from: selection.from, to: selection.to });
  return (html) => {
    // The user has left the page. Blocks that were cut from another page would be lost.
    if (editor.headless) return target.pasteHTML(html);
    const current = editor.prosemirrorState.selection;
    const paste = () => pasteBelowTable(editor, html) || editor.pasteHTML(html, true);
    if (current.eq(selection)) return void paste();
    const cursor = trackPosition(editor, current.anchor);
    editor.transact((change) =>
      change.setSelection(TextSelection.between(change.doc.resolve(from()), change.doc.resolve(to()))),
    );
    paste();
    editor.transact((change) => {
      const place = change.doc.resolve(cursor());
      change.setSelection(isBetweenBlocks(place) ? cursorAt(place) : Selection.near(place));
    });
  };
}

/** The editor itself would insert images with external addresses, which are lost when the page is saved. */
export const dropWithPictures = createExtension(({ editor }) => ({
  key: 'dropWithPictures',
  prosemirrorPlugins: [
    new Plugin({
      props: { handleDrop: (_view, event, slice, isMoved) => dropIntoCell(editor, event, slice, isMoved) },
    }),
  ],
  mount({ dom, signal }) {
    /** The empty area around the text also belongs to the page. */
    const isOnPage = ({ target }: DragEvent) =>
      editor.isEditable && target instanceof Element && (dom.contains(target) || target.contains(dom));
    const acceptFiles = (event: DragEvent) => {
      if (event.dataTransfer?.types.includes('Files') && isOnPage(event)) event.preventDefault();
    };
    const onDrop = (event: DragEvent) => {
      const { dataTransfer, clientX: left, clientY: top } = event;
      if (!dataTransfer || !isOnPage(event)) return;
      const { doc } = editor.prosemirrorState;
      // Files that were dropped while the page was opening can lie below its text.
      const { from: nearest } = top < dom.getBoundingClientRect().top ? Selection.atStart(doc) : Selection.atEnd(doc);
      const pos = editor.prosemirrorView?.posAtCoords({ left, top })?.pos ?? nearest;
      const range = { from: pos, to: pos, y: top };
      const isTaken = dataTransfer.types.includes(OWN_CONTENT)
        ? takeFromOtherProject(editor, dataTransfer, () => pasteTargetAt(editor, range).pasteHTML)
        : takeContent(dataTransfer, editor, range);
      if (!isTaken) return;
      event.preventDefault();
      event.stopPropagation();
    };
    // Capture the event before the editor's own listeners, which handle every drop.
    // If the editor appears below the files right before the drop, there is only a `dragenter` event.
    for (const type of ['dragenter', 'dragover'] as const) document.addEventListener(type, acceptFiles, { signal });
    document.addEventListener('drop', onDrop, { capture: true, signal });
  },
}));

interface DropRange {
  from: number;
  to: number;
  /** Where the content was dropped in the window. */
  y?: number;
}

function takeContent(data: DataTransfer, editor: PageEditorCore, range: DropRange): boolean {
  const html = data.getData('text/html');
  const fromBoard = readCopiedFromBoard(html);
  if (fromBoard?.hasImages || fromBoard?.hasSketch) {
    const page = openPage();
    const copy = () => fromBoard.readHtml((image) => uploadPageImage(image, invokeMain, page));
    if (fromBoard.text) pasteWhenCopied(editor, copy, pasteTargetAt(editor, range).pasteHTML, 'pictures');
    else void insertImagesOfBoard(editor, fromBoard, range);
    return true;
  }
  const files = [...(data.files ?? [])];
  const images = files.filter(({ type }) => type.startsWith('image/'));
  if (images.length < files.length) {
    // Pages have no block for other files, and the editor would ignore them without a message.
    addToast({ type: 'error', message: i18n.t('pages:editor.onlyPictures'), replaceKey: 'page-wrong-files' });
    if (images.length === 0) return true;
  }
  if (images.length > 0 && (!html || isShownByImage(html))) {
    void insertFiles(editor, images, range.from, placeIn(editor, range));
    return true;
  }
  const words = data.getData('text/plain');
  const addresses = data.getData('text/uri-list');
  const paste = html
    ? hasOutsidePicture(html) && pasteHtmlWithCopiedImages
    : /!\[[^\]]*\]\(\s*<?https?:/.test(words)
      ? pasteMarkdownWithCopiedImages
      : /^https?:/m.test(addresses) && pasteUriListImage;
  if (!paste) return false;
  const pasted = insertsOf(editor).run(({ signal, apply }) => {
    const target = pasteTargetAt(editor, range, apply);
    return paste(target, html || words || addresses, noticeUntil(signal), captureAccountScope());
  });
  noteInsert(pasted).catch((error) => {
    // If the account has changed, the content must not be pasted into a page of the next one.
    if (codeOf(error) === 'account_changed') return;
    console.error('[pages] content could not be pasted:', error);
    showPasteFailure();
  });
  return true;
}

function insertFiles(
  editor: PageEditorCore,
  images: readonly File[],
  at: number,
  place: PlaceBesideBlock,
): Promise<void> {
  const isInCell = cellAround(editor.prosemirrorState.doc.resolve(at)) !== null;
  return isInCell ? insertPicturesInCell(editor, images, at) : insertPictures(editor, images, place);
}

function placeIn(editor: PageEditorCore, { from, to, y }: DropRange): PlaceBesideBlock {
  const { doc } = editor.prosemirrorState;
  const { blockId, isAbove } = placeForImages({ $from: doc.resolve(from), $to: doc.resolve(to) });
  return { blockId, isAbove: isInUpperHalf(editor, blockId, y) ?? isAbove };
}

/** Otherwise, a letterhead that is dropped at the top of an estimate would appear below it. Returns null for texts. */
function isInUpperHalf(editor: PageEditorCore, blockId: string | null, y: number | undefined): boolean | null {
  if (y === undefined || Array.isArray(editor.getBlock(blockId ?? '')?.content)) return null;
  const box = editor.domElement?.querySelector(`[data-id="${blockId}"]`)?.getBoundingClientRect();
  return box ? y < box.top + box.height / 2 : null;
}

async function insertImagesOfBoard(editor: PageEditorCore, copied: CopiedFromBoard, range: DropRange): Promise<void> {
  const page = openPage();
  const place = placeIn(editor, range);
  const position = trackPosition(editor, range.from);
  try {
    const images = await insertsOf(editor).run(async ({ signal }) => {
      const read = await noteInsert(copied.readImages());
      return signal.aborted ? [] : read;
    });
    if (images.length === 0) return;
    if (editor.headless && page) return await addToClosedPage(page, images, place);
    requireOpenPage(editor);
    await insertFiles(editor, images, position(), place);
  } catch (error) {
    console.error('[pages] images of a board could not be pasted:', error);
    showPasteFailure();
  }
}

function hasOutsidePicture(html: string): boolean {
  const content = new DOMParser().parseFromString(html, 'text/html');
  return [...content.querySelectorAll('img')].some((image) => outsideAddress(image.getAttribute('src')));
}

/** Returns whether the copied image shows everything that the HTML describes. */
function isShownByImage(html: string): boolean {
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  const text = body.textContent.trim();
  const slideObjects = body.querySelector('[data-slide-objects]');
  // The HTML of slides only contains texts, so photos and shapes would be lost.
  if (slideObjects) return !text || slideObjects.hasAttribute('data-slide-photos');
  const images = [...body.querySelectorAll('img')];
  // Browsers and Word copy a single image both as a file and as an address. Many websites refuse to send it to other
  // programs, and pages must not read the temporary files of Word.
  return !text && images.length > 0 && (images.length === 1 || images.every(({ src }) => src.startsWith('file:')));
}

/**
 * Remembers where to insert the content, because the user may continue elsewhere while the images are copied. The
 * content becomes separate blocks: the editor would indent an image that is pasted at the end of a line.
 */
function pasteTargetAt(
  editor: PageEditorCore,
  range: DropRange,
  apply = (change: () => void) => change(),
): PasteTarget {
  const [from, to] = [trackPosition(editor, range.from), trackPosition(editor, range.to)];
  const isAtCursor = isSelected(editor.prosemirrorState.selection, range);
  const page = openPage();
  const start = placeIn(editor, range);
  const insert = (blocks: PagePartialBlock[]) => {
    // Until the images are copied, the page doesn't show the pasted text either, and the user may have left it.
    if (editor.headless && page) {
      const adding = addBlocksToClosedPage(page, blocks as unknown as PageBlock[], start);
      void noteInsert(adding).then((isAdded) => {
        if (!isAdded) showPasteFailure();
      });
      return;
    }
    requireOpenPage(editor);
    editor.transact((change) => {
      const isWaiting = isAtCursor && isSelected(change.selection, { from: from(), to: to() });
      const isInCell = cellAround(change.selection.$from) !== null;
      const placeAt = (end: number) =>
        placeForImages({ $from: change.doc.resolve(from()), $to: change.doc.resolve(end) });
      const selected = editor.getBlock(placeAt(from()).blockId ?? '');
      const hasText = blocks.some(({ type }) => type !== 'image');
      // Text can't replace an image in a row, so it comes below the row, and the image stays.
      const row = selected && hasText && groupOf(editor, selected);
      const isKept = !hasText && isKeptByImages(change.doc.nodeAt(from()));
      if (!row && !isKept && from() < to()) deleteText(change, from(), to());
      const place = placeAt(isKept ? to() : from());
      const block = row || editor.getBlock(place.blockId ?? '');
      if (!block || blocks.length === 0) return;
      const isEmptyLine = isEmptyParagraph(block);
      const isInRow = row && row.id !== selected?.id;
      const isAbove = !isEmptyLine && !isInRow && (range.y === undefined ? place : start).isAbove;
      const inserted = isEmptyLine
        ? editor.replaceBlocks([block], blocks).insertedBlocks
        : editor.insertBlocks(blocks, block, isAbove ? 'before' : 'after');
      const last = inserted.at(-1);
      if (isWaiting && !isInCell && !isAbove && last) continueAfter(editor, last);
    });
  };
  const pasteHTML = (html: string) => {
    const blocks = editor.tryParseHTMLToBlocks(withImagesBetweenLines(withImagesInCells(html)));
    apply(() => insert(blocks));
    return extractPageImageAssetIds(blocks);
  };
  return { pasteHTML, pasteMarkdown: (markdown) => pasteHTML(markdownToHTML(markdownAsWritten(markdown))) };
}

/** Returns false if the user has moved on, or has dropped the content at another place. */
function isSelected(selection: Selection, { from, to }: { from: number; to: number }): boolean {
  return selection.from === from && selection.to === to;
}

/** Otherwise, what the user writes or pastes next would come before the pasted content. */
function continueAfter(editor: PageEditorCore, last: PageBlockInEditor): void {
  const lowest = findLowestBlock(last);
  if (Array.isArray(lowest.content)) {
    editor.setTextCursorPosition(lowest, 'end');
    return;
  }
  const line = emptyLineBelow(editor, last);
  if (line) editor.setTextCursorPosition(line);
}

function showPasteFailure(): void {
  addToast({ type: 'error', message: i18n.t('pages:editor.pictureFailed'), replaceKey: PASTE_NOTICE });
}

/** Hides the progress of a paste that the user cancels. */
function noticeUntil(signal: AbortSignal, content: 'pictures' | 'blocks' = 'pictures'): PasteNotice {
  signal.addEventListener('abort', () => dismissToast(PASTE_NOTICE));
  return (kind, { failedCount = 0, copiedCount }) => {
    if (signal.aborted) return;
    if (kind === 'failed' && copiedCount === 0) return void showMissingImages(PASTE_NOTICE);
    const words = {
      copying: i18n.t(`pages:editor.${content}Copying`),
      copied: i18n.t(`pages:editor.${content}Copied`),
      failed: i18n.t(`pages:editor.${content}Failed`, { count: failedCount }),
    };
    const type = { copying: 'info', copied: 'success', failed: 'warning' } as const;
    addToast({ type: type[kind], message: words[kind], replaceKey: PASTE_NOTICE });
  };
}
