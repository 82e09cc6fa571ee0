import { ImageOff } from 'lucide-react';
import { useEffect } from 'react';
import { codedError } from '../../../shared/errors/codedError.ts';
import { createPromiseCache, invokeMain } from '../../bridge/index.ts';
import { useLoaded } from '../../platform/useLoaded.ts';
import { loadImage } from '../board/pictureFacts.ts';
import styles from './Gallery.module.css';

/** Pictures are cached, because cards are unmounted and mounted again while the user scrolls. */
const pictures = createPromiseCache<Blob>({ maxEntries: 300 });

/** Reads a picture by the path that the gallery's answers contain. */
export async function readGalleryPicture(path: string): Promise<Blob> {
  const picture = await pictures.resolve(path, async () => {
    const answer = await invokeMain('gallery:media', { path });
    if (!answer.ok) throw codedError(answer.code);
    return new Blob([Uint8Array.from(answer.bytes)], { type: answer.contentType });
  });
  if (!picture) throw codedError('gallery_media_not_found');
  return picture;
}

/** Returns the decoded picture, for the comparison with its source. */
export async function loadGalleryPicture(path: string): Promise<HTMLImageElement> {
  return loadImage(URL.createObjectURL(await readGalleryPicture(path)));
}

/** Set a `key` if the path can change. */
export function GalleryPicture({ path }: { path: string | null | undefined }) {
  const [picture] = useLoaded(async () => (path ? URL.createObjectURL(await readGalleryPicture(path)) : null));
  const address = picture.status === 'ready' ? picture.value : null;
  useEffect(() => () => void (address && URL.revokeObjectURL(address)), [address]);
  return (
    <span className={styles.picture}>
      {address && <img src={address} alt="" draggable={false} />}
      {picture.status === 'failed' && <ImageOff size={20} strokeWidth={1.4} aria-hidden />}
    </span>
  );
}
