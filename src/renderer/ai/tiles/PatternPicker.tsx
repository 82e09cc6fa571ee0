import { memo, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TilePatternId } from '../../../shared/tiles/tileManagerPatternPolicy.ts';
import { TILE_PATTERN_PRESETS, type TilePatternPreset } from '../../../shared/tiles/tilePatternPresets.ts';
import { Button } from '../../ui/index.ts';
import { drawPatternThumbnail } from './paintTiles.ts';
import styles from './TileFields.module.css';

/** These colors are visible in both themes. */
const LOOK = { side: 168, groutWidth: 4, tile: '#cbc4b8', grout: '#59534b' };
/** The whole list would push all other settings out of view. */
const FIRST_SHOWN = 12;

interface PatternPickerProps {
  value: TilePatternId;
  onChoose: (preset: TilePatternPreset) => void;
}

/** Memoized, because rendering all thumbnails would make the sliders lag. */
export const PatternPicker = memo(function PatternPicker({ value, onChoose }: PatternPickerProps) {
  const { t } = useTranslation('tools');
  const [isExpanded, setExpanded] = useState(false);
  const first = TILE_PATTERN_PRESETS.slice(0, FIRST_SHOWN);
  const isWhole = isExpanded || !first.some(({ pattern }) => pattern === value);
  return (
    <>
      <div className={styles.patterns} role="radiogroup" aria-label={t('texture.tileManagerPresets')}>
        {(isWhole ? TILE_PATTERN_PRESETS : first).map((preset) => (
          <label key={preset.pattern} className={styles.pattern}>
            <input
              type="radio"
              name="tile-pattern"
              checked={preset.pattern === value}
              onChange={() => {
                // Otherwise, the list would collapse when one of the first patterns is chosen.
                setExpanded(isWhole);
                onChoose(preset);
              }}
            />
            <PatternThumbnail preset={preset} />
            {t(`texture.tilePatterns.${preset.pattern}`)}
          </label>
        ))}
      </div>
      {!isWhole && <Button onClick={() => setExpanded(true)}>{t('texture.allPatterns')}</Button>}
    </>
  );
});

function PatternThumbnail({ preset }: { preset: TilePatternPreset }) {
  const surface = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    const { pattern, cols, rows, previewCols = cols, previewRows = rows, ...own } = preset;
    const settings = { ...own, groutPattern: pattern, groutCols: previewCols, groutRows: previewRows };
    const pen = surface.current?.getContext('2d');
    if (pen) drawPatternThumbnail(pen, settings, LOOK);
  }, [preset]);
  return <canvas ref={surface} width={LOOK.side} height={LOOK.side} aria-hidden />;
}
