/**
 * The documents and files that the editor is asked to open. Files can't be part of an address, so they are stored here
 * for the page.
 */
import type { SourcePicture } from '../../ai/kit/source/sourcePicture.ts';
import { openPage } from '../../platform/pages/navigation.ts';
import type { NewDocument } from '../start/NewDocumentDialog.tsx';

export type OpenRequest =
  { kind: 'new'; document: NewDocument } | { kind: 'file'; file: File } | { kind: 'picture'; picture: SourcePicture };

const waiting = new Map<string, OpenRequest>();

export interface EditorPlace {
  boardId: string | null;
  /** The id of the board, because a project can have several. */
  canvasId?: string | null;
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
  { node, name, ...place }: EditorPlace & { node?: string | null; name?: string },
): void {
  openPage('imageEditor', { ...addressOf(place), document: docId, ...(node && { node }), ...(name && { name }) });
}

function addressOf({ boardId, canvasId }: EditorPlace): Record<string, string> {
  return { ...(boardId && { id: boardId }), ...(canvasId && { canvas: canvasId }) };
}

/** Returns null after the window was reloaded. The document is then in the working copy. */
export function requestOf(key: string | undefined): OpenRequest | null {
  return (key && waiting.get(key)) || null;
}
