import { useCanvasState } from '../canvas/CanvasContext.ts';
import styles from './PastePreview.module.css';

export interface PastePreviewItem {
  id: string;
  x: number;
  y: number;
  width: number;
  height: number;
  frame: boolean;
}

export interface ArrivingPicture {
  item: PastePreviewItem;
  pictureUrl: string | null;
}

/** Previews of images that are still being saved, at their future places on the board. */
export function PastePreview() {
  const arriving = useCanvasState((state) => state.arriving);
  return arriving.map(({ item, pictureUrl }) => <PastePreviewCard key={item.id} item={item} pictureUrl={pictureUrl} />);
}

export function PastePreviewCard({ item, pictureUrl }: ArrivingPicture) {
  const { x, y, width, height, frame } = item;
  return (
    <div
      className={styles.card}
      data-frame={frame || undefined}
      aria-hidden
      style={{ width, height, transform: `translate(${x}px,${y}px)` }}
    >
      {pictureUrl && (
        <img src={pictureUrl} alt="" draggable={false} onError={(event) => event.currentTarget.remove()} />
      )}
    </div>
  );
}
