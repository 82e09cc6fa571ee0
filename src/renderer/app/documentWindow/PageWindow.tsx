import { Suspense, useEffect, useState } from 'react';
import { useStore } from 'zustand';
import type { ProjectId } from '../../../shared/ids.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { invokeMain, useMainEvent } from '../../bridge/index.ts';
import { PageDetail } from '../../documents/pages/detail/PageDetail.tsx';
import { leavePage, savePdf, titleOf } from '../../documents/pages/pageCommands.ts';
import { pages } from '../../documents/pages/state/index.ts';
import { loadOnDemand } from '../../platform/pages/loadOnDemand.tsx';
import { pageLink, usePlace } from '../../platform/pages/navigation.ts';
import { useCanEditProjectItems } from '../../project/access/editRights.ts';
import { DocumentWindow, showInTitleBar, startAt } from './DocumentWindow.tsx';

const PagePaper = loadOnDemand(() => import('../../documents/pages/export/PagePaper.tsx'));

const query = new URLSearchParams(location.search);
const firstBoardId = query.get('boardId') ?? '';
startAt(pageLink('pages', { id: firstBoardId, page: query.get('pageId') ?? '' }), query.get('title'));

export function PageWindow() {
  const { route, params } = usePlace();
  // Keeping both versions of a page can create a new project, if the first one was deleted.
  const boardId = params.id ?? firstBoardId;
  const isDeleted = route === 'pages' && !params.page;
  useEffect(() => {
    // Deleting the page leads to the list of pages, which this window does not have.
    if (isDeleted) void invokeMain('library:close-document');
  }, [isDeleted]);
  return (
    <DocumentWindow route="pages" boardId={boardId}>
      {route === 'pages' && params.page && <LonePage key={params.page} pageId={params.page} boardId={boardId} />}
    </DocumentWindow>
  );
}

function LonePage({ pageId, boardId }: { pageId: string; boardId: ProjectId }) {
  const canEdit = useCanEditProjectItems(boardId);
  const [isWanted, setWanted] = useState(query.get('action') === 'pdf');
  const title = useStore(pages.store, ({ pagesByBoard }) => {
    const page = memberOf(pagesByBoard, boardId)?.find(({ id }) => id === pageId);
    return page && titleOf(page);
  });
  useEffect(() => {
    if (title) showInTitleBar(title);
  }, [title]);
  useMainEvent('library:page-document-action', ({ action }) => action === 'pdf' && setWanted(true));
  useEffect(() => {
    pages.store.setState({ activeBoardId: boardId });
    void pages.lists.loadPages(boardId);
    void pages.detail.openPage(pageId);
    void invokeMain('library:page-document-ready', { boardId, pageId }).then(
      ({ action }) => action === 'pdf' && setWanted(true),
    );
    return () => void leavePage();
  }, [pageId, boardId]);
  return (
    <>
      <PageDetail pageId={pageId} boardId={boardId} canEdit={canEdit} />
      {isWanted && <PdfOfPage pageId={pageId} boardId={boardId} onDone={() => setWanted(false)} />}
    </>
  );
}

/** Exports the page as a PDF as soon as it is loaded. */
function PdfOfPage({ pageId, boardId, onDone }: { pageId: string; boardId: ProjectId; onDone: () => void }) {
  const page = useStore(pages.store, ({ pagesByBoard }) =>
    memberOf(pagesByBoard, boardId)?.find(({ id }) => id === pageId),
  );
  const { detailLoading, detailError } = useStore(pages.store);
  if (!page || detailLoading || detailError) return null;
  return (
    <Suspense fallback={null}>
      <PagePaper
        pageId={pageId}
        title={page.title}
        boardId={boardId}
        onDocument={(html) => void savePdf(html, page).finally(onDone)}
      />
    </Suspense>
  );
}
