import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { ProjectId } from '../../../shared/ids.ts';
import { ownTitle } from '../../../shared/records/untitled.ts';
import { useMainEvent } from '../../bridge/index.ts';
import { openPage } from '../../platform/pages/navigation.ts';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { canEditProjectItems, useCanEditProjectItems } from '../../project/access/editRights.ts';
import { projects } from '../../project/index.ts';
import { findBoard } from '../../project/state/projectsState.ts';
import { Button, Message, Opening, RetryButton } from '../../ui/index.ts';
import { OpenItemChrome } from '../items/chrome/OpenItemChrome.tsx';
import { DocumentBackLink } from '../items/DocumentBackLink.tsx';
import { touchRecentItem } from '../items/recentItems.ts';
import { describeSlideError } from './errorTexts.ts';
import SlideWorkspace from './panels/SlideWorkspace.tsx';
import { drawingSpaceOf } from './session/drawingCalls.ts';
import { createSlideSession, type SlideSession } from './session/slideSession.ts';

/** The error codes for documents that don't exist, on this computer and on the server. */
const GONE = ['drawing_document_not_found', 'markup_document_not_found'];

/** The page at `#/slides?id=<project>&document=<slides>`. The optional parameter `page` selects one of the pages. */
export default function SlidesPage({
  params: { id = '', document: documentId = '', page, canvas },
  onTitle,
}: PageProps & { onTitle?: (title: string) => void }) {
  const { t } = useTranslation(['markup', 'common']);
  const { status } = useStore(projects.store);
  const [session, setSession] = useState<SlideSession | null>(null);
  const isReady = status !== 'loading';

  // biome-ignore lint/correctness/useExhaustiveDependencies: `page` is only the initial page
  useEffect(() => {
    if (!isReady || !documentId) return;
    const place = findBoard(projects.store.getState().projects, id);
    // A project that is only on this computer has no other users, so there are no rights to check.
    const isReadOnly = place !== null && place.board.isOnlyHere !== true && !canEditProjectItems(place);
    const opened = createSlideSession({ documentSpace: drawingSpaceOf(id), id: documentId }, { isReadOnly });
    setSession(opened);
    void opened.open(page);
    touchRecentItem(documentId);
    return () => {
      setSession(null);
      // The workspace closes the session, but it only exists once the slides are loaded. Without this, other users could
      // not edit them until this window closes.
      if (!opened.store.getState().document) void opened.close();
    };
  }, [id, documentId, isReady]);

  const canEdit = useCanEditProjectItems(id);
  useEffect(() => {
    if (canEdit) void session?.allowEditing();
  }, [session, canEdit]);

  if (!documentId) {
    return (
      <Message title={t('gone')}>
        <Button onClick={() => openPage('project', { id })}>{t('backToProject')}</Button>
      </Message>
    );
  }
  return (
    <OpenItemChrome chrome={{ before: <DocumentBackLink boardId={id} canvas={canvas ?? null} /> }} name={t('title')}>
      {session ? (
        <OpenedSlides
          key={session.id}
          session={session}
          boardId={id}
          page={page}
          canvas={canvas ?? null}
          onTitle={onTitle}
        />
      ) : (
        <Opening />
      )}
    </OpenItemChrome>
  );
}

function OpenedSlides({
  session,
  boardId,
  page,
  canvas,
  onTitle,
}: {
  session: SlideSession;
  boardId: ProjectId;
  page: string | undefined;
  canvas: string | null;
  onTitle: ((title: string) => void) | undefined;
}) {
  const { t } = useTranslation(['markup', 'common']);
  const { status, error, document } = useStore(session.store);
  const title = document && (ownTitle(document.title) || t('untitled'));
  useEffect(() => {
    if (title) onTitle?.(title);
  }, [title, onTitle]);
  // Also while the slides are loading. Otherwise, a request to load a newer version could get lost.
  useMainEvent('drawing-document:server-status-changed', session.followServer);
  if (status === 'failed') {
    const isGone = error !== null && GONE.includes(error);
    return (
      <Message
        role="alert"
        title={t(isGone ? 'gone' : 'openFailed')}
        detail={isGone ? t('goneDetail') : describeSlideError(error ?? '')}
      >
        <Button onClick={() => openPage('project', { id: boardId })}>{t('backToProject')}</Button>
        {!isGone && <RetryButton onRetry={() => void session.open(page)} />}
      </Message>
    );
  }
  if (!document) return <Opening />;
  return <SlideWorkspace session={session} boardId={boardId} canvas={canvas} />;
}
