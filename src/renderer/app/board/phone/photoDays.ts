import { isPhotoDateKey, type WaitingPhoto } from '../../../../shared/board/nodes/boardPhotoDrop.ts';

export interface PhotoDay<Photo> {
  /** The date as YYYYMMDD. */
  date: string;
  month: number;
  day: number;
  photos: readonly Photo[];
}

/** Groups the photos by day, newest first. The photos of a day keep their order. */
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
