/** What the editor shall open. Files can't be in an address, so they wait here for their page. */
import type { SourcePicture } from '../../ai/kit/source/sourcePicture.ts';
import { openPage } from '../../platform/pages/navigation.ts';
import type { NewDocument } from '../start/NewDocumentDialog.tsx';

export type OpenRequest =
  { kind: 'new'; document: NewDocument } | { kind: 'file'; file: File } | { kind: 'picture'; picture: SourcePicture };

const waiting = new Map<string, OpenRequest>();

export interface EditorPlace {
  boardId: string | null;
  /** A project has several boards. */
  canvasId?: string | null;
}

/** Opens the page of the editor with something new. */
export function openInEditor(request: OpenRequest, place: EditorPlace): void {
  const key = crypto.randomUUID();
  waiting.set(key, request);
  openPage('imageEditor', { ...addressOf(place), open: key });
}

/** A document that is saved already, or has a working copy on this computer. */
export function openDocument(
  docId: string,
  { node, name, ...place }: EditorPlace & { node?: string | null; name?: string },
): void {
  openPage('imageEditor', { ...addressOf(place), document: docId, ...(node && { node }), ...(name && { name }) });
}

function addressOf({ boardId, canvasId }: EditorPlace): Record<string, string> {
  return { ...(boardId && { id: boardId }), ...(canvasId && { canvas: canvasId }) };
}

/** Null after the window was loaded again. The working copy then has the document. */
export function requestOf(key: string | undefined): OpenRequest | null {
  return (key && waiting.get(key)) || null;
}
