/** The page actions of the user, including their messages. */

import { pause } from '../../../shared/async/pause.ts';
import { createSingleFlight } from '../../../shared/async/singleFlight.ts';
import type { TrashedItem } from '../../../shared/channels/itemTrash.ts';
import type { PageRecord } from '../../../shared/channels/pages.ts';
import { codedError, codeOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { PAGE_REVISION_CONFLICT_CODE } from '../../../shared/pages/pageSaveConflict.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { freeCopyName } from '../../../shared/records/texts.ts';
import { ownTitle } from '../../../shared/records/untitled.ts';
import { captureAccountScope, isAccountScopeCurrent } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { printHtml, saveHtmlAsPdf } from '../../platform/downloads/printing.ts';
import { commonFailureTextOr } from '../../platform/errors/commonFailures.ts';
import { openPage, openPageFromHere } from '../../platform/pages/navigation.ts';
import { exportNameOf } from '../../project/exportNames.ts';
import { untilImported } from '../../project/files/runningImports.ts';
import { addToast, confirm } from '../../ui/index.ts';
import { workArea } from '../../ui/workArea.ts';
import { showConflictNotice } from '../conflictNotice.ts';
import type { CopyTarget } from '../items/itemCopies.ts';
import { notifyCopied } from '../items/notifyCopied.ts';
import { createProjectForCopy } from '../items/projectForCopy.ts';
import { DRAFT_REFUSED } from '../items/session/documentSaving.ts';
import { offerUnsyncedEdits } from '../office/newVersions.ts';
import { copyImagesOfOthers } from './copyImagesOfOthers.ts';
import type { PageDocument } from './export/pageDocument.ts';
import { pages } from './state/index.ts';
import type { PageContent } from './state/pageKind.ts';

const { lists, detail, store } = pages;

/** How long copies and exports wait for images that are still uploading. After that, the user is asked to try again. */
const MAX_UPLOAD_WAIT_MS = 10_000;

export const IMAGES_UPLOADING = 'page_images_uploading';

/** Prevents a double click from creating two pages. */
const creations = createSingleFlight<void>();

/** Creates a page and opens it with the focus in the title. */
export async function createPage(boardId: ProjectId, canvas: string | null = null): Promise<void> {
  const openNext = openPageFromHere();
  leaveText();
  await creations.run(boardId, () =>
    attempt(async () => {
      const page = await lists.createPage(boardId);
      store.setState({ pendingOpenPage: page.id });
      openNext('pages', { id: boardId, page: page.id, ...(canvas && { canvas }) });
    }),
  );
}

/** Until the next page is open, what the user types at once would be written into the previous one. */
function leaveText(): void {
  store.setState({ leftPageId: store.getState().selectedPageId });
  workArea.current?.blur();
  getSelection()?.removeAllRanges();
}

/** Closes the page, and warns the user if the latest changes could not be sent. */
export async function leavePage(): Promise<void> {
  const account = captureAccountScope();
  const { activeBoardId: projectId, selectedPageId: documentId, pagesByBoard } = store.getState();
  const sent = await detail.closePage();
  // If the user has returned, the page itself shows what happens to the changes.
  const hasReturned = documentId !== null && store.getState().selectedPageId === documentId;
  if (sent.success || hasReturned || !isAccountScopeCurrent(account)) return;
  if (sent.error === PAGE_REVISION_CONFLICT_CODE && projectId && documentId) {
    const title = memberOf(pagesByBoard, projectId)?.find(({ id }) => id === documentId)?.title;
    showConflictNotice({ kind: 'page', documentId, projectId, title });
    return;
  }
  const reason = {
    [DRAFT_REFUSED]: 'leftUnkept',
    page_not_found: 'leftGone',
  } as const;
  const message = i18n.t(`pages:${reason[sent.error as keyof typeof reason] ?? 'leftUnsaved'}`);
  addToast({ type: 'warning', message, replaceKey: 'page-left' });
}

export const renamePage = (pageId: string, title: string) => attempt(() => lists.renamePage(pageId, title));
export const changePageIcon = (pageId: string, icon: string | null) => attempt(() => lists.changeIcon(pageId, icon));
export const movePage = (page: PageRecord, step: -1 | 1) => attempt(() => lists.movePage(page.boardId, page.id, step));

/**
 * Copies the page to another project. Without a target, duplicates it in its own. The copy of the open page is opened:
 * otherwise, the next edits would change the original, for example the estimate of another client.
 */
export async function copyPage(
  page: Pick<PageRecord, 'id' | 'boardId' | 'title'>,
  target?: CopyTarget | null,
  canvas: string | null = null,
): Promise<void> {
  const isOpenPage = () => store.getState().selectedPageId === page.id;
  const openNext = openPageFromHere();
  if (!target && isOpenPage()) leaveText();
  await attempt(async () => {
    // The copy would lack images that are still uploading.
    if (!(await isUploadedSoon(page.id))) throw codedError('item_copy_unsent');
    // The server copies its own version, so send the latest changes first.
    const isOpen = isOpenPage();
    const isSent = isOpen ? (await detail.flush()).success : await detail.sendDraft(page.id);
    if (!isSent) throw codedError('item_copy_unsent');
    const listed = memberOf(store.getState().pagesByBoard, page.boardId) ?? [];
    // The title can be newer than the menu, which was opened before the changes were sent.
    const current = listed.find(({ id }) => id === page.id) ?? page;
    const copyOf = (name: string) => i18n.t('pages:copy.name', { name });
    const title = target ? null : freeCopyName(titleOf(current), listed.map(titleOf), copyOf);
    const copy = await lists.copyPage(page.id, target?.id ?? page.boardId, title).catch((error: unknown) => {
      if (codeOf(error) === 'item_copy_unsent') void offerUnsyncedEdits();
      throw error;
    });
    if (target) notifyCopied(target, () => openPage('pages', { id: target.id, page: copy.id }));
    else if (isOpen && isOpenPage()) openNext('pages', { id: page.boardId, page: copy.id, ...(canvas && { canvas }) });
  }, 'copyFailed');
}

/** Returns the content of the open page for an export, which would otherwise lack images that are still uploading. */
export async function readUploadedBlocks(pageId: string): Promise<PageContent> {
  const isUploaded = await isUploadedSoon(pageId);
  if (!isUploaded || store.getState().selectedPageId !== pageId) throw codedError(IMAGES_UPLOADING);
  return detail.blocks();
}

function isUploadedSoon(pageId: string): Promise<boolean> {
  return Promise.race([untilImported(pageId).then(() => true), pause(MAX_UPLOAD_WAIT_MS).then(() => false)]);
}

export async function trashPage(page: PageRecord): Promise<void> {
  const isAgreed = await confirm({
    title: i18n.t('pages:removeQuestion', { name: titleOf(page) }),
    message: i18n.t('pages:removeDetail'),
    confirmLabel: i18n.t('pages:remove'),
    danger: true,
  });
  if (!isAgreed) return;
  await attempt(async () => {
    const isOpen = store.getState().selectedPageId === page.id;
    const openNext = openPageFromHere();
    // Otherwise, the page would lack the latest changes when it is restored, and the home screen would offer to save them.
    await (isOpen ? detail.flush() : detail.sendDraft(page.id));
    await lists.trashPage(page);
    if (isOpen) openNext('pages', { id: page.boardId });
  });
}

export async function restorePage(item: TrashedItem): Promise<void> {
  await attempt(async () => {
    await lists.restorePage(item);
    addToast({ type: 'success', message: i18n.t('pages:trash.restored') });
  });
}

export async function resolvePageConflict(choice: 'mine' | 'theirs' | 'copy', page: PageRecord | null): Promise<void> {
  const openNext = openPageFromHere();
  await attempt(async () => {
    const { activeBoardId, selectedPageId, pagesByBoard } = store.getState();
    const listed = memberOf(pagesByBoard, activeBoardId ?? '') ?? [];
    const copyOf = (name: string) => i18n.t('pages:conflict.copyName', { name });
    const title = freeCopyName(page ? titleOf(page) : '', listed.map(titleOf), copyOf);
    const createCopy = async (content: PageContent) => {
      const created = await lists.createPage(activeBoardId ?? '', title, content).catch(async (error) => {
        if (codeOf(error) !== 'page_edit_forbidden' || !selectedPageId) throw error;
        // For example, the project was deleted while the page was open.
        const boardId = await createProjectForCopy({ id: selectedPageId, title: page?.title ?? '' });
        const adapt = (written: PageContent) => copyImagesOfOthers(written, activeBoardId);
        return { ...(await lists.createPage(boardId, title, await adapt(content))), adapt };
      });
      // The text is safe already, so a failure must not create a second copy.
      if (page?.icon) await lists.changeIcon(created.id, page.icon).catch(() => {});
      return created;
    };
    const copy = await detail.resolveConflict(choice, createCopy);
    if (copy) openNext('pages', { id: copy.boardId, page: copy.id });
  });
}

/** Saves the page as a PDF file. */
export async function savePdf(
  document: Promise<PageDocument>,
  page: Pick<PageRecord, 'boardId' | 'title'>,
): Promise<void> {
  await attempt(async () => {
    if (
      !(await saveHtmlAsPdf(
        document.then(({ html }) => html),
        `${exportNameOf(page.boardId, titleOf(page))}.pdf`,
      ))
    )
      return;
    const { missingImages: count } = await document;
    if (count > 0) addToast({ type: 'warning', message: i18n.t('pages:pdfSavedWithout', { count }), duration: 0 });
    else addToast({ type: 'success', message: i18n.t('pages:pdfSaved') });
  }, 'exportFailed');
}

export async function printPage(document: Promise<PageDocument>): Promise<void> {
  const html = document.then(({ html, missingImages: count }) => {
    // Before printing, so that the user can still cancel.
    if (count > 0) addToast({ type: 'warning', message: i18n.t('pages:printWithout', { count }), duration: 0 });
    return html;
  });
  await attempt(() => printHtml(html), 'exportFailed');
}

export function titleOf({ title }: { title: string }): string {
  return ownTitle(title) || i18n.t('pages:untitled');
}

/** Runs the task and shows an error message if it fails. Never rejects. */
export async function attempt(
  task: () => Promise<unknown>,
  failure: 'changeFailed' | 'copyFailed' | 'exportFailed' = 'changeFailed',
): Promise<void> {
  try {
    await task();
  } catch (error) {
    console.warn('[pages] a change failed:', error);
    store.setState({ leftPageId: null });
    const known = {
      page_edit_locked: 'isLocked',
      page_edit_forbidden: 'forbidden',
      item_copy_unsent: 'copy.unsent',
      [IMAGES_UPLOADING]: 'imagesUploading',
    } as const;
    const reason = known[codeOf(error) as keyof typeof known] ?? `${failure}Detail`;
    const title = i18n.t(`pages:${failure}`);
    const message = commonFailureTextOr(error, i18n.t(`pages:${reason}`));
    addToast({ type: 'error', title, message, replaceKey: 'page-change' });
  }
}
