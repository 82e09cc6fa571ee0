/**
 * The documents and files that the editor is asked to open. Files can't be part of an address, so they are stored here
 * for the page.
 */
import type { BoardId, ProjectId } from '../../../shared/ids.ts';
import type { SourcePicture } from '../../ai/kit/source/sourcePicture.ts';
import type { NodePicture } from '../../board/nodes/picture/pictureOf.ts';
import { openPage } from '../../platform/pages/navigation.ts';
import type { NewDocument } from '../start/NewDocumentDialog.tsx';

export type OpenRequest =
  | { kind: 'new'; document: NewDocument }
  | { kind: 'file'; file: File }
  /** With `ignoresEdits`, the original is opened, even if there are unsaved changes of this picture. */
  | { kind: 'picture'; picture: SourcePicture; ignoresEdits?: boolean };

const waiting = new Map<string, OpenRequest>();

export interface EditorPlace {
  boardId: ProjectId | null;
  /** The id of the board, because a project can have several. */
  canvasId?: BoardId | null;
}

/** Opens the editor page with a new document. */
export function openInEditor(request: OpenRequest, place: EditorPlace): void {
  const key = crypto.randomUUID();
  waiting.set(key, request);
  openPage('imageEditor', { ...addressOf(place), open: key });
}

/** Opens a document that is saved on the server or has a working copy on this computer. */
export function openDocument(
  docId: string,
  {
    node,
    name,
    turns,
    tool,
    ...place
  }: EditorPlace & {
    node?: string | null;
    name?: string;
    turns?: NodePicture['turns'];
    tool?: 'crop' | undefined;
  },
): void {
  openPage('imageEditor', {
    ...addressOf(place),
    document: docId,
    ...(node && { node }),
    ...(name && { name }),
    ...(turns !== undefined && { turns: String(turns) }),
    ...(tool && { tool }),
  });
}

/**
 * Part of the address of a picture that was opened as a document. The picture has no working copy until it is edited,
 * so it is opened again after a reload.
 */
export function pictureParams({ assetId, boardId, nodeId }: SourcePicture): Record<string, string> {
  return { picture: assetId, ...(boardId && { pictureBoard: boardId }), ...(nodeId && { pictureNode: nodeId }) };
}

export function pictureOfParams(params: Readonly<Record<string, string>>): SourcePicture | null {
  const { picture, pictureBoard = null, pictureNode = null, name = '' } = params;
  return picture ? { assetId: picture, boardId: pictureBoard, nodeId: pictureNode, name } : null;
}

function addressOf({ boardId, canvasId }: EditorPlace): Record<string, string> {
  return { ...(boardId && { id: boardId }), ...(canvasId && { canvas: canvasId }) };
}

/** Returns null after the window was reloaded. The document is then in the working copy. */
export function requestOf(key: string | undefined): OpenRequest | null {
  return (key && waiting.get(key)) || null;
}
