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
  for (const file of files) {
    const url = await savePicture(file);
    if (!url || !editor.getBlock(block.id)) continue;
    const isEmpty = block.type === 'paragraph' && Array.isArray(block.content) && block.content.length === 0;
    const [placed] = editor.insertBlocks([{ type: 'image', props: { url, name: file.name } }], block, 'after');
    if (isEmpty) editor.removeBlocks([block]);
    if (placed) block = placed;
  }
}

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
