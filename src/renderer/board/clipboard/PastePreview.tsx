import { useEffect, useRef } from 'react';
import { useCanvasState } from '../canvas/CanvasContext.ts';
import styles from './PastePreview.module.css';

interface PastePreviewItem {
  id: string;
  x: number;
  y: number;
  width: number;
  height: number;
  frame: boolean;
}

export interface ArrivingPicture {
  item: PastePreviewItem;
  /** Missing in large imports, which show no previews. Resolves to null if the browser can't decode the image. */
  preview: Promise<ImageBitmap | null> | null;
}

/** Previews of images that are still being saved, at their future places on the board. */
export function PastePreview() {
  const arriving = useCanvasState((state) => state.arriving);
  return arriving.map(({ item, preview }) => <PastePreviewCard key={item.id} item={item} preview={preview} />);
}

function PastePreviewCard({ item, preview }: ArrivingPicture) {
  const { x, y, width, height, frame } = item;
  return (
    <div
      className={styles.card}
      data-frame={frame || undefined}
      aria-hidden
      style={{ width, height, transform: `translate(${x}px,${y}px)` }}
    >
      {preview && <Preview preview={preview} />}
    </div>
  );
}

function Preview({ preview }: { preview: Promise<ImageBitmap | null> }) {
  const place = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    void preview.then((picture) => {
      const surface = place.current;
      // A closed bitmap has no size. The board closes it when it is closed itself.
      if (!surface || !picture?.width) return;
      surface.width = picture.width;
      surface.height = picture.height;
      surface.getContext('2d')?.drawImage(picture, 0, 0);
    });
  }, [preview]);
  return <canvas ref={place} />;
}
