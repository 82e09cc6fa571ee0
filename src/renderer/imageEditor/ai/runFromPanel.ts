/** Starts the tool that the AI panel shows, with its settings. */

import { cloneBoardRecord } from '../../../shared/board/content/plainValues.ts';
import type { Rect } from '../../../shared/board/geometry/rects.ts';
import type { PlainRecord, Size } from '../../../shared/board/model.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { cutText } from '../../../shared/records/texts.ts';
import { completeStyle } from '../../ai/kit/presets/presetGroups.ts';
import { sourceFor } from '../../ai/kit/source/sourcePicture.ts';
import { storePicture } from '../../ai/run/storePicture.ts';
import { nearestAspect, readCreateSettings } from '../../ai/tools/create.ts';
import { selectionOutlinePath } from '../document/selection.ts';
import type { ImageEditor } from '../editor/imageEditor.ts';
import { checkDocumentSize } from '../editor/notices.ts';
import { boundFrameToImage, extendedCanvas, marginsOf, resultPlacement } from '../focusExtend/frame.ts';
import { type AiPanelState, type DraftReference, hasRequest } from './aiPanelState.ts';
import type { EditReference, FocusExtendSettings, ImageEditSettings } from './imageEditSettings.ts';
import { maskFileOf, type PreparedSource, startEditorRun, startNewPicture } from './startEditorRun.ts';

/** The longer side of the pictures that the provider works with. */
const ERASE_SIDE = 1440;

export async function runFromPanel(
  editor: ImageEditor,
  state: AiPanelState,
  boardId: ProjectId | null,
): Promise<string | null> {
  const { tool, scope, quality, style } = state;
  const common = { tool, scope, boardId };
  // Otherwise, the user would pay for an edit without the object that they have just selected.
  if (editor.ui.getState().isBusy) return null;
  switch (tool) {
    case 'imgEdit':
      return runImageEdit(editor, state, boardId);
    case 'focusExtend':
      return runFocusExtend(editor, state, boardId);
    case 'create':
      return startNewPicture(editor, {
        tool,
        boardId,
        settings: readCreateSettings({
          prompt: state.createPrompt,
          aspectRatio: nearestAspect(editor.doc().width / editor.doc().height),
          size: quality.size,
        }),
      });
    case 'erase':
      return runErase(editor, state, boardId);
    case 'cutOut':
      // Without `keepSource`, the source layer gets hidden. Its background would otherwise still be visible behind the
      // subject.
      return startEditorRun(editor, { ...common, settings: () => ({}) });
    case 'stylise':
      return startEditorRun(editor, {
        ...common,
        placement: { keepSource: true },
        settings: async () => ({ ...style, ...quality, style: style.style && (await completeStyle(style.style)) }),
      });
  }
}

const currentSelection = (editor: ImageEditor) => editor.document.state.getState().selection;

async function runImageEdit(
  editor: ImageEditor,
  { scope, quality, requests }: AiPanelState,
  boardId: ProjectId | null,
) {
  const tool = 'imgEdit';
  const wanted = requests.filter(hasRequest);
  const areas = wanted.map(({ area }) => (area === 'current' ? currentSelection(editor) : area));
  // If one of the requests is for the whole picture, the result is not masked.
  const outlines = areas.every((area) => area !== null) ? areas.map(selectionOutlinePath) : [];
  const change: PlainRecord = {
    name: cutText(wanted.flatMap(({ prompt }) => prompt.trim() || []).join(', '), 60),
  };
  const placement = { keepSource: true, change };
  return startEditorRun(editor, {
    tool,
    scope,
    boardId,
    placement,
    async settings(source) {
      const store = async (paths: readonly string[]) =>
        paths.length > 0 ? storePicture(await maskFileOf(paths, source), { boardId, feature: tool }) : '';
      if (outlines.length > 0) change.maskAssetId = await store(outlines);
      const settings: ImageEditSettings = {
        ...quality,
        ...source.size,
        references: [],
        requests: await Promise.all(
          wanted.map(async ({ id, prompt, reference }, index) => {
            const area = areas[index];
            return {
              id,
              prompt,
              reference: reference && (await storedReference(reference, boardId)),
              maskAssetId: await store(area ? [selectionOutlinePath(area)] : []),
            };
          }),
        ),
      };
      return cloneBoardRecord(settings);
    },
  });
}

async function storedReference(
  { assetId, label, boardId: from }: DraftReference,
  boardId: ProjectId | null,
): Promise<EditReference> {
  const source = { assetId, name: label, boardId: from, nodeId: null };
  return { assetId: await sourceFor(source, boardId, 'reference'), label };
}

async function runErase(editor: ImageEditor, { scope }: AiPanelState, boardId: ProjectId | null) {
  const tool = 'erase';
  const selection = currentSelection(editor);
  if (!selection) return null;
  const change: PlainRecord = {};
  return startEditorRun(editor, {
    tool,
    scope,
    boardId,
    placement: { keepSource: true, change },
    async settings(source: PreparedSource) {
      const mask = await maskFileOf([selectionOutlinePath(selection)], source);
      const maskAssetId = await storePicture(mask, { boardId, feature: tool });
      change.maskAssetId = maskAssetId;
      const { width, height } = source.size;
      return {
        sourceAssetId: source.assetId,
        maskAssetId,
        preparedSourceAssetId: source.assetId,
        width,
        height,
        originalWidth: width,
        originalHeight: height,
      };
    },
    longestSide: ERASE_SIDE,
  });
}

/** Returns true if the frame contains empty margins that the AI must fill. */
export function isExtendingFrame(frame: Rect, document: Size): boolean {
  return extendedCanvas(document.width, document.height, marginsOf(frame, document))?.hasMargin === true;
}

/** A frame inside the picture redraws that part. A frame that reaches beyond the picture enlarges the document. */
async function runFocusExtend(editor: ImageEditor, state: AiPanelState, boardId: ProjectId | null) {
  const tool = 'focusExtend';
  const { quality, framePrompt } = state;
  const doc = editor.doc();
  const { frame } = editor.ui.getState();
  if (!frame) return null;
  const dimensions = { width: doc.width, height: doc.height };
  const margins = marginsOf(frame, dimensions);
  const isExtended = isExtendingFrame(frame, dimensions);
  const sourceRect = isExtended ? null : boundFrameToImage(frame, doc.width, doc.height);
  const mode = isExtended ? 'extend' : 'focus';
  const place = resultPlacement({ mode, dimensions, sourceRect, margins });
  if (!place || (isExtended && !checkDocumentSize(place.at))) return null;
  const selection = currentSelection(editor);
  const { at } = place;
  // The document is enlarged together with the result.
  const change: PlainRecord = isExtended ? { extendedFrom: dimensions } : {};
  const jobId = await startEditorRun(editor, {
    tool,
    scope: 'picture',
    boardId,
    area: at,
    placement: { at, ownSize: place.ownSize, keepSource: true, change },
    async settings(source) {
      const subjectAssetId = selection
        ? await storePicture(await maskFileOf([selectionOutlinePath(selection)], source), { boardId, feature: tool })
        : '';
      if (!isExtended) change.maskAssetId = subjectAssetId;
      // The picture that is sent has already been cropped to the frame.
      const settings: FocusExtendSettings = {
        ...quality,
        mode,
        prompt: framePrompt,
        sourceRect: null,
        margins: null,
        subjectAssetId,
        dimensions: { width: at.width, height: at.height },
      };
      return cloneBoardRecord(settings);
    },
  });
  if (jobId) editor.ui.setState({ frame: null });
  return jobId;
}
