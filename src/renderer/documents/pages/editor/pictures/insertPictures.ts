/** Uploads images and inserts them at the cursor, with messages about failures. */
import { trackPosition } from '@blocknote/core';
import { codedError, codeOf } from '../../../../../shared/errors/codedError.ts';
import { chooseFiles, invokeMain } from '../../../../bridge/index.ts';
import { i18n } from '../../../../locales/index.ts';
import { commonFailureTextOr } from '../../../../platform/errors/commonFailures.ts';
import { showMissingImages } from '../../../../project/pictures/missingImages.ts';
import { addToast } from '../../../../ui/index.ts';
import { findCurrentBlock } from '../currentBlock.ts';
import type { PageEditorCore, PagePartialBlock } from '../pageSchema.tsx';
import { leaveSelectedBlock } from '../typing/safeTyping.ts';
import type { PasteNotice } from './outsidePictures.ts';
import { duringUpload, openPage, uploadPageImage } from './pagePictures.ts';

const NOTICE = 'page-picture';
const PAGE_CLOSED = 'page_closed';
/** `uploadPageImage` converts formats that pages can't show, such as scanned TIFF plans. */
const FILES = 'image/*';
/** In pixels, about the height of two lines. */
const INLINE_WIDTH = 48;

type Insert = (blocks: PagePartialBlock[]) => void;

/**
 * Returns a function that inserts blocks below the line that has the cursor now, or above it if it is empty. The user may
 * continue elsewhere during an upload.
 */
export function insertAtCursor(editor: PageEditorCore, blockId: string | null = null): Insert {
  let place = (blockId && editor.getBlock(blockId)) || findCurrentBlock(editor, null);
  return (blocks) => {
    if (editor.headless) throw codedError(PAGE_CLOSED);
    const line = (place && editor.getBlock(place.id)) ?? findCurrentBlock(editor, null);
    if (!line) return;
    const isEmpty = Array.isArray(line.content) && line.content.length === 0;
    const inserted = editor.insertBlocks(blocks, line, isEmpty ? 'before' : 'after');
    if (!isEmpty) place = inserted.at(-1);
  };
}

export async function choosePictures(editor: PageEditorCore): Promise<void> {
  const insert = insertAtCursor(editor);
  await insertPictures(await chooseFiles(FILES), insert);
}

export async function insertPictures(files: readonly File[], insert: Insert): Promise<void> {
  await uploadAll(files, (url, name) => insert([{ type: 'image', props: { url, name } }]));
}

/** Inserts images within the current line. The user may continue elsewhere during an upload. */
export async function chooseInlinePictures(editor: PageEditorCore): Promise<void> {
  const files = await chooseFiles(FILES);
  if (files.length === 0) return;
  leaveSelectedBlock(editor);
  let place = trackPosition(editor, editor.prosemirrorState.selection.to);
  await uploadAll(files, (url, name) => {
    if (editor.headless) throw codedError(PAGE_CLOSED);
    const image = editor.pmSchema.node('inlineImage', { url, name, previewWidth: INLINE_WIDTH });
    const start = place();
    editor.transact((change) => change.insert(start, image));
    place = trackPosition(editor, start + image.nodeSize);
  });
}

async function uploadAll(files: readonly File[], insert: (url: string, name: string) => void): Promise<void> {
  if (files.length === 0) return;
  const failures: unknown[] = [];
  const upload = async () => {
    const page = openPage();
    for (const file of files) {
      try {
        insert(await uploadPageImage(file, invokeMain, page), file.name);
      } catch (error) {
        failures.push(error);
        if (codeOf(error) === PAGE_CLOSED) return;
      }
    }
  };
  showPasteNotice('copying', {});
  await duringUpload(upload());
  if (failures.length > 0) showFailure(failures.at(-1), failures.length);
  else showPasteNotice('copied', {});
}

export function showFailure(error: unknown, count = 1): void {
  console.warn('[pages] images could not be added:', error);
  const reasons = { [PAGE_CLOSED]: 'pictureLeft', page_image_file_required: 'pictureWrong' } as const;
  const known = reasons[codeOf(error) as keyof typeof reasons];
  const title = i18n.t('pages:editor.picturesFailed', { count });
  const reason = known ? i18n.t(`pages:editor.${known}`) : commonFailureTextOr(error, '');
  addToast({ type: 'error', ...(reason ? { title, message: reason } : { message: title }), replaceKey: NOTICE });
}

export const showPasteNotice: PasteNotice = (kind, { failedCount = 0, copiedCount }) => {
  if (kind === 'failed' && copiedCount === 0) return void showMissingImages(NOTICE);
  const words = {
    copying: i18n.t('pages:editor.picturesCopying'),
    copied: i18n.t('pages:editor.picturesCopied'),
    failed: i18n.t('pages:editor.picturesFailed', { count: failedCount }),
  };
  const type = { copying: 'info', copied: 'success', failed: 'warning' } as const;
  addToast({ type: type[kind], message: words[kind], replaceKey: NOTICE });
};
