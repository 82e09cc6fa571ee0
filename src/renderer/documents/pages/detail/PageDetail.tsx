import { lazy, Suspense, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { windowClose } from '../../../platform/closing/index.ts';
import { importWithRetry } from '../../../platform/pages/importWithRetry.ts';
import { Button, Message, Skeleton } from '../../../ui/index.ts';
import { FindBar } from '../find/FindBar.tsx';
import { pages } from '../state/index.ts';
import { PageBanners } from './PageBanners.tsx';
import styles from './PageDetail.module.css';
import { EditSwitch, PageBar, PageHeader, SaveState } from './PageHeader.tsx';
import { PageMenu } from './PageMenu.tsx';

const loadEditor = () => importWithRetry(() => import('../editor/PageEditor.tsx'), { label: 'page editor' });
const PageEditor = lazy(loadEditor);

export interface PageDetailProps {
  pageId: string;
  boardId: string;
}

export function PageDetail({ pageId, boardId }: PageDetailProps) {
  const { t } = useTranslation(['pages', 'common']);
  const { detailLoading, detailError, contentReloadToken, editLeaseStatus } = useStore(pages.store);
  const page = useStore(pages.store, ({ pagesByBoard }) => pagesByBoard[boardId]?.find(({ id }) => id === pageId));
  const [isReady, setReady] = useState(false);
  const surface = useRef<HTMLElement>(null);
  useEffect(() => {
    // Comes while the page itself is still on its way.
    loadEditor().catch(() => {});
    return pages.detail.watch();
  }, []);
  useEffect(() => {
    let isClosing = false;
    return windowClose.holdWork({
      freeze() {
        isClosing = true;
      },
      thaw() {
        isClosing = false;
        pages.detail.resumeEditing();
      },
      // What cannot be sent stands on this computer.
      drain: () => (isClosing ? pages.detail.pauseEditing() : flushPage()),
    });
  }, []);

  if (detailError) {
    const isGone = detailError === 'page_not_found';
    return (
      <Message
        role="alert"
        title={t(isGone ? 'gone' : 'unreachable')}
        detail={t(isGone ? 'goneDetail' : 'unreachableDetail')}
      >
        {!isGone && <Button onClick={() => void pages.detail.openPage(pageId)}>{t('common:actions.retry')}</Button>}
      </Message>
    );
  }
  return (
    <>
      <PageBar>
        <FindBar surface={surface} />
        <SaveState />
        <EditSwitch />
        {page && !detailLoading && <PageMenu page={page} />}
      </PageBar>
      <article className={styles.detail} data-page-detail ref={surface}>
        <PageHeader page={page ?? null} isReady={isReady} />
        <PageBanners page={page ?? null} />
        {detailLoading ? (
          <Loading />
        ) : (
          <Suspense fallback={<Loading />}>
            <PageEditor
              key={contentReloadToken}
              blocks={pages.detail.blocks()}
              editable={editLeaseStatus === 'editing'}
              boardId={boardId}
              onChange={pages.detail.change}
              onReady={() => setReady(true)}
            />
          </Suspense>
        )}
      </article>
    </>
  );
}

async function flushPage(): Promise<void> {
  await pages.store.getState().detailFlushHandler?.();
}

function Loading() {
  const { t } = useTranslation();
  return (
    <div className={styles.loading} role="status" aria-label={t('list.loading')}>
      {['92%', '78%', '85%', '40%'].map((width) => (
        <Skeleton key={width} width={width} />
      ))}
    </div>
  );
}
