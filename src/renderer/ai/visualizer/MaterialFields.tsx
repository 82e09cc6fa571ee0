/** The material of the selected surface, with the settings for its position and lighting. */

import { Info, RotateCcw, RotateCcwSquare } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ProjectId } from '../../../shared/ids.ts';
import { normalizeTilePatternSettings } from '../../../shared/tiles/tileManagerSettings.ts';
import { IconButton, SegmentedControl } from '../../ui/index.ts';
import { MillimeterField } from '../kit/page/MillimeterField.tsx';
import { SettingSection, SettingSlider } from '../kit/page/SettingFields.tsx';
import { GroutFields, LayoutFields } from '../tiles/TileFields.tsx';
import { MaterialPicker } from './MaterialPicker.tsx';
import { layingFor } from './materials.ts';
import { SHADING_DEFAULTS, SHADING_LIMITS } from './painting/shadingMaps.ts';
import { repeatSizeOf, scaleForWidth } from './realSize.ts';
import { Swatch } from './SurfaceList.tsx';
import { LAYING_DEFAULTS, type SurfaceMaterial, type VisualizerSurface } from './surfaces.ts';
import styles from './Visualizer.module.css';

/** From the smallest mosaic to a mural. */
const WIDTHS_MM = [5, 20_000] as const;
/** The range of the slider, from a tenth to ten times the size. */
const MOST_DOUBLINGS = Math.log2(10);

/**
 * `onChange` carries only the fields of the surface that change. The nested objects `laying`,
 * `pattern` and `shading` must be sent whole, so each handler here spreads the current object
 * before it adds its change. A handler that sent a bare partial object would hand over the other
 * settings as missing.
 */
interface MaterialFieldsProps {
  surface: VisualizerSurface;
  boardId: ProjectId | null;
  onChange: (changes: Partial<VisualizerSurface>) => void;
}

/**
 * The button for the material is there from the start. The layout, grout, laying and light
 * settings need a material and appear once there is one. Picking sends the material together with
 * the laying that `layingFor` derives from the surface and the new material, in one change, so
 * that the surface never holds a new material with the laying of the old one in between.
 */
export function MaterialFields({ surface, boardId, onChange }: MaterialFieldsProps) {
  const { t } = useTranslation('materialVisualizer');
  const [isPicking, setPicking] = useState(false);
  const { material, laying, pattern } = surface;
  // Widens a change of one laying value to the whole `laying` object, which lets `LayingFields`
  // report just what it edits, such as `{ rotation: 0 }`.
  const lay = (changes: Partial<typeof laying>) => onChange({ laying: { ...laying, ...changes } });
  // `pattern` doubles as the switch between picture and tiles: null means the picture as it is.
  // Switching to the picture drops the tile settings, and switching back starts from the
  // normalized defaults. The grout width is stored as a share of the repeat width, which is in
  // meters. A share of 0.005 of 0.6 m gives 0.003 m, which is 30 tenths of a millimeter and is
  // shown as 3 mm.
  return (
    <>
      <SettingSection title={t('material.title')}>
        <button type="button" className={styles.material} onClick={() => setPicking(true)}>
          <Swatch material={material} />
          <span className={styles.words}>
            <span>{material?.name || t('material.choose')}</span>
            {material && <small>{t('material.choose')}</small>}
          </span>
        </button>
        {isPicking && (
          <MaterialPicker
            boardId={boardId}
            onPick={(picked) => onChange({ material: picked, laying: layingFor(surface, picked) })}
            onClose={() => setPicking(false)}
          />
        )}
        {material && (
          <>
            <SegmentedControl
              fullWidth
              aria-label={t('material.layout')}
              value={pattern ? 'tiles' : 'picture'}
              data={[
                { value: 'picture', label: t('material.asPictured') },
                { value: 'tiles', label: t('material.asTiles') },
              ]}
              onChange={(next) => onChange({ pattern: next === 'tiles' ? normalizeTilePatternSettings({}) : null })}
            />
            <LayingFields material={material} surface={surface} onChange={lay} />
          </>
        )}
      </SettingSection>
      {material && pattern && (
        <>
          <LayoutFields value={pattern} onChange={(patch) => onChange({ pattern: { ...pattern, ...patch } })} />
          <GroutFields
            value={pattern}
            showWidth={(share) => `${Math.round(share * repeatSizeOf(material, surface).width * 10_000) / 10} mm`}
            onChange={(patch) => onChange({ pattern: { ...pattern, ...patch } })}
          />
        </>
      )}
      {material && <LightFields surface={surface} onChange={onChange} />}
    </>
  );
}

/**
 * `changes` is a part of `laying`, not of the surface as in `MaterialFieldsProps`. The parent
 * merges it through `lay`.
 */
interface LayingFieldsProps {
  material: SurfaceMaterial;
  surface: VisualizerSurface;
  onChange: (changes: Partial<VisualizerSurface['laying']>) => void;
}

/**
 * Edits size, rotation and offset of the material. The width field and the scale slider are two
 * views of the same `scale`: the field converts millimeters with `scaleForWidth`, and the slider
 * writes the factor directly. No width is stored, so a change through either control moves the
 * other one as well. The reset button at the end sends all of `LAYING_DEFAULTS` at once, while
 * each slider resets its own value.
 */
function LayingFields({ material, surface, onChange }: LayingFieldsProps) {
  const { t } = useTranslation('materialVisualizer');
  const { laying } = surface;
  // `scale` is a factor with 1 as the original size, and the slider works with its base 2
  // logarithm. A scale of 1 is at position 0, 2 is at 1 and 0.5 is at -1, so doubling and halving
  // take the same distance. On the way back, position 1.05 gives 2 ** 1.05 = 2.0705, which is
  // rounded to 2.07. The logarithm needs a scale above zero.
  const { scale, rotation } = laying;
  const { width, height } = repeatSizeOf(material, surface);
  // Meters to whole millimeters: 0.6 becomes 600. The rounding is for the field and the label
  // only, and `scale` keeps its own precision.
  const [widthMm, heightMm] = [Math.round(width * 1000), Math.round(height * 1000)];
  return (
    <>
      <MillimeterField
        label={t(`material.widthOf.${surface.pattern ? 'pattern' : 'image'}`)}
        description={material.tile && !surface.pattern && t('material.tileSize', material.tile)}
        value={widthMm}
        limits={WIDTHS_MM}
        onChange={(next) => onChange({ scale: scaleForWidth(material, surface, next) })}
      />
      <SettingSlider
        label={t('material.scale')}
        shown={`${widthMm} × ${heightMm} mm`}
        // A logarithmic scale. Otherwise, most of the slider would be for sizes that are rarely needed.
        min={-MOST_DOUBLINGS}
        max={MOST_DOUBLINGS}
        step={0.05}
        startPointValue={0}
        value={Math.log2(scale)}
        onChange={(power) => onChange({ scale: Math.round(2 ** power * 100) / 100 })}
        onReset={() => onChange({ scale: 1 })}
      />
      <SettingSlider
        label={t('material.rotation')}
        shown={`${rotation}°`}
        min={-180}
        max={180}
        startPointValue={0}
        value={rotation}
        onChange={(next) => onChange({ rotation: next })}
        onReset={() => onChange({ rotation: 0 })}
      />
      {(['offsetX', 'offsetY'] as const).map((key) => (
        <SettingSlider
          key={key}
          label={t(`material.${key}`)}
          shown={`${Math.round(laying[key] * 100)}%`}
          min={-0.5}
          max={0.5}
          step={0.01}
          startPointValue={0}
          value={laying[key]}
          onChange={(next) => onChange({ [key]: next })}
          onReset={() => onChange({ [key]: 0 })}
        />
      ))}
      <span className={styles.row}>
        <span>
          <IconButton
            icon={RotateCcwSquare}
            size="sm"
            label={t('previewControls.rotateLeft90')}
            onClick={() => onChange({ rotation: turnedLeft(rotation) })}
          />
          <IconButton
            icon={RotateCcw}
            size="sm"
            label={t('previewControls.reset')}
            onClick={() => onChange(LAYING_DEFAULTS)}
          />
        </span>
        <IconButton icon={Info} size="sm" label={t('material.correction')} data-testid="texture-correction-info" />
      </span>
    </>
  );
}

/** Rotates by 90 degrees, within the range of the slider. */
function turnedLeft(rotation: number): number {
  // The limit itself is allowed: -90 becomes -180. Below it, the angle wraps by a full turn, so
  // -120 becomes 150 rather than -210, which the slider could not show.
  return rotation - 90 < -180 ? rotation + 270 : rotation - 90;
}

/**
 * Takes the `onChange` of the surface, not that of `LayingFields`, so it has to send the complete
 * `shading` object. Otherwise, a change of the highlights would drop the strength of the shadows.
 */
function LightFields({ surface: { shading }, onChange }: Pick<MaterialFieldsProps, 'surface' | 'onChange'>) {
  const { t } = useTranslation('materialVisualizer');
  // `as const` keeps the keys as literal types, because each one indexes `shading`,
  // `SHADING_LIMITS` and `SHADING_DEFAULTS` alike. A new entry needs a value in all three.
  const fields = [
    { key: 'highlightStrength', label: t('light.highlights') },
    { key: 'lowFrequencyShadowStrength', label: t('light.shadows') },
  ] as const;
  return (
    <SettingSection title={t('light.title')}>
      {fields.map(({ key, label }) => (
        <SettingSlider
          key={key}
          label={label}
          shown={`${Math.round(shading[key] * 100)}%`}
          min={0}
          max={SHADING_LIMITS[key]}
          step={0.05}
          value={shading[key]}
          onChange={(next) => onChange({ shading: { ...shading, [key]: next } })}
          onReset={() => onChange({ shading: { ...shading, [key]: SHADING_DEFAULTS[key] } })}
        />
      ))}
    </SettingSection>
  );
}
