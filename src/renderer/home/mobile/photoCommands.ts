/** Sends photos and videos from the phone layout and shows the result. */

import { resolveBoardAuthority } from '../../../shared/board/access/boardAuthority.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { memberOf } from '../../../shared/records/memberOf.ts';
import { chooseFiles } from '../../bridge/index.ts';
import { i18n } from '../../locales/index.ts';
import { commonFailureKeyOf } from '../../platform/errors/commonFailures.ts';
import { photoUploads, projects } from '../../project/index.ts';
import { isVideoFile } from '../../project/photos/phoneVideos.ts';
import { type PhotoDestination, type PhotoUpload, PROJECT_GONE } from '../../project/photos/photoUploads.ts';
import type { UnsentPhoto } from '../../project/photos/unsentPhotos.ts';
import { canvasLists } from '../../project/state/canvasLists.ts';
import { findBoard } from '../../project/state/projectsState.ts';
import { addToast, dismissToast } from '../../ui/index.ts';
import { acceptsVideos, admitUploads, type UploadItem, type UploadState } from './uploadAdmission.ts';

/** Some operating systems return no MIME type for these files. */
const PICTURE_NAME = /\.(heic|heif|avif|tiff?)$/i;

/** `boardIds` are the projects to which the files can be sent. */
export function choosePhotos(boardIds: readonly string[]): Promise<readonly File[]> {
  return chooseFiles(boardIds.some(takesVideos) ? 'image/*,video/*' : 'image/*');
}

export const takesVideos = (boardId: ProjectId) => acceptsVideos(kindOfTarget(boardId));

function kindOfTarget(boardId: ProjectId): string {
  const place = findBoard(projects.store.getState().projects, boardId);
  return place ? resolveBoardAuthority(place).ownership : 'owned';
}

/** Adds the files to the first board of the project. */
export function sendPhotosToProject(boardId: ProjectId, files: readonly File[]): Promise<void> {
  return sendPhotos({ boardId, canvasId: null }, files);
}

export async function sendPhotos({ boardId, canvasId }: PhotoDestination, files: readonly File[]): Promise<void> {
  await i18n.loadNamespaces('phone');
  const items = files.map((file) => ({ ...itemOf(file), file }));
  const targetKind = kindOfTarget(boardId);
  const { ready, blocked, states } = admitUploads(items, { targetKind });
  const hasBlockedVideo = (state: UploadState) =>
    items.some(({ id, kind }) => kind === 'video' && states.get(id) === state);
  const reasons = [
    blocked.too_large > 0 && i18n.t('phone:photos.tooLarge', { count: blocked.too_large }),
    hasBlockedVideo('too_large') && i18n.t('phone:photos.videoLimit'),
    blocked.not_supported > 0 && i18n.t('phone:photos.notSupported', { count: blocked.not_supported }),
    hasBlockedVideo('not_supported') && !acceptsVideos(targetKind) && i18n.t('phone:photos.videosElsewhere'),
  ].filter((reason) => reason !== false);
  if (reasons.length) addToast({ type: 'warning', message: reasons.join(' ') });
  if (!ready.length) return;
  // A shared key would let the next photos replace the only button that sends failed ones again.
  const notice = `phone-photos-${crypto.randomUUID()}`;
  const chosen = ready.map(({ file }) => file);
  const sending: Sending = { notice, texts: chosen.some(isVideoFile) ? 'files' : 'photos' };
  // On a building site, the request for the boards can take long. Without the notice, people would send the photos again.
  showSendingNotice(sending, ready.length);
  showOutcome(sending, await photoUploads.send({ boardId, canvasId }, chosen));
}

/** Continues with the photos that could not be sent before the program was closed. */
export async function resumePhotos(): Promise<void> {
  const isSendable = ({ boardId, file }: UnsentPhoto) =>
    !projects.isDeleted(boardId) && (!isVideoFile(file) || takesVideos(boardId));
  const unsent = await photoUploads.findUnsent(isSendable).catch((error) => {
    console.warn('[photos] the unsent photos could not be read:', error);
    return [];
  });
  if (!unsent.length) return;
  await i18n.loadNamespaces('phone');
  for (const photos of Map.groupBy(unsent, ({ boardId, canvasId }) => `${boardId} ${canvasId}`).values()) {
    const sending = { notice: `phone-photos-${crypto.randomUUID()}`, texts: 'files' } as const;
    void retry(
      sending,
      photos.map(({ id }) => id),
    );
  }
}

interface Sending {
  notice: string;
  /** The texts speak of files if there are videos among the photos. */
  texts: 'photos' | 'files';
}

async function retry(sending: Sending, ids: readonly string[]): Promise<void> {
  showSendingNotice(sending, ids.length);
  const uploads = await photoUploads.retry(ids);
  // The user has chosen the same photos again.
  if (!uploads.length) dismissToast(sending.notice);
  else showOutcome(sending, uploads);
}

function showSendingNotice({ notice, texts }: Sending, count: number): void {
  addToast({ message: i18n.t(`phone:${texts}.sending`, { count }), duration: 0, replaceKey: notice });
}

function showOutcome(sending: Sending, uploads: readonly PhotoUpload[]): void {
  const { notice, texts } = sending;
  const all = uploads.filter(({ state }) => state === 'failed');
  // Sending these again would fail again.
  const unreadable = all.filter(({ errorCode }) => errorCode === 'photo_unreadable').length;
  const failed = all.filter(({ errorCode }) => errorCode !== 'photo_unreadable').map(({ id }) => id);
  const sent = uploads.length - all.length;
  const name = boardNameOf(uploads.find(({ state }) => state === 'sent'));
  const message = [
    sent > 0 &&
      (name ? i18n.t(`phone:${texts}.sentTo`, { count: sent, name }) : i18n.t(`phone:${texts}.sent`, { count: sent })),
    unreadable > 0 && i18n.t('phone:photos.notSupported', { count: unreadable }),
  ]
    .filter(Boolean)
    .join(' ');
  if (!failed.length) {
    addToast({ type: unreadable ? 'warning' : 'success', message, replaceKey: notice });
    return;
  }
  const sendAgain = () => {
    removeEventListener('online', sendAgain);
    void retry(sending, failed);
  };
  addEventListener('online', sendAgain);
  addToast({
    type: 'error',
    title: i18n.t(`phone:${texts}.failed`, { count: failed.length }),
    message: message || reasonOf(all),
    duration: 0,
    replaceKey: notice,
    actions: [{ label: i18n.t('common:actions.retry'), onClick: sendAgain }],
  });
}

/** Returns the board of the photos if the project has several. Users would look for them on the wrong one. */
function boardNameOf(photo: PhotoUpload | undefined): string | undefined {
  const boards = (photo && memberOf(canvasLists.getState(), photo.boardId)) ?? [];
  return boards.length > 1 ? boards.find(({ id }) => id === photo?.canvasId)?.name : undefined;
}

function reasonOf(failed: readonly PhotoUpload[]): string {
  if (failed.some(({ errorCode }) => errorCode === 'photo_board_in_use')) return i18n.t('phone:photos.boardInUse');
  if (failed.some(({ errorCode }) => PROJECT_GONE.includes(errorCode))) return i18n.t('phone:photos.projectGone');
  const [cause] = failed.flatMap(({ errorCode }) => commonFailureKeyOf(errorCode) ?? []);
  return i18n.t(cause ?? 'common:boardList.retryHint');
}

function itemOf({ type, size, name }: File): Required<Pick<UploadItem, 'id' | 'kind' | 'type' | 'size'>> {
  const isPicture = type.startsWith('image/') || PICTURE_NAME.test(name);
  const kind = isPicture ? 'image' : type.startsWith('video/') ? 'video' : 'other';
  return { id: crypto.randomUUID(), kind, type, size };
}
