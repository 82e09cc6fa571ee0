/** Keeps photos that users drop while a tour is being created or opened, until its list of scenes is ready. */
import { i18n } from '../../../locales/index.ts';
import { addToast } from '../../../ui/index.ts';

/** Null while no tour is opening. */
let early: File[] | null = null;

/** `photos` are added to the tour, too. */
export async function keepPhotosWhile(open: () => Promise<void>, photos: readonly File[] = []): Promise<void> {
  // The user has chosen another tour before the last one was open, and its photos must not be added to this one.
  refusePhotos(takeEarlyPhotos());
  const own = [...photos];
  early = own;
  try {
    await open();
  } catch (error) {
    // Choosing another tour ends this request with an error, but the photos dropped since belong to that tour.
    if (early === own) refusePhotos(takeEarlyPhotos());
    throw error;
  }
}

export function keepEarlyPhotos(files: readonly File[]): void {
  early?.push(...files);
}

export const isKeepingPhotos = (): boolean => early !== null;

export function takeEarlyPhotos(): readonly File[] {
  const photos = early ?? [];
  early = null;
  return photos;
}

/** Tells the user that the photos were not added, because the tour can't be edited. */
export function refusePhotos({ length: count }: readonly File[]): void {
  if (count > 0) addToast({ type: 'warning', message: i18n.t('common:filesNotAdded', { count }), duration: 0 });
}
