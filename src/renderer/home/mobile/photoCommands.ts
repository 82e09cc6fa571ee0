/** Sends photos from the phone layout and shows the result. */
import { primaryBoardCanvasId } from '../../../shared/board/rows/boardCanvasIds.ts';
import { chooseFiles } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { openBoards, photoUploads } from '../../project/index.ts';
import type { PhotoTarget, PhotoUpload } from '../../project/photos/photoUploads.ts';
import { canvasLists } from '../../project/state/canvasLists.ts';
import { addToast } from '../../ui/index.ts';
import { admitUploads, type UploadItem } from './uploadAdmission.ts';

/** Some operating systems return no MIME type for these files. */
const PICTURE_NAME = /\.(heic|heif|avif|tiff?)$/i;

export const choosePhotos = () => chooseFiles('image/*');

/** Adds the photos to the first board of the project. */
export async function sendPhotosToProject(boardId: string, files: readonly File[]): Promise<void> {
  await openBoards.readCanvases(boardId);
  const canvasId = canvasLists.getState()[boardId]?.[0]?.id ?? primaryBoardCanvasId(boardId);
  await sendPhotos({ boardId, canvasId }, files);
}

export async function sendPhotos(target: PhotoTarget, files: readonly File[]): Promise<void> {
  await i18n.loadNamespaces('phone');
  const items = files.map((file) => ({ ...itemOf(file), file }));
  // Other projects also accept videos, but the photo frames on boards can only contain images.
  const { ready, blocked } = admitUploads(items, { targetKind: 'owned' });
  const reasons = [
    blocked.too_large > 0 && i18n.t('phone:photos.tooLarge', { count: blocked.too_large }),
    blocked.not_supported > 0 && i18n.t('phone:photos.notSupported', { count: blocked.not_supported }),
  ].filter((reason) => reason !== false);
  if (reasons.length) addToast({ type: 'warning', message: reasons.join(' ') });
  if (!ready.length) return;
  // A shared key would let the next photos replace the only button that sends failed ones again.
  const notice = `phone-photos-${crypto.randomUUID()}`;
  showSendingNotice(notice, ready.length);
  const chosen = ready.map(({ file }) => file);
  showOutcome(notice, await photoUploads.send(target, chosen));
}

async function retry(notice: string, ids: readonly string[]): Promise<void> {
  showSendingNotice(notice, ids.length);
  showOutcome(notice, await photoUploads.retry(ids));
}

function showSendingNotice(notice: string, count: number): void {
  addToast({ message: i18n.t('phone:photos.sending', { count }), duration: 0, replaceKey: notice });
}

function showOutcome(notice: string, uploads: readonly PhotoUpload[]): void {
  const all = uploads.filter(({ state }) => state === 'failed');
  // Sending these again would fail again.
  const unreadable = all.filter(({ errorCode }) => errorCode === 'photo_unreadable').length;
  const failed = all.filter(({ errorCode }) => errorCode !== 'photo_unreadable').map(({ id }) => id);
  const sent = uploads.length - all.length;
  const message = [
    sent > 0 && i18n.t('phone:photos.sent', { count: sent }),
    unreadable > 0 && i18n.t('phone:photos.notSupported', { count: unreadable }),
  ]
    .filter(Boolean)
    .join(' ');
  if (!failed.length) {
    addToast({ type: unreadable ? 'warning' : 'success', message, replaceKey: notice });
    return;
  }
  addToast({
    type: 'error',
    title: i18n.t('phone:photos.failed', { count: failed.length }),
    message: message || i18n.t('common:boardList.offlineHint'),
    duration: 0,
    replaceKey: notice,
    actions: [{ label: i18n.t('common:actions.retry'), onClick: () => void retry(notice, failed) }],
  });
}

function itemOf({ type, size, name }: File): Required<Pick<UploadItem, 'id' | 'kind' | 'type' | 'size'>> {
  const isPicture = type.startsWith('image/') || PICTURE_NAME.test(name);
  const kind = isPicture ? 'image' : type.startsWith('video/') ? 'video' : 'other';
  return { id: crypto.randomUUID(), kind, type, size };
}
