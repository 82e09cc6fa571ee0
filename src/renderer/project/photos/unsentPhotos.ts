/** Keeps the photos and videos that are being sent, so that the next start continues if the program is killed. */
import type { ProjectId } from '../../../shared/ids.ts';
import { currentExpectedUserId } from '../../bridge/index.ts';
import { answerOf, createLocalDatabase } from '../../platform/localDatabase.ts';
import { onAccountCleanup } from '../../platform/session/accountCleanup.ts';
import type { PhotoDestination } from './photoUploads.ts';

export interface UnsentPhoto extends PhotoDestination {
  id: string;
  fileName: string;
  file: File;
}

export interface UnsentPhotos {
  list(userId: string): Promise<readonly UnsentPhoto[]>;
  write(userId: string, photo: UnsentPhoto): Promise<void>;
  remove(userId: string, id: string): Promise<void>;
}

const database = createLocalDatabase('tarvexbrd-unsent-photos', (created) => created.createObjectStore('photos'));

const rangeOf = (userId: string) => IDBKeyRange.bound([userId], [userId, []]);

// After a sign-out they stay, because the user continues later.
onAccountCleanup(async ({ reason }) => {
  const userId = currentExpectedUserId();
  if (reason !== 'account-deleted' || !userId) return;
  await database.write(['photos'], (photos) => photos.delete(rangeOf(userId)));
});

export const unsentPhotos: UnsentPhotos = {
  list: (userId) => database.read(['photos'], (photos) => answerOf(photos.getAll(rangeOf(userId)))),
  write: (userId, photo) => database.write(['photos'], (photos) => photos.put(photo, [userId, photo.id])),
  remove: (userId, id) => database.write(['photos'], (photos) => photos.delete([userId, id])),
};

/** Call it after a project was deleted permanently. Nothing would send or delete its videos any more. */
export async function removeUnsentPhotosOf(userId: string, boardId: ProjectId): Promise<void> {
  const photos = await unsentPhotos.list(userId);
  await Promise.all(
    photos.flatMap((photo) => (photo.boardId === boardId ? unsentPhotos.remove(userId, photo.id) : [])),
  );
}
