/** Copies and pastes pixels, also between this editor and other programs. */
import { useEffect, useMemo } from 'react';
import type { PendingInsert } from '../../../shared/async/cancelableInserts.ts';
import type { Point } from '../../../shared/board/model.ts';
import { nameWithoutExtension } from '../../../shared/records/texts.ts';
import { readSystemClipboard } from '../../board/clipboard/readTransfer.ts';
import { TEXT_FIELD } from '../../board/keyboard/isEditableTarget.ts';
import { i18n, type TextKey } from '../../locales/index.ts';
import { readCopiedFromBoard } from '../../project/pictures/copiedFromBoard.ts';
import { flattenPsd, isPsdFile } from '../document/psd/psdFiles.ts';
import { copyCanvas, createCanvas, penOf } from '../document/surfaces.ts';
import { unlessBusy } from '../editor/imageEditor.ts';
import { notifyEditor } from '../editor/notices.ts';
import type { EditorParts } from './editorContext.ts';
import { readBitmap } from './readBitmap.ts';

export interface ClipboardActions {
  copy: () => void;
  cut: () => void;
  paste: () => void;
  /** Adds each picture as a layer. `center` is a position in the document, by default its middle. */
  addFiles: (files: readonly File[], center?: Point) => void;
}

export function useClipboard({ layers, commands, editor }: EditorParts): ClipboardActions {
  const actions = useMemo(() => {
    const write = async (canvas: OffscreenCanvas | null) => {
      if (!canvas) return notifyEditor('imageEditor:notices.noPixels');
      const item = new ClipboardItem({ 'image/png': canvas.convertToBlob({ type: 'image/png' }) });
      // If the system's clipboard is not available, the pixels can still be pasted in this window.
      await navigator.clipboard.write([item]).catch(() => {});
    };
    const { inserts } = editor.document;
    const add = async (file: File, { apply }: PendingInsert, center?: Point) => {
      const bitmap = await readBitmap(isPsdFile(file) ? await flattenPsd(file) : file);
      const canvas = createCanvas(bitmap.width, bitmap.height);
      penOf(canvas).drawImage(bitmap, 0, 0);
      bitmap.close();
      // The clipboard gives every picture the same name, which is not a useful name for a layer.
      const name = nameWithoutExtension(file.name);
      const isUnnamed = ['image', 'clipboard', ''].includes(name);
      const layerName = isUnnamed ? i18n.t('imageEditor:layers.pastedName') : name;
      // Adding a layer would end a stroke that the user has begun meanwhile.
      await editor.document.idle();
      apply(() => layers.addPicture(canvas, layerName, { center }));
    };
    const addFiles = (files: readonly File[], center?: Point) => {
      // One after another. Otherwise, small images would come before large ones.
      void inserts.run(async (insert) => {
        for (const file of files) {
          if (insert.signal.aborted) return;
          await add(file, insert, center).catch(() => notifyEditor('imageEditor:notices.unreadable'));
        }
      });
    };
    /** Images of a board can take a while to load. */
    const readUnlessCanceled = (readFiles: () => Promise<readonly File[]>) =>
      inserts.run(async ({ signal }) => {
        const files = await readFiles();
        return signal.aborted ? [] : files;
      });
    // Don't read the system's clipboard for pixels of this editor: it may still contain an older image.
    const pasteImages = (readFiles: () => Promise<readonly File[]>, failure: TextKey) => {
      if (editor.isReadOnly) return;
      const paste = () => {
        const own = commands.pasted();
        // Each pasted layer needs its own canvas. Otherwise, painting on one of them would change all.
        if (own) layers.addPicture(copyCanvas(own.canvas), i18n.t('imageEditor:layers.pastedName'), { at: own.box });
        else void readUnlessCanceled(readFiles).then(addFiles, () => notifyEditor(failure));
      };
      unlessBusy(editor, paste);
    };
    return {
      copy: () => unlessBusy(editor, () => void write(commands.copy())),
      cut: () => unlessBusy(editor, () => void write(commands.cut())),
      paste: () =>
        pasteImages(async () => imagesOf(await readSystemClipboard())(), 'imageEditor:notices.nothingToPaste'),
      pasteFrom: (transfer: DataTransfer | null) => pasteImages(imagesOf(transfer), 'imageEditor:notices.unreadable'),
      addFiles,
    };
  }, [layers, commands, editor]);

  useEffect(() => {
    const isElsewhere = ({ target }: Event) =>
      target instanceof HTMLElement && target.closest(`${TEXT_FIELD}, [role="dialog"]`) !== null;
    const on = (run: (event: ClipboardEvent) => void) => (event: ClipboardEvent) => {
      if (isElsewhere(event)) return;
      event.preventDefault();
      run(event);
    };
    const copy = on(actions.copy);
    const cut = on(actions.cut);
    const paste = on(({ clipboardData }) => actions.pasteFrom(clipboardData));
    // The user may copy something else in another program, which must then be pasted instead.
    const leave = () => commands.forgetCopied();
    addEventListener('copy', copy);
    addEventListener('cut', cut);
    addEventListener('paste', paste);
    addEventListener('blur', leave);
    return () => {
      removeEventListener('copy', copy);
      removeEventListener('cut', cut);
      removeEventListener('paste', paste);
      removeEventListener('blur', leave);
      // The user may copy an image on a board and return.
      leave();
    };
  }, [actions, commands]);
  return actions;
}

/** Reads the transfer at once, because the browser clears it after the event. Images of a board are loaded by the result. */
function imagesOf(transfer: DataTransfer | null): () => Promise<readonly File[]> {
  const images = [...(transfer?.files ?? [])].filter(({ type }) => type.startsWith('image/'));
  const copied = readCopiedFromBoard(transfer?.getData('text/html') ?? '');
  return async () => copied?.readImages() ?? images;
}
