import { LayoutGrid } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { LibraryItem } from '../../../shared/library/libraryRecords.ts';
import { invokeMain } from '../../bridge/index.ts';
import { Button, Dialog, Message, Skeleton } from '../../ui/index.ts';
import { mimeTypeOf } from '../carriedItems.ts';
import styles from './ItemView.module.css';

/** The whole picture, for a closer look. */
export function ItemView({ item, onPut, onClose }: { item: LibraryItem; onPut: () => void; onClose: () => void }) {
  const { t } = useTranslation('library');
  const address = useWholePicture(item);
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

/** Undefined until it is known. */
function useWholePicture({ assetId, fileExt, mimeType }: LibraryItem): string | null | undefined {
  const [address, setAddress] = useState<string | null>();
  useEffect(() => {
    let made: string | null = null;
    let isShown = true;
    const read = async () => {
      const file = assetId ? await invokeMain('library:read-asset', { assetId, fileExt }) : null;
      const type = mimeTypeOf({ mimeType, fileExt });
      if (!isShown || !file?.success || !('buffer' in file) || !file.buffer || !type.startsWith('image/')) return null;
      made = URL.createObjectURL(new Blob([Uint8Array.from(file.buffer)], { type }));
      return made;
    };
    void read()
      .catch(() => null)
      .then((found) => isShown && setAddress(found));
    return () => {
      isShown = false;
      if (made) URL.revokeObjectURL(made);
    };
  }, [assetId, fileExt, mimeType]);
  return address;
}
