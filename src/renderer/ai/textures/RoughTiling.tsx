import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { pixelsOf, type Region, WHOLE_PICTURE } from '../../board/stage/region.ts';
import styles from './Textures.module.css';

const ACROSS = 3;
const SIDE = 540;

/** Previews the repeated material before it is created. */
export function RoughTiling({ picture, region = WHOLE_PICTURE }: { picture: HTMLImageElement; region?: Region }) {
  const { t } = useTranslation('tools');
  const surface = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    const pen = surface.current?.getContext('2d');
    if (!pen) return;
    const part = pixelsOf(region, { width: picture.naturalWidth, height: picture.naturalHeight });
    const width = SIDE / ACROSS;
    const height = (width * part.height) / part.width;
    pen.clearRect(0, 0, SIDE, SIDE);
    pen.imageSmoothingQuality = 'high';
    // Rounds to whole pixels, because hairlines would be visible between the copies otherwise.
    for (let top = 0; top < SIDE; top += height) {
      const [y, bottom] = [Math.round(top), Math.round(top + height)];
      for (let x = 0; x < SIDE; x += width) {
        pen.drawImage(picture, part.x, part.y, part.width, part.height, x, y, width, bottom - y);
      }
    }
  }, [picture, region]);
  return (
    <figure className={styles.rough}>
      <canvas ref={surface} width={SIDE} height={SIDE} role="img" aria-label={t('texture.tiled')} />
      <figcaption>{t('texture.rough')}</figcaption>
    </figure>
  );
}
