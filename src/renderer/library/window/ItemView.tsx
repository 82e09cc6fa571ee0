/*
 * Shows one item in a dialog and offers to put it on the board. Two sources load side by side: the
 * thumbnail, and for images also the whole file, which the main process reads and which becomes an
 * object URL. The whole picture wins once it exists. The effect that makes this URL also revokes
 * it.
 */
import { LayoutGrid } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { LibraryItem } from '../../../shared/library/libraryRecords.ts';
import { getLibraryAssetType } from '../../../shared/library/libraryTypePolicy.ts';
import { invokeMain } from '../../bridge/index.ts';
import { withStableAppearance } from '../../project/pictures/prepareImage.ts';
import { Button, Dialog, Message, Skeleton } from '../../ui/index.ts';
import { mimeTypeOf } from '../draggedItems.ts';
import styles from './ItemView.module.css';
import { useThumbnail } from './thumbnails.ts';

/** Shows an item in full size. For videos, 3D models and documents, it shows the thumbnail. */
export function ItemView({ item, onPut, onClose }: { item: LibraryItem; onPut: () => void; onClose: () => void }) {
  const { t } = useTranslation('library');
  const whole = useWholePicture(item);
  const small = useThumbnail(item.id);
  // The last part decides what is shown without any picture. If one source is still undefined, the
  // result is undefined and the skeleton stays; the "no picture" message needs null from both. For
  // example, null for the whole picture and undefined for the thumbnail gives undefined.
  const address = whole || small || (whole === null ? small : whole);
  return (
    <Dialog
      open
      title={item.name}
      width={920}
      onClose={onClose}
      actions={
        <Button
          variant="primary"
          icon={LayoutGrid}
          onClick={() => {
            onClose();
            onPut();
          }}
        >
          {t('putOnBoard')}
        </Button>
      }
    >
      <div className={styles.picture}>
        {address && <img src={address} alt={item.name} />}
        {address === undefined && <Skeleton width="100%" height="100%" />}
        {address === null && <Message title={t('noPicture')} />}
      </div>
    </Dialog>
  );
}

/** Returns undefined while the picture is loading, and null for other files. */
function useWholePicture(item: LibraryItem): string | null | undefined {
  // The effect depends on these values instead of the item object, so a new object with equal
  // values doesn't read the file again.
  const { assetId, fileExt, mimeType } = item;
  const isImage = getLibraryAssetType({ ...item }) === 'image';
  const [address, setAddress] = useState<string | null>();
  useEffect(() => {
    let made: string | null = null;
    let isShown = true;
    const read = async () => {
      // Only pictures are read, because a video could exceed the memory of the window.
      if (!assetId || !isImage) return null;
      const file = await invokeMain('library:read-asset', { assetId, fileExt });
      if (!file.success || !('buffer' in file) || !file.buffer) return null;
      const type = mimeTypeOf({ mimeType, fileExt });
      const picture = await withStableAppearance(new Blob([Uint8Array.from(file.buffer)], { type }));
      // The cleanup may have run during the awaits above. A URL created now would never be
      // revoked.
      if (!isShown) return null;
      made = URL.createObjectURL(picture);
      return made;
    };
    // A failed read counts as null, so the dialog falls back to the thumbnail.
    void read()
      .catch(() => null)
      .then((found) => isShown && setAddress(found));
    return () => {
      isShown = false;
      if (made) URL.revokeObjectURL(made);
    };
  }, [assetId, fileExt, mimeType, isImage]);
  return address;
}
