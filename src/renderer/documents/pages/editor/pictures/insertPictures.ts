import { codeOf } from '../../../../../shared/errors/codedError.ts';
import { i18n } from '../../../../locales/index.ts';
import { addToast } from '../../../../ui/index.ts';
import type { PageEditorCore } from '../pageSchema.tsx';
import { uploadPageImage } from './pagePictures.ts';

/** Lets somebody choose pictures, which then stand after the block that is being written. */
export function choosePictureFor(editor: PageEditorCore): void {
  const input = document.createElement('input');
  input.type = 'file';
  input.accept = 'image/png,image/jpeg,image/webp,image/gif';
  input.multiple = true;
  input.onchange = () => void insertPictures(editor, [...(input.files ?? [])]);
  input.click();
}

export async function insertPictures(editor: PageEditorCore, files: readonly File[]): Promise<void> {
  let { block } = editor.getTextCursorPosition();
  const start = block;
  for (const file of files) {
    const url = await savePicture(file);
    if (!url || !editor.getBlock(block.id)) continue;
    const [placed] = editor.insertBlocks([{ type: 'image', props: { url, name: file.name } }], block, 'after');
    if (placed) block = placed;
  }
  if (block !== start) goOnBelow(editor, start, block);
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

/** Null when it could not be saved, which its person has then been told. */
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
