import { trackPosition } from '@blocknote/core';
import { NodeSelection, Selection } from 'prosemirror-state';
import { isInTable } from 'prosemirror-tables';
import type { PageRecord } from '../../../../../shared/channels/pages.ts';
import { codedError, codeOf } from '../../../../../shared/errors/codedError.ts';
import { PAGE_INLINE_IMAGE_TYPE } from '../../../../../shared/pages/pageBlocks.ts';
import { chooseFiles } from '../../../../bridge/index.ts';
import { i18n } from '../../../../locales/index.ts';
import { commonFailureTextOr } from '../../../../platform/errors/commonFailures.ts';
import { addToast, dismissToast } from '../../../../ui/index.ts';
import { noteInsert } from '../../state/pictureInserts.ts';
import {
  blockIdAt,
  findCurrentBlock,
  isEmptyParagraph,
  moveCursorBelow,
  type PageBlockInEditor,
  type PlaceBesideBlock,
  placeForImages,
} from '../currentBlock.ts';
import { placeBetweenBlocks } from '../cursorBetweenBlocks.ts';
import type { PageEditorCore } from '../pageSchema.tsx';
import { leaveSelectedNode } from '../typing/keepCursor.ts';
import { insertsOf } from '../undo.ts';
import { addToClosedPage } from './closedPage.ts';
import { INLINE_WIDTH, imageWidthInCell } from './contentInCells.ts';
import { openPage, uploadPageImage } from './pagePictures.ts';

const PAGE_CLOSED = 'page_closed';
const UNREADABLE = 'page_image_file_required';
const NOTICE = 'page-picture';
/** `uploadPageImage` converts formats that pages can't show, such as scanned TIFF plans. */
const FILES = 'image/*';

/**
 * Inserts the selected images below the block that has the cursor now, or above it if the cursor is at its start. In a table,
 * they belong to the text of the cell.
 */
export function choosePictureFor(editor: PageEditorCore): void {
  const { selection } = editor.prosemirrorState;
  if (isInTable(editor.prosemirrorState)) {
    void chooseInlinePicture(editor, imageWidthInCell(editor.prosemirrorView, selection.from));
    return;
  }
  const $cursor = placeBetweenBlocks(selection);
  const place = placeForImages($cursor ? { $from: $cursor, $to: $cursor } : selection);
  // The user may open another page before the dialog is closed.
  const page = openPage();
  void chooseFiles(FILES).then((files) => insertPictures(editor, files, place, page));
}

/** Inserts the selected images into the current line, or into a line below a selected block. */
export async function chooseInlinePicture(editor: PageEditorCore, width = INLINE_WIDTH): Promise<void> {
  const { selection } = editor.prosemirrorState;
  let position = trackPosition(editor, selection instanceof NodeSelection ? selection.to : selection.from);
  const page = openPage();
  const files = await chooseFiles(FILES);
  const isInText = editor.prosemirrorState.doc.resolve(position()).parent.inlineContent;
  if (files.length > 0 && !isInText && !editor.headless) {
    // Adds the line only now. It would stay empty if the user canceled the dialog.
    leaveSelectedNode(editor);
    // If several cells or the whole page are selected, the image comes before their first text.
    const { $from } = editor.prosemirrorState.selection;
    position = trackPosition(editor, Selection.findFrom($from, 1, true)?.from ?? $from.pos);
  }
  await insertInlinePictures(editor, files, position, width, page);
  editor.focus();
}

/** Images in a table cell belong to its text. As blocks, they would be placed below the table. */
export async function insertPicturesInCell(editor: PageEditorCore, files: readonly File[], at: number): Promise<void> {
  const width = imageWidthInCell(editor.prosemirrorView, at);
  await insertInlinePictures(editor, files, trackPosition(editor, at), width);
}

/**
 * The images come before what the user writes at the position during the upload, so that they don't split a word. If the
 * user leaves the page, they are added below the block.
 */
async function insertInlinePictures(
  editor: PageEditorCore,
  files: readonly File[],
  start: () => number,
  previewWidth: number,
  page = openPage(),
): Promise<void> {
  const place = { blockId: blockIdAt(editor.prosemirrorState.doc.resolve(start())), isAbove: false };
  let position = start;
  await insertsOf(editor).run(async ({ signal, apply }) => {
    for (const [index, file] of files.entries()) {
      if (signal.aborted) return;
      const url = await savePicture(editor, file, (error) => showFailureOn(page, error));
      if (editor.headless && page) return addToClosedPage(page, files.slice(index), place);
      const image = editor.pmSchema.nodes[PAGE_INLINE_IMAGE_TYPE];
      if (!url || !image) continue;
      const inserted = image.create({ url, name: file.name, previewWidth });
      apply(() => {
        const at = position();
        // Images within a line need a block that can contain text.
        if (!editor.prosemirrorState.doc.resolve(at).parent.inlineContent) return;
        editor.transact((change) => change.insert(at, inserted));
        position = trackPosition(editor, at + inserted.nodeSize);
      });
    }
  });
}

export async function insertPictures(
  editor: PageEditorCore,
  files: readonly File[],
  { blockId, isAbove }: PlaceBesideBlock,
  page = openPage(),
): Promise<void> {
  const start = (blockId && editor.getBlock(blockId)) || findCurrentBlock(editor, null);
  const cursor = trackPosition(editor, editor.prosemirrorState.selection.head);
  let last = start;
  if (files.length > 1) showNotice('info', 'picturesCopying');
  const failures: unknown[] = [];
  await insertsOf(editor).run(async ({ signal, apply }) => {
    signal.addEventListener('abort', () => dismissToast(NOTICE));
    for (const [index, file] of files.entries()) {
      if (signal.aborted) return;
      const url = await savePicture(editor, file, (error) => {
        failures.push(error);
        showFailureOn(page, error);
      });
      if (editor.headless && page) {
        const rest = { blockId: last?.id ?? null, isAbove: isAbove && last === start };
        return addToClosedPage(page, files.slice(index), rest);
      }
      // The block may have been deleted during the upload.
      const place = (last && editor.getBlock(last.id)) ?? findCurrentBlock(editor, null);
      if (!url || !place) continue;
      apply(() => {
        const side = isAbove && place.id === start?.id ? 'before' : 'after';
        [last] = editor.insertBlocks([{ type: 'image', props: { url, name: file.name } }], place, side);
      });
    }
    apply(() => {
      // If the user has continued to write, the rest of the word would end up below the images.
      const isWaiting = cursor() === editor.prosemirrorState.selection.head;
      if (!isAbove && start && last && last !== start) continueBelow(editor, start, isWaiting ? last : null);
    });
    if (files.length < 2 || signal.aborted || editor.headless) return;
    if (failures.length === 0) return showNotice('success', 'picturesCopied');
    // The error of a single image disappears while the others are still being uploaded.
    const words = i18n.t('pages:editor.picturesFailed', { count: failures.length });
    addToast({ type: 'warning', ...withReason(words, failures.at(-1)), duration: 0, replaceKey: NOTICE });
  });
}

/**
 * Moves the cursor below the last image, unless it is null. Removes the empty line where the images were inserted if the
 * cursor is not there.
 */
function continueBelow(editor: PageEditorCore, start: PageBlockInEditor, last: PageBlockInEditor | null): void {
  editor.transact(() => {
    if (last) moveCursorBelow(editor, last);
    const line = editor.getBlock(start.id);
    if (isEmptyParagraph(line) && findCurrentBlock(editor, null)?.id !== line.id) editor.removeBlocks([line]);
  });
}

/** Uploads an image for the page in the editor. If that fails, calls `onFailure` and returns null. */
export async function savePicture(editor: PageEditorCore, file: File, onFailure = showFailure): Promise<string | null> {
  try {
    requireOpenPage(editor);
    const url = await noteInsert(uploadPageImage(file));
    requireOpenPage(editor);
    return url;
  } catch (error) {
    onFailure(error);
    return null;
  }
}

/** If the user has only left the page, `addToClosedPage` uploads the image again and shows the result. */
function showFailureOn(page: PageRecord | undefined, error: unknown): void {
  if (!page || codeOf(error) !== PAGE_CLOSED) showFailure(error);
}

function showFailure(error: unknown): void {
  const code = codeOf(error);
  if (code === UNREADABLE) showNotice('error', 'pictureWrong');
  else if (code === PAGE_CLOSED) showNotice('error', 'pictureLeft');
  else addToast({ type: 'error', ...withReason(i18n.t('pages:editor.pictureFailed'), error), replaceKey: NOTICE });
}

/** Adds what the user can do, for example if the storage is full. */
function withReason(words: string, error: unknown): { title?: string; message: string } {
  const reason = codeOf(error) === UNREADABLE ? i18n.t('pages:editor.pictureWrong') : commonFailureTextOr(error, '');
  return reason ? { title: words, message: reason } : { message: words };
}

/** Throws if the user has left the page. Content that is inserted then is not saved. */
export function requireOpenPage({ headless }: PageEditorCore): void {
  if (headless) throw codedError(PAGE_CLOSED);
}

type Notice = 'picturesCopying' | 'picturesCopied' | 'pictureWrong' | 'pictureLeft';

function showNotice(type: 'info' | 'success' | 'error', text: Notice): void {
  addToast({ type, message: i18n.t(`pages:editor.${text}`), replaceKey: NOTICE });
}
