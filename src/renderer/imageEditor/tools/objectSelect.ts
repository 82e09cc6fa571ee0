/** Selects an object that the user clicks or draws a box around. */
import { codedError, codeOf } from '../../../shared/errors/codedError.ts';
import type { PromptBox, PromptPoint } from '../../../shared/vision/masks.ts';
import { percentOf, VISION_MODEL_UNAVAILABLE } from '../../ai/vision/modelProgress.ts';
import { openSubjectPicker, type SubjectPicker } from '../../ai/vision/subjectPicker.ts';
import { composeDocument } from '../document/compositing/composeDocument.ts';
import type { ImageEditor } from '../editor/imageEditor.ts';
import { notifyEditor } from '../editor/notices.ts';
import { selectAlpha } from '../selection/selections.ts';
import { draggedBox, type StartGesture } from './gesture.ts';
import { applySelection, combinationOf } from './selectTools.ts';

/** The model scales larger pictures down anyway. */
const LONGEST_SIDE = 2048;
const CANCELED = 'cancelled';

/** The model needs seconds to read a picture, but then answers each click quickly. So its result is cached. */
const opened = new WeakMap<ImageEditor, SubjectPicker>();

export const startObjectSelect: StartGesture = (editor, start) => ({
  move(points) {
    const last = points.at(-1);
    if (!last) return;
    const { x, y, width, height } = draggedBox(start, { ...last, shift: false, alt: false });
    editor.ui.setState({ draft: { kind: 'outline', path: `M${x} ${y}h${width}v${height}h${-width}Z` } });
  },
  async end(to, hasMoved) {
    editor.ui.setState({ draft: null });
    const { width, height } = editor.doc();
    const [x, y] = [start.x / width, start.y / height];
    const point: PromptPoint = { kind: 'positive', xRatio: x, yRatio: y };
    const box: PromptBox = { x1Ratio: x, y1Ratio: y, x2Ratio: to.x / width, y2Ratio: to.y / height };
    const found = await editor.work(async () => {
      try {
        const picker = await pickerOf(editor);
        const alpha = await picker.select(hasMoved ? { points: [], box } : { points: [point] });
        return alpha && (await selectAlpha(editor.doc(), alpha));
      } catch (error) {
        if (codeOf(error) === CANCELED) return undefined;
        const isMissing = codeOf(error) === VISION_MODEL_UNAVAILABLE;
        notifyEditor(isMissing ? 'imageEditor:notices.noModel' : 'imageEditor:notices.objectFailed', { type: 'error' });
        return undefined;
      }
    });
    if (found) await applySelection(editor, found, combinationOf(start));
    else if (found === null) notifyEditor('imageEditor:notices.noObject');
  },
  cancel: () => editor.ui.setState({ draft: null }),
});

async function pickerOf(editor: ImageEditor): Promise<SubjectPicker> {
  const known = opened.get(editor);
  if (known) return known;
  const doc = editor.doc();
  const scale = Math.min(1, LONGEST_SIDE / Math.max(doc.width, doc.height));
  const picture = composeDocument(doc, editor.document.surfaces, { scale });
  // The canvas is locked until then, and the first download of the model can take minutes.
  const stopping = new AbortController();
  const { signal } = stopping;
  const cancel = () => stopping.abort(codedError(CANCELED));
  const showProgress = (percent: number | null) => editor.ui.setState({ objectModel: { percent, cancel } });
  showProgress(null);
  let picker: SubjectPicker;
  try {
    picker = await openSubjectPicker(await picture.convertToBlob({ type: 'image/png' }), {
      signal,
      onModelProgress: (progress) => showProgress(percentOf(progress)),
    });
  } finally {
    editor.ui.setState({ objectModel: null });
  }
  opened.set(editor, picker);
  // Only a pixel change makes the cached result invalid. A new selection does not.
  const stop = editor.document.onPixels(() => {
    stop();
    closeObjectSelect(editor);
  });
  return picker;
}

/** Frees the memory of the model, even if it is still being prepared. */
export function closeObjectSelect(editor: ImageEditor): void {
  editor.ui.getState().objectModel?.cancel();
  opened.get(editor)?.close();
  opened.delete(editor);
}
