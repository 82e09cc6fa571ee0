/** Connects the image editor to the board: the commands that open it, and the nodes that show its documents. */
import { Crop, Layers2 } from 'lucide-react';
import type { BoardNode } from '../../../shared/board/model.ts';
import { textOf as labelIn } from '../../../shared/records/looseValues.ts';
import { isImageToolSourceNode } from '../../ai/board/generateDock.ts';
import { pictureActions } from '../../ai/board/pictureActions.ts';
import { sourceOfNode } from '../../ai/kit/source/sourcePicture.ts';
import { isStoredModel } from '../../ai/models/openModel.ts';
import type { ActionContext } from '../../board/actions/boardAction.ts';
import type { BoardCanvasCore } from '../../board/canvas/canvas.ts';
import type { BoardFeature } from '../../board/features.ts';
import { withFinalPicture } from '../../board/nodes/picture/finalPicture.ts';
import { pictureView } from '../../board/nodes/picture/PictureNode.tsx';
import { pictureOf } from '../../board/nodes/picture/pictureOf.ts';
import { textOf } from '../../locales/index.ts';
import { commonFailureTextOr } from '../../platform/errors/commonFailures.ts';
import { beginOpening } from '../../platform/pages/navigation.ts';
import { addToast } from '../../ui/index.ts';
import { IMAGE_EDITOR_TOOLS } from '../ai/editorTools.ts';
import '../ai/resultDestination.ts';
import {
  type CopyOutcome,
  copyDocument,
  copyPastedDocuments,
  separateSharedDocument,
} from '../document/copiedDocuments.ts';
import { imageDocRefOf } from '../document/documentOnBoard.ts';
import { isPsdFile } from '../document/psd/psdFiles.ts';
import { readWorkingCopy } from '../document/saving/workingCopy.ts';
import { openDocument, openInEditor } from '../page/openRequests.ts';
import { EditorOverlay } from './EditorOverlay.tsx';
import { psdDrops } from './psdDrops.ts';

const NOT_COPIED = {
  offline: 'imageEditor:notices.notCopied',
  refused: 'canvas:picture.notCopied',
  'source-gone': 'imageEditor:notices.originalGone',
  'source-changed': 'imageEditor:notices.originalChanged',
} as const satisfies Record<Exclude<CopyOutcome, 'copied'>, string>;

const placeOf = ({ board, viewId }: BoardCanvasCore) => ({ boardId: board.boardId, canvasId: viewId ?? null });

async function openNode(canvas: BoardCanvasCore, shown: BoardNode, tool?: 'crop'): Promise<void> {
  const docId = imageDocRefOf(shown)?.docId;
  if (docId) separateSharedDocument(canvas.board, docId);
  const node = canvas.content().nodes.find(({ id }) => id === shown.id) ?? shown;
  const saved = imageDocRefOf(node);
  if (!saved) return openPicture(canvas, node);
  const isWanted = beginOpening();
  const outcome = await copyDocument(canvas.board.boardId, node);
  // Offline, the user can go on with edits that are saved on this computer.
  if (outcome === 'copied' || (await hasWorkingCopy(saved.docId))) {
    if (!isWanted()) return;
    const { turns } = pictureOf(node);
    openDocument(saved.docId, { ...placeOf(canvas), node: node.id, name: labelIn(node.data.label), turns, tool });
  } else {
    const isFinal = outcome === 'source-gone' || outcome === 'source-changed';
    addToast({ type: isFinal ? 'warning' : 'error', message: textOf(NOT_COPIED[outcome]) });
    // The user can still edit the picture that the board shows.
    if (isFinal && isWanted()) await openPicture(canvas, node);
  }
}

function hasWorkingCopy(docId: string): Promise<boolean> {
  return readWorkingCopy(docId).then(
    (copy) => copy !== null,
    () => false,
  );
}

async function openPicture(canvas: BoardCanvasCore, node: BoardNode): Promise<void> {
  const isWanted = beginOpening();
  try {
    const picture = await sourceOfNode(canvas, node);
    if (isWanted()) openInEditor({ kind: 'picture', picture }, placeOf(canvas));
  } catch (error) {
    addToast({ type: 'error', message: commonFailureTextOr(error, textOf('imageEditor:notices.unreadable')) });
  }
}

function editableNode({ items: [item, ...others] }: ActionContext): BoardNode | null {
  if (!item || others.length > 0) return null;
  const { node } = item;
  if (imageDocRefOf(node)) return node;
  return isImageToolSourceNode(node) && !isStoredModel(node) ? node : null;
}

function documentNode(context: ActionContext): BoardNode | null {
  const node = editableNode(context);
  return node && imageDocRefOf(node) ? node : null;
}

export const imageEditorFeature: BoardFeature = {
  id: 'image-editor',
  texts: ['imageEditor', 'focusExtend'],
  nodeViews: { imageDocNode: { ...pictureView, open: (canvas, { node }) => void openNode(canvas, node) } },
  actions: [
    {
      id: 'edit-in-image-editor',
      group: 'ai',
      section: 'tools:ai.sections.layers',
      icon: Layers2,
      label: 'imageEditor:openHere',
      visible: (context) => editableNode(context) !== null,
      run(context) {
        const [selected] = context.items;
        if (!selected || !editableNode(context)) return;
        withFinalPicture(context.canvas, selected, ({ node }) => void openNode(context.canvas, node));
      },
    },
    {
      id: 'crop-document',
      group: 'arrange',
      icon: Crop,
      label: 'canvas:picture.crop',
      visible: (context) => context.editable && !context.locked && documentNode(context) !== null,
      run(context) {
        const node = documentNode(context);
        if (node) void openNode(context.canvas, node, 'crop');
      },
    },
    ...pictureActions(IMAGE_EDITOR_TOOLS).filter(({ id }) => id === 'ai-focusExtend'),
  ],
  takeFiles(canvas, files, at) {
    const psds = files.filter(isPsdFile);
    if (psds.length) psdDrops.setState({ drop: { canvas, files: psds, at } });
    return files.filter((file) => !isPsdFile(file));
  },
  copyDocuments: copyPastedDocuments,
  Overlay: EditorOverlay,
};
