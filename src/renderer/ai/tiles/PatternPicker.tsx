import { memo, useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type { TilePatternId } from '../../../shared/tiles/tileManagerPatternPolicy.ts';
import { TILE_PATTERN_PRESETS, type TilePatternPreset } from '../../../shared/tiles/tilePatternPresets.ts';
import { drawPatternThumbnail } from './paintTiles.ts';
import styles from './TileFields.module.css';

/** These colors are visible in both themes. */
const LOOK = { side: 168, groutWidth: 4, tile: '#cbc4b8', grout: '#59534b' };

interface PatternPickerProps {
  value: TilePatternId;
  onChoose: (preset: TilePatternPreset) => void;
}

/** Memoized, because rendering all thumbnails would make the sliders lag. */
export const PatternPicker = memo(function PatternPicker({ value, onChoose }: PatternPickerProps) {
  const { t } = useTranslation('tools');
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // Scrolls to the selected pattern, which may be far down after a result was reopened.
    list.current?.querySelector('input:checked')?.closest('label')?.scrollIntoView({ block: 'nearest' });
  }, []);
  return (
    <div ref={list} className={styles.patterns} role="radiogroup" aria-label={t('texture.tileManagerPresets')}>
      {TILE_PATTERN_PRESETS.map((preset) => (
        <label key={preset.pattern} className={styles.pattern}>
          <input
            type="radio"
            name="tile-pattern"
            checked={preset.pattern === value}
            onChange={() => onChoose(preset)}
          />
          <PatternThumbnail preset={preset} />
          {t(`texture.tilePatterns.${preset.pattern}`)}
        </label>
      ))}
    </div>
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
