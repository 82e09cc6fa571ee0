import { trackPosition } from '@blocknote/core';
import { codeOf } from '../../../../../shared/errors/codedError.ts';
import { PAGE_INLINE_IMAGE_TYPE } from '../../../../../shared/pages/pageBlocks.ts';
import { chooseFiles } from '../../../../bridge/index.ts';
import { i18n } from '../../../../locales/index.ts';
import { addToast } from '../../../../ui/index.ts';
import { findCurrentBlock } from '../currentBlock.ts';
import type { PageEditorCore } from '../pageSchema.tsx';
import { uploadPageImage } from './pagePictures.ts';

const FILES = 'image/png,image/jpeg,image/webp,image/gif';
/** About the height of two lines. */
const INLINE_WIDTH = 48;

/** The chosen images are placed below the block that has the cursor now. */
export function choosePictureFor(editor: PageEditorCore): void {
  const blockId = findCurrentBlock(editor, null)?.id ?? null;
  void chooseFiles(FILES).then((files) => insertPictures(editor, files, blockId));
}

/** The chosen images are placed in the line with the cursor, like letters. */
export async function chooseInlinePicture(editor: PageEditorCore): Promise<void> {
  const position = trackPosition(editor, editor.prosemirrorState.selection.from, 'right');
  for (const file of await chooseFiles(FILES)) {
    const url = await savePicture(file);
    const image = editor.pmSchema.nodes[PAGE_INLINE_IMAGE_TYPE];
    if (!url || !image) continue;
    editor.transact((change) => {
      // An image cannot be placed next to a block that has no text.
      const place = change.doc.resolve(position());
      if (place.parent.inlineContent)
        change.insert(place.pos, image.create({ url, name: file.name, previewWidth: INLINE_WIDTH }));
    });
  }
  editor.focus();
}

async function insertPictures(editor: PageEditorCore, files: readonly File[], blockId: string | null): Promise<void> {
  const start = findCurrentBlock(editor, blockId);
  let last = start;
  for (const file of files) {
    const url = await savePicture(file);
    // The block may have been deleted during the upload.
    const place = (last && editor.getBlock(last.id)) ?? findCurrentBlock(editor, null);
    if (!url || !place) continue;
    [last] = editor.insertBlocks([{ type: 'image', props: { url, name: file.name } }], place, 'after');
  }
  if (start && last && last !== start) goOnBelow(editor, start, last);
}

/** The next words stand below the pictures; an empty line from before them has had its use. */
function goOnBelow(editor: PageEditorCore, start: PlacedBlock, last: PlacedBlock): void {
  editor.transact(() => {
    const next = editor.getNextBlock(last) ?? editor.insertBlocks([{ type: 'paragraph' }], last, 'after')[0];
    if (next) editor.setTextCursorPosition(next, 'start');
    const line = editor.getBlock(start.id);
    const isEmpty = line?.type === 'paragraph' && Array.isArray(line.content) && line.content.length === 0;
    if (isEmpty) editor.removeBlocks([line]);
  });
}

type PlacedBlock = ReturnType<PageEditorCore['getTextCursorPosition']>['block'];

/** Returns null, and tells the user, if the image could not be saved. */
export async function savePicture(file: File): Promise<string | null> {
  try {
    return await uploadPageImage(file);
  } catch (error) {
    const isWrong = codeOf(error) === 'page_image_file_required';
    addToast({
      type: 'error',
      message: i18n.t(isWrong ? 'pages:editor.pictureWrong' : 'pages:editor.pictureFailed'),
      replaceKey: 'page-picture',
    });
    return null;
  }
}
