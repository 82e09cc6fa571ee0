/**
 * Shows a preview of the perspective correction. The browser transforms the picture, using the graphics card if there
 * is one, so that the preview follows the sliders at any size. The saved file is rendered with the same corners.
 */
import { Grid3x3 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Size } from '../../../../shared/board/model.ts';
import { IconButton } from '../../../ui/index.ts';
import { PictureViewer } from '../../kit/viewer/PictureViewer.tsx';
import styles from '../Retouch.module.css';
import { cornersOf, homographyOf, type PerspectiveSettings } from './geometry.ts';
import { warpPlanOf } from './warpPixels.ts';

interface StraightenedPictureProps {
  address: string;
  size: Size;
  settings: PerspectiveSettings;
  name: string;
}

const LINES = [1, 2, 3, 4, 5];

export function StraightenedPicture({ address, size, settings, name }: StraightenedPictureProps) {
  const { t } = useTranslation('tools');
  const [hasLines, showLines] = useState(true);
  const { quad, crop } = warpPlanOf(size, settings);
  const { width, height } = crop;
  return (
    <PictureViewer
      size={{ width, height }}
      label={name}
      tools={
        <div>
          <IconButton
            icon={Grid3x3}
            size="sm"
            tipSide="top"
            label={t('perspective.grid')}
            pressed={hasLines}
            onClick={() => showLines(!hasLines)}
          />
        </div>
      }
    >
      <div className={styles.straightened}>
        <img
          src={address}
          alt={name}
          draggable={false}
          style={{
            width: size.width,
            height: size.height,
            transform: `translate(${-crop.x}px, ${-crop.y}px) ${cssMatrixOf(homographyOf(cornersOf(size), quad))}`,
          }}
        />
      </div>
      {hasLines && (
        <svg className={styles.lines} viewBox="0 0 6 6" preserveAspectRatio="none" aria-hidden>
          <path vectorEffect="non-scaling-stroke" d={LINES.map((line) => `M${line} 0V6M0 ${line}H6`).join('')} />
        </svg>
      )}
    </PictureViewer>
  );
}

/** CSS expects a 4 × 4 matrix in column-major order. */
function cssMatrixOf(map: readonly number[] | null): string {
  if (!map) return '';
  const [a, b, c, d, e, f, g, h, i] = map;
  return `matrix3d(${[a, d, 0, g, b, e, 0, h, 0, 0, 1, 0, c, f, 0, i].join()})`;
}
