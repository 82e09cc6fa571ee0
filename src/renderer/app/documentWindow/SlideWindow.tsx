import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { invokeMain } from '../../bridge/index.ts';
import { DeckDialog } from '../../documents/slides/deck/DeckDialog.tsx';
import { isDeck } from '../../documents/slides/deck/isDeck.ts';
import { ImportDialog } from '../../documents/slides/import/ImportDialog.tsx';
import { openSlides } from '../../documents/slides/list/slideCommands.ts';
import { useConflictCopyNotice } from '../../documents/slides/useConflictCopyNotice.ts';
import { mimeTypeOf } from '../../library/draggedItems.ts';
import { loadOnDemand } from '../../platform/pages/loadOnDemand.tsx';
import { pageLink, placeOf, usePlace } from '../../platform/pages/navigation.ts';
import { Message, RetryButton } from '../../ui/index.ts';
import { DocumentWindow, showInTitleBar, startAt } from './DocumentWindow.tsx';

const SlidesPage = loadOnDemand(() => import('../../documents/slides/SlidesPage.tsx'));

const query = new URLSearchParams(location.search);
const boardId = query.get('boardId') ?? '';
const libraryItemId = query.get('libraryItemId');
startAt(pageLink('slides', { id: boardId, document: query.get('documentId') ?? '' }), query.get('title'));

/** Shows one presentation, or converts a file of the library into one first. */
export function SlideWindow() {
  useConflictCopyNotice();
  const { route, params } = usePlace();
  return (
    <DocumentWindow route="slides" boardId={boardId}>
      {route === 'slides' &&
        (libraryItemId && !params.document ? <LibraryFile /> : <SlidesPage params={params} onTitle={showInTitleBar} />)}
    </DocumentWindow>
  );
}

function LibraryFile() {
  const { t } = useTranslation('markup');
  const [files, setFiles] = useState<File[] | 'failed' | null>(null);
  const read = () => {
    setFiles(null);
    readLibraryFile(libraryItemId ?? '', query.get('fileName') ?? '').then(
      (file) => setFiles([file]),
      (error: unknown) => {
        console.warn('[slides] a file of the library could not be read:', codeOf(error) ?? messageOf(error));
        setFiles('failed');
      },
    );
  };
  useEffect(read, []);
  if (!files) return null;
  if (files === 'failed') {
    return (
      <Message role="alert" title={t('openFailed')}>
        <RetryButton onRetry={read} />
      </Message>
    );
  }
  // The dialogs also call this before they open the new presentation, so close the window only if none was opened.
  const close = () =>
    queueMicrotask(() => {
      if (!placeOf(location.hash).params.document) void invokeMain('library:close-document');
    });
  const open = (id: string) => openSlides(boardId, id);
  return files.every(isDeck) ? (
    <DeckDialog files={files} boardId={boardId} onOpen={open} onClose={close} />
  ) : (
    <ImportDialog files={files} boardId={boardId} session={null} onDone={open} onClose={close} />
  );
}

async function readLibraryFile(itemId: string, fileName: string): Promise<File> {
  const { items } = await invokeMain('library:get-all');
  const item = items.find(({ id }) => id === itemId);
  if (!item?.assetId) throw new Error('The item is not in the library.');
  const read = await invokeMain('library:read-asset', { assetId: item.assetId, fileExt: item.fileExt });
  if (!read.success || !('buffer' in read) || !read.buffer) throw new Error('The file of the item is missing.');
  return new File([new Uint8Array(read.buffer)], fileName, { type: mimeTypeOf(item) });
}
