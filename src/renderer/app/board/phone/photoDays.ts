import { isPhotoDateKey, type WaitingPhoto } from '../../../../shared/board/nodes/boardPhotoDrop.ts';

export interface PhotoDay<Photo> {
  /** Year, month and day in eight digits. */
  date: string;
  month: number;
  day: number;
  photos: readonly Photo[];
}

/** The newest day first, its photos in the order received. */
export function photoDays<Photo extends Pick<WaitingPhoto, 'id' | 'photoDate'>>(
  photos: readonly Photo[],
): readonly PhotoDay<Photo>[] {
  const valid = photos.filter(({ id, photoDate }) => typeof id === 'string' && isPhotoDateKey(photoDate));
  const days = [...Map.groupBy(valid, ({ photoDate }) => photoDate)].sort(([a], [b]) => (a < b ? 1 : -1));
  return days.map(([date, photosOfDay]) =>
    Object.freeze({
      date,
      month: Number(date.slice(4, 6)),
      day: Number(date.slice(6)),
      photos: Object.freeze(photosOfDay),
    }),
  );
}
