/** Opens documents in windows of their own. */

import type { PageDocumentAction } from '../../../shared/channels/library.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { invokeMain } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { addToast } from '../../ui/index.ts';
import { drawingSpaceOf } from '../slides/session/drawingCalls.ts';

interface Named {
  id: string;
  title: string;
}

export function openPageWindow(boardId: ProjectId, { id: pageId, title }: Named, action?: PageDocumentAction) {
  return attempt(() => invokeMain('library:open-page-document', { boardId, pageId, title, ...(action && { action }) }));
}

export function openSlideWindow(boardId: ProjectId, { id: documentId, title }: Named) {
  const { kind: space } = drawingSpaceOf(boardId);
  return attempt(() => invokeMain('library:open-slide-document', { space, boardId, documentId, title }));
}

/** Opens a window that converts a PDF or a presentation from the library to new slides. */
export function openLibraryFileAsSlides(boardId: ProjectId, item: { id: string; fileName: string }) {
  const { id: libraryItemId } = item;
  // Names in the library may contain slashes, but the main process would refuse such a file name as a path.
  const fileName = item.fileName.replaceAll('/', ' ');
  const { kind: space } = drawingSpaceOf(boardId);
  const request = { action: 'library', space, boardId, libraryItemId, fileName } as const;
  return attempt(() => invokeMain('library:open-slide-document', request));
}

async function attempt(open: () => Promise<{ success: true } | { success: false; error: string }>): Promise<void> {
  const answer = await open().catch((error: unknown) => ({
    success: false as const,
    error: codeOf(error) ?? messageOf(error),
  }));
  if (answer.success) return;
  // The document is open in another window, which is now in the foreground.
  const isElsewhere = answer.error === 'open_elsewhere';
  if (!isElsewhere) console.warn('[documents] a window could not be opened:', answer.error);
  const message = i18n.t(isElsewhere ? 'common:documentWindow.openElsewhere' : 'common:documentWindow.openFailed');
  addToast({ type: isElsewhere ? 'info' : 'error', message });
}
