import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { BoardNode } from '../../../../shared/board/model.ts';
import { pictureSizeFor } from '../../assets/boardAssets.ts';
import { requestImage } from '../../assets/imageDecodeQueue.ts';
import { useCanvas } from '../../canvas/CanvasContext.ts';
import { sizeOf } from '../../canvas/scene.ts';
import styles from './PictureView.module.css';

export function PictureView({ node }: { node: BoardNode }) {
  const { assets, pictures, viewport } = useCanvas();
  const assetId = String(node.data.assetId);
  const place = useRef<HTMLDivElement>(null);
  const { width, height } = sizeOf(node);
  const shown = Math.max(width, height) * viewport.get().zoom * devicePixelRatio;
  const [size] = useState(pictureSizeFor(shown));

  useEffect(() => {
    let current = true;
    const show = async () => {
      const src = await assets.loadAsset(assetId, size);
      if (!src || !current) return;
      const image = await requestImage({ src, priority: 1, isCurrent: () => current });
      if (image && current) place.current?.replaceChildren(image);
    };
    show().catch(() => {});
    return () => {
      current = false;
    };
  }, [assets, assetId, size]);

  useLayoutEffect(() => {
    const small = pictures.get(assetId);
    if (!small || !place.current) return;
    const surface = document.createElement('canvas');
    surface.width = small.width;
    surface.height = small.height;
    surface.getContext('2d')?.drawImage(small, 0, 0);
    place.current.replaceChildren(surface);
  }, [pictures, assetId]);

  return <div ref={place} className={styles.picture} />;
}
