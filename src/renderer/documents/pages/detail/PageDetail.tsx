/*
 * Shows one page with its bar, ruler, banners, header and editor, or an error message in their
 * place. The text, title and save status come from the shared `pages` store, and edits go back
 * through `pages.detail`. Once the editor is loaded, it reports a function that moves the cursor
 * into the text, which the header and the ruler wait for. While the store still describes another
 * page, a placeholder replaces the editor and the header stays read-only. Until it unmounts, the
 * component also takes part in closing the window, so that changes are saved first.
 */
import { type CSSProperties, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import type { ProjectId } from '../../../../shared/ids.ts';
import { memberOf } from '../../../../shared/records/memberOf.ts';
import { windowClose } from '../../../platform/closing/index.ts';
import { importWithRetry } from '../../../platform/pages/importWithRetry.ts';
import { loadOnDemand } from '../../../platform/pages/loadOnDemand.tsx';
import { untilImported } from '../../../project/files/runningImports.ts';
import { Message, RetryButton, Skeleton } from '../../../ui/index.ts';
import { DocumentBar, OpenItemChrome } from '../../items/chrome/OpenItemChrome.tsx';
import { isDocumentEditable } from '../../items/session/documentKind.ts';
import { EditSwitch, SaveState } from '../../items/status/SaveState.tsx';
import { FindBar } from '../find/FindBar.tsx';
import { titleOf } from '../pageCommands.ts';
import { pages } from '../state/index.ts';
import { PageRuler } from '../view/PageRuler.tsx';
import { usePageView } from '../view/usePageView.ts';
import { KeptScroll } from './KeptScroll.tsx';
import { PageBanners } from './PageBanners.tsx';
import styles from './PageDetail.module.css';
import { PageHeader } from './PageHeader.tsx';
import { PageMenu } from './PageMenu.tsx';

/**
 * Must be created at module level. A component created while rendering would be a new type each
 * time, and React would remount the editor.
 */
const PageEditor = loadOnDemand(
  () => importWithRetry(() => import('../editor/PageEditor.tsx'), { label: 'page editor' }),
  Loading,
);

export interface PageDetailProps {
  pageId: string;
  boardId: ProjectId;
  /**
   * Necessary for editing, but not sufficient: the state of the document can still forbid it, see
   * `isEditable`.
   */
  canEdit: boolean;
}

export function PageDetail({ pageId, boardId, canEdit }: PageDetailProps) {
  const { t } = useTranslation('pages');
  const state = useStore(pages.store);
  // After mounting, the editor takes over new blocks when this token changes, not when the store
  // merely reports the user's own edits.
  const { detailError, contentReloadToken } = state;
  // At first, the state is that of the previous page. An editor with its text would take the early input of this one.
  const isLoading = state.detailLoading || state.selectedPageId !== pageId;
  // Undefined while the board has no list or the list lacks this page. The header and the banners
  // then get null, and the menu is left out.
  const listed = useStore(pages.store, ({ pagesByBoard }) =>
    memberOf(pagesByBoard, boardId)?.find(({ id }) => id === pageId),
  );
  // Without a connection, a new title stays unsent. It must not be missing on a printed page or in an exported file.
  const page = listed && { ...listed, title: (isLoading ? null : state.unsentTitle) ?? listed.title };
  // React calls a function that is passed to a state setter. `onReady` below therefore wraps the
  // received function in another one, or it would run at once and its result would be stored.
  const [focusStart, setFocusStart] = useState<(() => void) | null>(null);
  const isReady = focusStart !== null;
  const surface = useRef<HTMLElement>(null);
  // State instead of a ref, because the editor has to render again once the element in the bar
  // exists. When that element goes, React sets null and the editor falls back to floating tools.
  const [ribbon, setRibbon] = useState<HTMLElement | null>(null);
  const view = usePageView(surface);
  useEffect(() => {
    // Load the editor in parallel with the page.
    PageEditor.preload().catch(() => {});
    // The result is the cleanup of this effect. With no dependencies, one watch spans changes of
    // `pageId` and ends on unmount.
    return pages.detail.watch();
  }, []);
  useEffect(() => {
    // A plain variable, so that `drain` sees the latest value without waiting for a render.
    let isClosing = false;
    const release = windowClose.holdWork({
      freeze() {
        isClosing = true;
      },
      thaw() {
        isClosing = false;
      },
      async drain() {
        // The save starts only after the running imports of this page. `isClosing` is read after
        // this wait, so a `freeze` or `thaw` in the meantime still decides which way of saving is
        // used.
        await untilImported(pageId);
        // Offline, the changes stay on this computer as a draft.
        await (isClosing ? pages.detail.prepareForClose() : pages.detail.flush());
      },
    });
    return release;
  }, [pageId]);

  // This return has to stay below the hooks, which React needs in the same order on every render.
  if (detailError) {
    // Trying again cannot help a missing page, so only the other errors get the retry button.
    const isGone = detailError === 'page_not_found';
    return (
      <OpenItemChrome chrome={{}} name={page && titleOf(page)}>
        <Message
          role="alert"
          title={t(isGone ? 'gone' : 'unreachable')}
          detail={t(isGone ? 'goneDetail' : 'unreachableDetail')}
        >
          {!isGone && <RetryButton onRetry={() => void pages.detail.openPage(pageId)} />}
        </Message>
      </OpenItemChrome>
    );
  }
  const isEditable = canEdit && isDocumentEditable(state);
  // Rendered in one of two places: above the scrolling area if urgent, otherwise below the title.
  // Moving between them remounts the banners, so they lose any local state.
  const banners = <PageBanners page={page ?? null} canEdit={canEdit} />;
  // The user may be far below the title, and has to decide what happens to the changes.
  const isUrgent = state.contentSaveStatus === 'conflict' || state.isUnkept;
  // `surface.current` is still null during the first render, and is set by the time the editor
  // reports that it is ready. `inert` covers only the scrolling area, so the bar stays usable for
  // a page that was left.
  return (
    <KeptScroll surface={surface} isEditable={isEditable}>
      <OpenItemChrome chrome={{}}>
        <DocumentBar start={isEditable && view.hasRibbon && <div className={styles.ribbon} ref={setRibbon} />}>
          <SaveState state={state} />
          <EditSwitch
            state={state}
            canEdit={canEdit}
            idleNotice={t('lease.idle')}
            onEdit={() => void pages.detail.edit()}
            onDone={pages.detail.finishEditing}
          />
          {page && !isLoading && <PageMenu page={page} view={view} canEdit={canEdit} />}
        </DocumentBar>
        <FindBar surface={surface} />
        {view.hasRuler && <PageRuler surface={surface.current} isReady={isReady} />}
        {isUrgent && banners}
        <main className={styles.scroll} inert={state.leftPageId === pageId}>
          <article
            className={styles.detail}
            style={{ '--page-zoom': view.zoom } as CSSProperties}
            data-page-detail
            ref={surface}
          >
            <PageHeader page={page ?? null} isEditable={isEditable && !isLoading} focusStart={focusStart} />
            {!isUrgent && banners}
            {isLoading ? (
              <Loading />
            ) : (
              <PageEditor
                blocks={pages.detail.blocks()}
                reloadToken={contentReloadToken}
                editable={isEditable}
                boardId={boardId}
                ribbon={view.hasRibbon ? ribbon : null}
                onChange={pages.detail.change}
                onReady={(focus) => setFocusStart(() => focus)}
              />
            )}
          </article>
        </main>
      </OpenItemChrome>
    </KeptScroll>
  );
}

/**
 * Used while the page loads and also handed to `loadOnDemand` above. That call runs before this
 * line, so this must remain a hoisted function declaration. The widths are also the keys and must
 * differ.
 */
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
