/** Saves a copy of the open page in its project as a Word or Hangul file. */
import type { PageRecord } from '../../../../shared/channels/pages.ts';
import { codeOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { ownTitle } from '../../../../shared/records/untitled.ts';
import { isOpaque } from '../../../board/assets/isOpaque.ts';
import { i18n } from '../../../locales/index.ts';
import { holdWindowDuring } from '../../../platform/closing/holdWindowDuring.ts';
import { addToast, dismissToast } from '../../../ui/index.ts';
import { callOffice, describeOfficeError } from '../../office/officeCalls.ts';
import { freeTitleOfFile, loadOfficeRows } from '../../office/officeRows.ts';
import { downloadOfficeFile, openOfficeFile } from '../../office/openFiles.ts';
import { createPagePictures, MISSING_IMAGE } from '../editor/pictures/pagePictures.ts';
import { IMAGES_UPLOADING, readUploadedBlocks, titleOf } from '../pageCommands.ts';
import { withEstimatesAsTables } from './estimateBlocks.ts';
import { type ImageForOffice, withImageIds } from './imagesForOffice.ts';

/** The main process rejects more images. */
const MAX_IMAGES = 30;
/** Enough for seals and logos. Large photos are stored as JPEG on white, because the main process limits their size. */
const MAX_TRANSPARENT_BYTES = 2 * 1024 * 1024;
/** Long enough to click "Download". Afterwards, the file is still in the project. */
const SAVED_NOTICE_MS = 20_000;

type OpenPage = Pick<PageRecord, 'id' | 'boardId' | 'title'>;

export function savePageAsOfficeFile(kind: 'docx' | 'hwpx', page: OpenPage): Promise<void> {
  return holdWindowDuring(save(kind, page));
}

async function save(kind: 'docx' | 'hwpx', { id, boardId, title }: OpenPage): Promise<void> {
  await i18n.loadNamespaces(['officeFiles', 'estimate']);
  const notice = addToast({ message: i18n.t('pages:office.saving'), duration: 0 });
  try {
    const blocks = await readUploadedBlocks(id);
    const text = ownTitle(title.trim());
    const heading = { type: 'heading', props: { level: 1 }, content: [{ type: 'text', text, styles: {} }] };
    const { blocks: written, images } = withImageIds([...(text ? [heading] : []), ...withEstimatesAsTables(blocks)]);
    const pictures = await readImages(images.slice(0, MAX_IMAGES), boardId);
    const fileTitle = await freeTitleOfFile(boardId, kind, titleOf({ title }));
    const { file, skipped = 0 } = await callOffice(`office-files:create-${kind}`, {
      boardId,
      title: fileTitle,
      blocks: written,
      pictures,
    });
    const savedIds = new Set(pictures.map(({ id }) => id));
    // The main process only counts blocks.
    const skippedInline = images.filter(({ id, isInline }) => isInline && !savedIds.has(id)).length;
    const omissions = describeOmissions({
      images: images.length,
      savedImages: pictures.length,
      skipped: skipped + skippedInline,
    });
    addToast({
      type: omissions ? 'warning' : 'success',
      title: i18n.t(kind === 'docx' ? 'pages:office.savedWord' : 'pages:office.savedHangul'),
      message: omissions || fileTitle,
      duration: SAVED_NOTICE_MS,
      actions: [
        { label: i18n.t('officeFiles:open'), onClick: () => void openOfficeFile(file) },
        { label: i18n.t('officeFiles:download'), onClick: () => void downloadOfficeFile(file.id) },
      ],
    });
    await loadOfficeRows(boardId).catch(() => {}); // If this fails, the list is loaded when it is shown.
  } catch (error) {
    const isUploading = codeOf(error) === IMAGES_UPLOADING;
    const message = isUploading ? i18n.t('pages:imagesUploading') : describeOfficeError(error);
    addToast({ type: 'error', title: i18n.t('officeFiles:createFailed'), message });
  } finally {
    dismissToast(notice);
  }
}

/** `skipped` is the number of all blocks that are missing in the file, including images. */
export function describeOmissions(counts: { images: number; savedImages: number; skipped: number }): string {
  const surplus = Math.max(0, counts.images - MAX_IMAGES);
  const failed = counts.images - surplus - counts.savedImages;
  const others = counts.skipped - surplus - failed;
  return [
    surplus > 0 && i18n.t('pages:office.imagesFull', { count: surplus, max: MAX_IMAGES }),
    failed > 0 && i18n.t('pages:editor.picturesFailed', { count: failed }),
    others > 0 && i18n.t('pages:office.skipped', { count: others }),
  ]
    .filter(Boolean)
    .join(' ');
}

async function readImages(found: readonly ImageForOffice[], boardId: ProjectId) {
  const show = createPagePictures(boardId);
  const images: { id: string; bytes: Uint8Array }[] = [];
  for (const { id, url } of found) {
    try {
      // The seal of an estimate is stored in the page itself.
      const address = url.startsWith('data:') ? url : await show(url);
      // Without the image, the block is counted among those that were left out.
      if (address !== MISSING_IMAGE) images.push({ id, bytes: await officeImage(address) });
    } catch (error) {
      console.warn('[pages] an image was left out of an office file:', error);
    }
  }
  return images;
}

/** Converts images for Hangul, which doesn't support the stored WebP format. */
async function officeImage(address: string): Promise<Uint8Array> {
  const image = new Image();
  image.src = address;
  await image.decode();
  const surface = new OffscreenCanvas(image.naturalWidth, image.naturalHeight);
  const pen = surface.getContext('2d', { willReadFrequently: true });
  if (!pen) throw new Error('An image could not be drawn.');
  pen.drawImage(image, 0, 0);
  if (!isOpaque(pen)) {
    const transparent = await surface.convertToBlob({ type: 'image/png' });
    if (transparent.size <= MAX_TRANSPARENT_BYTES) return new Uint8Array(await transparent.arrayBuffer());
    // Transparent parts would become black.
    pen.globalCompositeOperation = 'destination-over';
    pen.fillStyle = '#fff';
    pen.fillRect(0, 0, surface.width, surface.height);
  }
  const photo = await surface.convertToBlob({ type: 'image/jpeg', quality: 0.92 });
  return new Uint8Array(await photo.arrayBuffer());
}
