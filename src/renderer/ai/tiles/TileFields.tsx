/**
 * The settings of a tile pattern. Each control only changes its own value, so trying another pattern loses no settings.
 */
import { Dices, RotateCcw, RotateCw } from 'lucide-react';
import { useCallback, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import {
  HERRINGBONE_ASPECT_RATIO_OPTIONS,
  HERRINGBONE_TILE_COUNT_OPTIONS,
  patternRequiresFitEachTile,
  SUPPORTED_RUNNING_ORIENTATIONS,
  SUPPORTED_TEXTURE_ROTATION_MODES,
  TILE_MANAGER_DEFAULT_SETTINGS,
  TILE_MANAGER_OUTPUT_SIZES,
  TILE_MODES,
} from '../../../shared/tiles/tileManagerPatternPolicy.ts';
import type { TileManagerSettings } from '../../../shared/tiles/tileManagerSettings.ts';
import {
  TILE_PATTERN_PRESETS,
  type TilePatternPreset,
  tilePatternCountRule,
  tilePatternOwnSettings,
} from '../../../shared/tiles/tilePatternPresets.ts';
import { Checkbox, IconButton, SegmentedControl, Select } from '../../ui/index.ts';
import { SettingSection, SettingSlider } from '../kit/page/SettingFields.tsx';
import { PatternPicker } from './PatternPicker.tsx';
import { GROUT_REFERENCE_SIDE } from './paintTiles.ts';
import styles from './TileFields.module.css';

interface TileFieldsProps {
  value: TileManagerSettings;
  onChange: (patch: Partial<TileManagerSettings>) => void;
}

const PRESET_COLORS: ReadonlySet<string> = new Set([
  TILE_MANAGER_DEFAULT_SETTINGS.groutColor,
  ...TILE_PATTERN_PRESETS.map(({ groutColor }) => groutColor),
]);
const MOST_TILES = 24;
const WIDEST_GROUT = 40;
const MOST_BRIGHTNESS = 0.4;
const SEEDS = 1_000_000;
/** The slider has a logarithmic scale. Otherwise, most of it would be for sizes that are rarely needed. */
const SCALE = { min: -2, max: Math.log2(10), step: 0.05 };

export function TileFields(props: TileFieldsProps) {
  return (
    <>
      <LayoutFields {...props} />
      <GroutFields {...props} />
      <MaterialFields {...props} />
      {props.value.mappingMode === 'fit-each-tile' && <VariationFields {...props} />}
      <SizeField {...props} />
    </>
  );
}

export function LayoutFields(props: TileFieldsProps) {
  const { value, onChange } = props;
  const { t } = useTranslation('tools');
  const latest = useRef(props);
  latest.current = props;
  const choose = useCallback((preset: TilePatternPreset) => {
    latest.current.onChange(settingsOfPreset(preset, latest.current.value));
  }, []);
  const { groutPattern, runningOrientation } = value;
  const own = tilePatternOwnSettings(groutPattern);
  const counts = [
    { key: 'groutCols', label: t('texture.horizontalCount'), rule: countRule('cols') },
    { key: 'groutRows', label: t('texture.verticalCount'), rule: countRule('rows') },
  ] as const;

  function countRule(axis: 'cols' | 'rows') {
    return tilePatternCountRule(groutPattern, axis, runningOrientation);
  }

  return (
    <SettingSection title={t('texture.tileManagerPresets')}>
      <PatternPicker value={groutPattern} onChoose={choose} />
      {counts.map(
        ({ key, label, rule }) =>
          rule && (
            <SettingSlider
              key={key}
              label={label}
              shown={String(value[key])}
              {...rule}
              max={MOST_TILES}
              value={value[key]}
              onChange={(count) => onChange({ [key]: count })}
            />
          ),
      )}
      {own.includes('herringboneAspectRatio') && (
        <div className={styles.pair}>
          <Select
            label={t('texture.herringboneAspectRatio')}
            allowDeselect={false}
            data={HERRINGBONE_ASPECT_RATIO_OPTIONS.map((ratio) => ({ value: String(ratio), label: `${ratio} : 1` }))}
            value={String(value.herringboneAspectRatio)}
            onChange={(ratio) => onChange({ herringboneAspectRatio: Number(ratio) })}
          />
          <Select
            label={t('texture.herringboneTileCount')}
            allowDeselect={false}
            data={HERRINGBONE_TILE_COUNT_OPTIONS.map(String)}
            value={String(value.herringboneTileCount)}
            onChange={(count) => onChange({ herringboneTileCount: Number(count) })}
          />
        </div>
      )}
      {own.includes('runningOffsetRatio') && (
        <SettingSlider
          label={t('texture.runningOffsetRatio')}
          shown={percent(value.runningOffsetRatio)}
          min={0}
          max={0.95}
          step={0.05}
          value={value.runningOffsetRatio}
          onChange={(runningOffsetRatio) => onChange({ runningOffsetRatio })}
        />
      )}
      {own.includes('runningOrientation') && (
        <SegmentedControl
          aria-label={t('texture.runningOrientation')}
          data={SUPPORTED_RUNNING_ORIENTATIONS.map((each) => ({
            value: each,
            label: t(`texture.runningOrientations.${each}`),
          }))}
          value={runningOrientation}
          onChange={(next) => onChange({ runningOrientation: next })}
        />
      )}
    </SettingSection>
  );
}

/** Returns the default settings of a pattern. A grout color that the user has chosen is kept. */
function settingsOfPreset(
  { pattern, cols, rows, groutColor, previewCols: _, previewRows: __, ...own }: TilePatternPreset,
  before: TileManagerSettings,
): Partial<TileManagerSettings> {
  const isPresetColor = PRESET_COLORS.has(before.groutColor);
  return {
    groutPattern: pattern,
    groutCols: cols,
    groutRows: rows,
    ...(isPresetColor && { groutColor }),
    ...own,
  };
}

interface GroutFieldsProps extends TileFieldsProps {
  /** Converts the width into what the user sees. By default, into pixels of the result. */
  showWidth?: (share: number) => string;
}

export function GroutFields({ value, onChange, showWidth }: GroutFieldsProps) {
  const { t } = useTranslation('tools');
  const { groutColor, groutOverlayEnabled, groutOverlayOpacity } = value;
  const groutSize = value.groutEnabled ? value.groutSize : 0;
  const share = groutSize / GROUT_REFERENCE_SIDE;
  const bevel = groutOverlayEnabled ? groutOverlayOpacity : 0;
  return (
    <SettingSection title={t('texture.grout')}>
      <SettingSlider
        label={t('texture.groutSize')}
        shown={showWidth?.(share) ?? `${Math.round(share * value.outputSize * 10) / 10} px`}
        min={0}
        max={WIDEST_GROUT}
        value={groutSize}
        onChange={(next) => onChange({ groutSize: next, groutEnabled: true })}
      />
      <SettingSlider
        label={t('texture.groutBevel')}
        shown={percent(bevel)}
        min={0}
        max={1}
        step={0.05}
        value={bevel}
        onChange={(next) => onChange({ groutOverlayEnabled: next > 0, groutOverlayOpacity: next })}
      />
      <label className={styles.row}>
        <span>{t('texture.groutColor')}</span>
        <input
          type="color"
          className={styles.color}
          value={groutColor}
          onChange={(event) => onChange({ groutColor: event.currentTarget.value })}
        />
      </label>
    </SettingSection>
  );
}

function MaterialFields({ value, onChange }: TileFieldsProps) {
  const { t } = useTranslation('tools');
  const { groutPattern, mappingMode, textureScale, textureRotation } = value;
  return (
    <SettingSection title={t('texture.material')}>
      {!patternRequiresFitEachTile(groutPattern) && (
        <SegmentedControl
          aria-label={t('texture.mappingMode')}
          data={TILE_MODES.map(({ id }) => ({
            value: id,
            label: <span title={t(`texture.tileModes.${id}.title`)}>{t(`texture.tileModes.${id}.label`)}</span>,
          }))}
          value={mappingMode}
          onChange={(next) => onChange({ mappingMode: next })}
        />
      )}
      <SettingSlider
        label={t('texture.textureScale')}
        shown={percent(textureScale)}
        {...SCALE}
        value={Math.log2(textureScale)}
        onChange={(power) => onChange({ textureScale: Math.round(2 ** power / 0.05) * 0.05 })}
      />
      <div className={styles.row}>
        <span>{t('texture.textureDirection')}</span>
        <span>
          <IconButton
            icon={RotateCcw}
            size="sm"
            label={t('texture.rotateLeft90')}
            onClick={() => onChange({ textureRotation: (textureRotation + 270) % 360 })}
          />
          {textureRotation}°
          <IconButton
            icon={RotateCw}
            size="sm"
            label={t('texture.rotateRight90')}
            onClick={() => onChange({ textureRotation: (textureRotation + 90) % 360 })}
          />
        </span>
      </div>
      {(['offsetX', 'offsetY'] as const).map((key) => (
        <SettingSlider
          key={key}
          label={t(`texture.${key}`)}
          shown={`${Math.round(value[key])}%`}
          min={-50}
          max={50}
          value={value[key]}
          onChange={(next) => onChange({ [key]: next })}
        />
      ))}
    </SettingSection>
  );
}

function VariationFields({ value, onChange }: TileFieldsProps) {
  const { t } = useTranslation('tools');
  const { textureRotationMode, brightnessVariation, groutRandomOffset } = value;
  return (
    <SettingSection title={t('texture.variation')}>
      <SegmentedControl
        aria-label={t('texture.textureDirection')}
        data={SUPPORTED_TEXTURE_ROTATION_MODES.map((mode) => ({
          value: mode,
          label: (
            <span title={t(`texture.textureRotationModes.${mode}.title`)}>
              {t(`texture.textureRotationModes.${mode}.label`)}
            </span>
          ),
        }))}
        value={textureRotationMode}
        onChange={(next) => onChange({ textureRotationMode: next })}
      />
      <SettingSlider
        label={t('texture.brightnessVariation')}
        shown={percent(brightnessVariation)}
        min={0}
        max={MOST_BRIGHTNESS}
        step={0.01}
        value={brightnessVariation}
        onChange={(next) => onChange({ brightnessVariation: next })}
      />
      <div className={styles.row}>
        <Checkbox
          label={t('texture.tileOffsetShort')}
          title={t('texture.tileOffsetVariationTip')}
          checked={groutRandomOffset}
          onChange={(event) => onChange({ groutRandomOffset: event.currentTarget.checked })}
        />
        <IconButton
          icon={Dices}
          size="sm"
          label={t('texture.shuffle')}
          onClick={() => onChange({ variationSeed: Math.floor(Math.random() * SEEDS) })}
        />
      </div>
    </SettingSection>
  );
}

function SizeField({ value, onChange }: TileFieldsProps) {
  const { t } = useTranslation('tools');
  return (
    <SettingSection title={t('texture.outputSize')}>
      <SegmentedControl
        aria-label={t('texture.outputSize')}
        data={TILE_MANAGER_OUTPUT_SIZES.map((side) => ({ value: String(side), label: `${side} px` }))}
        value={String(value.outputSize)}
        onChange={(side) => onChange({ outputSize: Number(side) })}
      />
    </SettingSection>
  );
}

function percent(share: number): string {
  return `${Math.round(share * 100)}%`;
}
