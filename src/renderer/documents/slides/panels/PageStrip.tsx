/*
 * Lists the pages with thumbnails and lets the user open, rename, reorder, hide, copy, delete and
 * restore them. The pages come from the slides state, and changes go through the session; local
 * state holds just the page ids for the open menu, the name field and the drag. The "more" button
 * and the context menu share one menu at the end, whose entries are built for the page it was
 * opened on. Files dropped on the strip are passed to the parent. Failed changes to pages are
 * reported in a toast by a common helper.
 */
import {
  ArrowDown,
  ArrowUp,
  Copy,
  Eye,
  EyeOff,
  FileInput,
  LayoutTemplate,
  PencilLine,
  Plus,
  Trash2,
} from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PublicDrawingPageSummary } from '../../../../shared/drawing/drawingDocument.ts';
import { freeCopyName } from '../../../../shared/records/texts.ts';
import { InlineName } from '../../../ui/InlineName.tsx';
import { ActionMenu, addToast, IconButton, type MenuAnchor, type MenuGroup, PointMenu } from '../../../ui/index.ts';
import { contextMenuHandlers, MoreButton } from '../../../ui/rowControls.tsx';
import { TrashButton } from '../../items/TrashButton.tsx';
import { givenPageTitle, pageNumberOf, UNNAMED_PAGE } from '../canvas/overlay.ts';
import { describeSlideError } from '../errorTexts.ts';
import { readDroppedSources } from '../import/sourceFiles.ts';
import { callDrawings } from '../session/drawingCalls.ts';
import { useSlides, useWorkspace } from '../workspaceContext.ts';
import styles from './PageStrip.module.css';
import { PageThumbnailTile } from './PageThumbnailTile.tsx';

export interface PageStripProps {
  /**
   * A function, so the entries can be built when the menu needs them.
   */
  importWays: () => MenuGroup[];
  /**
   * Receives what could be read from a drop anywhere on the strip, and is called only while the
   * document can be edited.
   */
  onDropFiles: (files: readonly File[]) => void;
}

/** The list of all pages with thumbnails. */
export function PageStrip({ importWays, onDropFiles }: PageStripProps) {
  const { t } = useTranslation('markup');
  const { session } = useWorkspace();
  const { document, isMasterOpen, access } = useSlides((state) => state);
  // Keeps the id instead of the page, which is looked up again on each render. If the page
  // disappears while its menu is open, the lookup finds nothing, the anchor becomes null and the
  // menu closes.
  const [menu, setMenu] = useState<{ pageId: string; anchor: MenuAnchor } | null>(null);
  const [renaming, setRenaming] = useState<string | null>(null);
  // The page that is being dragged within the list. It stays null while a file is dragged in from
  // outside, which is how the rows tell the two apart.
  const [dragged, setDragged] = useState<string | null>(null);
  const list = useRef<HTMLOListElement>(null);
  const openPageId = document?.activePageId;
  // biome-ignore lint/correctness/useExhaustiveDependencies: scroll only when another page is opened
  useEffect(() => {
    // With "nearest", the list doesn't move if the page is already in view. While the master is
    // open no row carries the mark, so nothing is found and nothing scrolls.
    list.current?.querySelector('[data-open]')?.scrollIntoView({ block: 'nearest' });
  }, [openPageId]);
  if (!document) return null;
  const { pages, activePageId, pageSetup } = document;
  // Saving replaces the page objects while the menu is open.
  const menuPage = pages.find(({ id }) => id === menu?.pageId);
  const canEdit = access === 'editing';
  // A new page takes over the background of the page that is open now.
  const newPage = { operation: 'create-page', canvasBackground: document.page.canvasBackground } as const;

  // The returned promise is fulfilled even after a failure, because the error ends here in a
  // toast. Callers can therefore ignore it, but can't learn from it whether the work succeeded.
  const attempt = (work: Promise<unknown>) =>
    work.catch((error: unknown) => {
      addToast({ type: 'error', title: t('pages.failed'), message: describeSlideError(error) });
    });
  /** Adds a page and shows it. On the master page, what the user adds next would otherwise appear on every page. */
  const add = (change: Parameters<typeof session.changePages>[0]) =>
    attempt(session.changePages(change).then(({ document: changed }) => session.openPage(changed.activePageId)));
  // Takes the page out before inserting it, so the target is its index in the finished list.
  // Moving A to 2 in A, B, C, D gives B, C, D first and then B, C, A, D. The operation sends the
  // ids of all pages, not just the moved one.
  const order = (pageId: string, to: number) => {
    const pageIds = pages.map(({ id }) => id).filter((id) => id !== pageId);
    pageIds.splice(to, 0, pageId);
    return attempt(session.changePages({ operation: 'reorder-pages', pageIds }));
  };

  async function remove(page: PublicDrawingPageSummary): Promise<void> {
    const index = pages.findIndex(({ id }) => id === page.id);
    // If the open page is deleted, the following page is opened, or the previous one at the end of
    // the list: with C open in A, B, C, deleting C opens B. Deleting another page keeps the open
    // one.
    const next = activePageId === page.id ? (pages[index + 1] ?? pages[index - 1])?.id : activePageId;
    await session.changePages({ operation: 'delete-page', pageId: page.id }, next ?? activePageId);
    // Runs only after the deletion has succeeded, since a failure leaves the function at the line
    // before. The restore button works for ten seconds; later, the page can be brought back from
    // the trash in the footer.
    addToast({
      message: t('pages.removed'),
      duration: 10_000,
      actions: [{ label: t('pages.restore'), onClick: () => void attempt(session.restorePage(page.id)) }],
    });
  }

  // Asks for the list on each call instead of keeping it, so pages deleted in the meantime are
  // included. The trash button calls this.
  async function listDeleted() {
    const { documentSpace, id } = session;
    return (await callDrawings('drawing-document:list-deleted-pages', { documentSpace, id })).pages;
  }

  // Closes the name field before saving. A canceled, empty or unchanged name sends nothing. The
  // page id is passed along because the renamed page needn't be the open one.
  async function rename(page: PublicDrawingPageSummary, name: string | null): Promise<void> {
    setRenaming(null);
    if (name && name !== page.title) await session.updatePage({ pageTitle: name }, page.id);
  }

  // A page with its own name gets a copy name that is checked against the titles of all pages. A
  // page without one stays unnamed, so no "copy of" text is built from an empty name.
  function duplicate(page: PublicDrawingPageSummary): void {
    const name = givenPageTitle(page.title);
    const titles = pages.map((other) => other.title);
    const title = name ? freeCopyName(name, titles, (copied) => t('documents.copyOf', { name: copied })) : UNNAMED_PAGE;
    void add({ operation: 'duplicate-page', pageId: page.id, title });
  }

  // The entries depend on the page's present position: the first page has no "move up" and the
  // last no "move down", where the condition leaves false in the list instead of an entry. Moving
  // by one passes the neighbor's index to the same function that dragging uses.
  function groupsFor(page: PublicDrawingPageSummary): MenuGroup[] {
    const index = pages.findIndex(({ id }) => id === page.id);
    return [
      {
        entries: [
          { label: t('pages.rename'), icon: PencilLine, run: () => setRenaming(page.id) },
          { label: t('pages.duplicate'), icon: Copy, run: () => duplicate(page) },
          {
            label: t(page.hidden ? 'pages.show' : 'pages.hide'),
            icon: page.hidden ? Eye : EyeOff,
            run: () => void attempt(session.updatePage({ hidden: !page.hidden }, page.id)),
          },
          index > 0 && { label: t('pages.moveUp'), icon: ArrowUp, run: () => void order(page.id, index - 1) },
          index < pages.length - 1 && {
            label: t('pages.moveDown'),
            icon: ArrowDown,
            run: () => void order(page.id, index + 1),
          },
        ],
      },
      {
        entries: [
          {
            label: t('pages.remove'),
            icon: Trash2,
            danger: true,
            disabled: pages.length === 1,
            // The entry is disabled for the last remaining page, so the deletion finds a neighbor
            // to open whenever it is started here.
            run: () => void attempt(remove(page)),
          },
        ],
      },
    ];
  }

  // A drop on a row first runs the row's handler and then bubbles up to this one. The drop handler
  // here therefore also runs after a page was moved, and passes on whatever files the event
  // contains.
  return (
    <nav
      className={styles.strip}
      aria-label={t('pages.title')}
      onDrop={(event) => canEdit && onDropFiles(readDroppedSources(event))}
    >
      <ol ref={list} className={styles.pages}>
        {pages.map((page, index) => {
          // The number shown to the user, separate from the index, which is the position used for
          // moving. The caption of a hidden page leaves the number out, and a page without a name
          // shows the number alone.
          const number = pageNumberOf(pages, page.id);
          // While the master is open, no page is marked as open, although the document still
          // remembers an active one.
          const isOpen = page.id === activePageId && !isMasterOpen;
          return (
            <li
              key={page.id}
              className={styles.page}
              data-open={isOpen || undefined}
              data-hidden={page.hidden}
              data-page-id={page.id}
              draggable={canEdit && renaming !== page.id}
              onDragStart={() => setDragged(page.id)}
              // Also sent if the drag was canceled. Otherwise, the next file that is dropped here would move the page.
              onDragEnd={() => setDragged(null)}
              onDragOver={(event) => dragged && event.preventDefault()}
              onDrop={() => {
                // The dragged page takes the index of the row it is dropped on: the first page
                // dropped on the third row ends up third. Dropping a page on itself saves nothing.
                if (dragged && dragged !== page.id) void order(dragged, index);
                setDragged(null);
              }}
              {...(canEdit && contextMenuHandlers((anchor) => setMenu({ pageId: page.id, anchor })))}
            >
              <PageThumbnailTile
                page={page}
                number={number}
                pageSetup={pageSetup}
                isOpen={isOpen}
                onOpen={() => void session.openPage(page.id)}
              />
              <div className={styles.caption}>
                {renaming === page.id ? (
                  <InlineName
                    name={givenPageTitle(page.title)}
                    label={t('pages.nameField', { number })}
                    onDone={(name) => void attempt(rename(page, name))}
                  />
                ) : (
                  <span title={givenPageTitle(page.title)}>
                    {[!page.hidden && number, givenPageTitle(page.title)].filter(Boolean).join(' · ')}
                  </span>
                )}
                {page.hidden && <EyeOff size={14} aria-label={t('pages.hidden')} />}
                {canEdit && renaming !== page.id && (
                  <MoreButton
                    label={t('pages.menuOf', { number })}
                    isOpen={menu?.pageId === page.id}
                    onOpen={(anchor) => setMenu({ pageId: page.id, anchor })}
                    onClose={() => setMenu(null)}
                  />
                )}
              </div>
            </li>
          );
        })}
      </ol>
      {canEdit && (
        <footer className={styles.footer}>
          <IconButton icon={Plus} label={t('pages.add')} tipSide="top" onClick={() => void add(newPage)} />
          <ActionMenu groups={importWays}>
            <IconButton icon={FileInput} label={t('pages.import')} tipSide="top" />
          </ActionMenu>
          <IconButton
            icon={LayoutTemplate}
            label={t('pages.master')}
            tipSide="top"
            pressed={isMasterOpen}
            onClick={() => void session.openMaster(!isMasterOpen)}
          />
          <TrashButton
            texts={{
              title: t('pages.trash.title'),
              hint: t('pages.trash.hint'),
              empty: t('pages.trash.empty'),
              failed: t('pages.trash.failed'),
            }}
            titleOf={({ title }) => givenPageTitle(title) || t('pages.trash.untitled')}
            list={listDeleted}
            restore={({ id }) => attempt(session.restorePage(id))}
          />
        </footer>
      )}
      <PointMenu
        anchor={menuPage ? (menu?.anchor ?? null) : null}
        groups={() => (menuPage ? groupsFor(menuPage) : [])}
        onClose={() => setMenu(null)}
      />
    </nav>
  );
}
