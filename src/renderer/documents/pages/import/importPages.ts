/** Creates pages from Word and Hangul files. */

import { sniffImageKind } from '../../../../shared/assets/imageSignatures.ts';
import type { PageRecord } from '../../../../shared/channels/pages.ts';
import { codeOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { nameWithoutExtension } from '../../../../shared/records/texts.ts';
import { captureAccountScope, chooseFiles, invokeMain, isAccountScopeCurrent } from '../../../bridge/index.ts';
import { i18n, type TextKey, textOf } from '../../../locales/index.ts';
import { holdWindowDuring } from '../../../platform/closing/holdWindowDuring.ts';
import { commonFailureTextOr } from '../../../platform/errors/commonFailures.ts';
import { createFileNotices } from '../../../platform/errors/fileNotices.ts';
import { openPageFromHere } from '../../../platform/pages/navigation.ts';
import { delayCopiesDuring } from '../../../project/files/runningImports.ts';
import { addToast, dismissToast } from '../../../ui/index.ts';
import { settleUnsyncedEdits } from '../../office/newVersions.ts';
import { callOffice, describeOfficeError } from '../../office/officeCalls.ts';
import { toStorableImage } from '../../slides/deck/storableImage.ts';
import { storePageImage } from '../editor/pictures/pagePictures.ts';
import { pages } from '../state/index.ts';
import { accepted } from '../state/pageLists.ts';
import type { ImportedDocument, ImportedImage, OmissionKind } from './documentPieces.ts';
import { separateTitle } from './finishBlocks.ts';
import { applyImageView } from './imageView.ts';
import { placeImages } from './placeImages.ts';
import { readDocument } from './readDocument.ts';

/** Pages keep animations, and convert TIFF images, which browsers can't read. */
const STORED_BY_PAGES = ['image/gif', 'image/tiff'];

export async function choosePageFiles(boardId: ProjectId, canvas: string | null = null): Promise<void> {
  const files = await chooseFiles('.docx,.hwpx,.hwp');
  if (files.length > 0) await importPages(boardId, files, canvas);
}

/** Creates a page from a Word or Hangul file of the project. The file stays unchanged. */
export async function importOfficeFile(boardId: ProjectId, { id: fileId, title }: { id: string; title: string }) {
  await i18n.loadNamespaces(['pages', 'officeFiles']);
  try {
    const wantedId = await settleUnsyncedEdits(fileId);
    if (!wantedId) return;
    const { name, bytes } = await callOffice('office-files:read', { fileId: wantedId, boardId, target: 'page' });
    await importPages(boardId, [new File([bytes], name)]);
  } catch (error) {
    addToast({
      type: 'error',
      title: i18n.t('pages:import.failed', { name: title }),
      message: describeOfficeError(error),
    });
  }
}

/** Imports the files one after the other. Opens the last page, unless the user has opened another screen meanwhile. */
export function importPages(boardId: ProjectId, files: readonly File[], canvas: string | null = null): Promise<void> {
  return holdWindowDuring(delayCopiesDuring(boardId, importAll(boardId, files, canvas)), 'close_import_running');
}

async function importAll(boardId: ProjectId, files: readonly File[], canvas: string | null): Promise<void> {
  const openNext = openPageFromHere();
  const account = captureAccountScope();
  const notifyFailure = createFileNotices((name) => i18n.t('pages:import.failed', { name }));
  let last: PageRecord | null = null;
  for (const file of files) {
    const { name } = file;
    const notice = addToast({ message: i18n.t('pages:import.reading', { name }), duration: 0 });
    try {
      const document = await readDocument(file);
      if (!isAccountScopeCurrent(account)) return;
      const { title, blocks } = separateTitle(document.blocks, nameWithoutExtension(name));
      const { page, missingImages } = await createImportedPage(boardId, title, { ...document, blocks });
      last = page;
      const images = Array.from({ length: missingImages }, () => 'image' as const);
      showOmissions(name, [...document.omissions, ...images]);
    } catch (error) {
      console.warn('[pages] a document could not be imported:', error);
      notifyFailure(name, describeImportError(error), { type: 'error', duration: 0 });
    } finally {
      dismissToast(notice);
    }
  }
  if (last) openNext('pages', { id: boardId, page: last.id, ...(canvas && { canvas }) });
}

/** Lists everything that is in the file, but not on the page. */
function showOmissions(name: string, omissions: readonly OmissionKind[]): void {
  if (omissions.length === 0) return;
  const kinds = [...new Set(omissions)].map((kind) => {
    const count = omissions.filter((other) => other === kind).length;
    return i18n.t(`pages:import.omissions.${kind}`) + (count > 1 ? ` (${count})` : '');
  });
  const title = i18n.t('pages:import.omitted', { name });
  addToast({ type: 'warning', title, message: kinds.join(', '), duration: 0 });
}

function describeImportError(error: unknown): string {
  const key = `pages:import.errors.${codeOf(error)}`;
  return i18n.exists(key) ? textOf(key as TextKey) : commonFailureTextOr(error, i18n.t('pages:changeFailedDetail'));
}

/** Saves the text first, because images of a team page can only be stored if the page exists. */
async function createImportedPage(boardId: ProjectId, title: string, { blocks, images }: ImportedDocument) {
  const page = await pages.lists.createPage(boardId, title, blocks);
  if (images.length === 0) return { page, missingImages: 0 };
  try {
    return await pages.leases.withPageEditLease(page.id, async () => {
      const addresses: (string | null)[] = [];
      for (const image of images) {
        addresses.push(await storeImage(image, page));
        // Storing images can take longer than the edit lease lasts. Don't only renew it: with a slow connection, it expires
        // during a single large image, and the page would lose all of them.
        await invokeMain('pages:acquire-edit', { pageId: page.id });
      }
      const content = placeImages(blocks, addresses);
      const saved = await invokeMain('pages:update-content', { pageId: page.id, content, revision: page.revision });
      pages.lists.adopt(accepted(saved).page);
      return { page, missingImages: addresses.filter((address) => address === null).length };
    });
  } catch (error) {
    console.warn('[pages] the images of a document could not be saved:', error);
    return { page, missingImages: images.length };
  }
}

/** Returns null for images that pages can't show, for example old drawing formats. */
async function storeImage({ bytes: whole, name, view }: ImportedImage, page: PageRecord): Promise<string | null> {
  try {
    // If the window can't draw the image, the whole one is better than none.
    const bytes = view ? await applyImageView(whole, view).catch(() => whole) : whole;
    const picture = STORED_BY_PAGES.includes(sniffImageKind(bytes) ?? '') ? bytes : await toStorableImage(bytes);
    const type = sniffImageKind(picture) ?? '';
    return await storePageImage(new Blob([picture as Uint8Array<ArrayBuffer>], { type }), page);
  } catch (error) {
    console.warn('[pages] an image of a document was left out:', name, error);
    return null;
  }
}
