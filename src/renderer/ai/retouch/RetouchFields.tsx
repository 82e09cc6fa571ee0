/*
 * Renders the controls of the adjustment tool and turns each user action into a new, complete
 * settings object. The parent owns the settings: they come in as a prop, and every change leaves
 * through `onChange` with a key that names the kind of change. Most controls change their own
 * fields and copy the rest from the settings at hand. Callbacks that outlive a render, namely the
 * shared slider callback and the asynchronous tone match, read the latest props from a ref, so
 * that they do not bring back old values.
 */
import { Blend, WandSparkles } from 'lucide-react';
import { memo, useCallback, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { addToast, Button, Switch } from '../../ui/index.ts';
import { SettingSection, SettingSlider } from '../kit/page/SettingFields.tsx';
import { SourcePicker } from '../kit/source/SourcePicker.tsx';
import { assetsOfBoard } from '../kit/source/sourceAssets.ts';
import { type SourcePicture, sourceFailureText } from '../kit/source/sourcePicture.ts';
import { toggleAutoAdjust } from './autoAdjust.ts';
import { CurveEditor } from './CurveEditor.tsx';
import { PresetChoice } from './PresetChoice.tsx';
import { WHITE_BALANCES, type WhiteBalance } from './presets.ts';
import styles from './Retouch.module.css';
import { LEAST, RETOUCH_DEFAULTS, type RetouchNumber, type RetouchSettings } from './settings.ts';
import { computeToneMatch } from './toneMatch.ts';
import { type OpenedPicture, openPicture } from './useRetouchSource.ts';

interface RetouchFieldsProps {
  /**
   * Null while no picture is open. The sliders still work then, but the automatic adjustments are
   * disabled because they need measurements of the picture.
   */
  opened: OpenedPicture | null;
  boardId: ProjectId | null;
  settings: RetouchSettings;
  onChange: (settings: RetouchSettings, historyKey: string) => void;
}

/**
 * The order in these lists is the order of the sliders. `as const` keeps the literal names, from
 * which `ShownNumber` is built.
 */
const LIGHT = ['exposure', 'contrast', 'highlights', 'shadows'] as const;
const COLOR = ['temperature', 'tint', 'saturation', 'vibrance'] as const;
const EFFECTS = ['sharpness', 'blur', 'vignette', 'colorFringe'] as const;
/**
 * A name added to one of the lists gets a slider by itself, and needs a label under
 * `adjust.fields`.
 */
type ShownNumber = (typeof LIGHT | typeof COLOR | typeof EFFECTS)[number];

export function RetouchFields(props: RetouchFieldsProps) {
  const { opened, settings, onChange } = props;
  const { t } = useTranslation('tools');
  const latest = useRef(props);
  latest.current = props;
  /** The function stays the same between renders, so that one slider does not render all others. */
  const set = useCallback((key: RetouchNumber, value: number, historyKey: string) => {
    // Read at the time of the call. The callback is created only once, so settings captured by it
    // would be those of the first render, and each slider would undo the changes of the others.
    const { settings: before, onChange: apply } = latest.current;
    apply({ ...before, [key]: value }, historyKey);
  }, []);
  // Each slider gets only its own number instead of all settings. When the exposure changes, the
  // other sliders have equal props and are not rendered again.
  const sliders = (keys: readonly ShownNumber[]) =>
    keys.map((key) => <NumberSlider key={key} name={key} value={settings[key]} onSet={set} />);
  return (
    <>
      <Automatic {...props} />
      <PresetChoice source={opened?.source ?? null} settings={settings} onChange={onChange} />
      <SettingSection title={t('adjust.sections.light')}>{sliders(LIGHT)}</SettingSection>
      <SettingSection title={t('adjust.sections.color')}>
        <WhiteBalancePresetChips settings={settings} onChange={onChange} />
        {sliders(COLOR)}
        <Switch
          size="xs"
          label={t('adjust.fields.blackAndWhite')}
          checked={settings.blackAndWhite}
          onChange={({ currentTarget }) =>
            onChange({ ...settings, blackAndWhite: currentTarget.checked }, 'blackAndWhite')
          }
        />
      </SettingSection>
      <SettingSection title={t('adjust.curve')}>
        <CurveEditor
          value={settings.curves}
          onChange={(curves, channel) => onChange({ ...settings, curves }, `curve ${channel}`)}
        />
      </SettingSection>
      <SettingSection title={t('adjust.sections.effects')}>{sliders(EFFECTS)}</SettingSection>
    </>
  );
}

interface NumberSliderProps {
  name: ShownNumber;
  value: number;
  onSet: (key: RetouchNumber, value: number, historyKey: string) => void;
}

/**
 * The range starts at the entry in `LEAST`, or at -100 if there is none, and ends at 100. An entry
 * of 0 is respected, since `??` replaces only null and undefined. A reset has a history key of its
 * own, such as "exposure reset", which sets it apart from a drag of the same slider.
 */
const NumberSlider = memo(function NumberSlider({ name, value, onSet }: NumberSliderProps) {
  const { t } = useTranslation('tools');
  return (
    <SettingSlider
      label={t(`adjust.fields.${name}`)}
      shown={String(value)}
      min={LEAST[name] ?? -100}
      max={100}
      startPointValue={0}
      value={value}
      onChange={(next) => onSet(name, next, name)}
      onReset={() => onSet(name, RETOUCH_DEFAULTS[name], `${name} reset`)}
    />
  );
});

/** The automatic adjustment, and the adjustment to the look of another picture. */
function Automatic(props: RetouchFieldsProps) {
  const { opened, boardId, settings, onChange } = props;
  const { t } = useTranslation('tools');
  const [isPicking, setPicking] = useState(false);
  const latest = useRef(props);
  // `matchTones` waits for a picture to load, and by then the props it was called with may be out
  // of date.
  latest.current = props;

  // Measures the reference, compares it with the open picture, and lays the resulting values over
  // the current settings. Failures end in a notification, so the caller need not wait for the
  // promise.
  async function matchTones(reference: SourcePicture): Promise<void> {
    if (!opened) return;
    try {
      // The reference may come from another board, so its assets are looked up by its own board
      // id.
      const { facts } = await openPicture(assetsOfBoard(reference.boardId), reference.assetId);
      const match = computeToneMatch(opened.facts.stats, facts.stats);
      // Taken after the wait, so that adjustments made while the reference was loading are kept.
      const { current } = latest;
      // The user has opened another picture in the meantime.
      if (!match || current.opened !== opened) return;
      // Both fields get the same id. `retouchPresetStateLabel` recognizes a tone match by this.
      const origin = { filmPreset: reference.assetId, toneReference: reference.assetId, presetAmount: 100 };
      current.onChange({ ...current.settings, ...match, ...origin }, 'tone match');
    } catch (error) {
      console.warn('[Retouch] the tones of a picture could not be measured:', messageOf(error));
      addToast({ type: 'error', message: sourceFailureText(error) });
    }
  }

  return (
    <div className={styles.pair}>
      <Button
        size="sm"
        icon={WandSparkles}
        disabled={!opened}
        aria-pressed={settings.beforeAuto !== null}
        onClick={() => opened && onChange(toggleAutoAdjust(settings, opened.facts.auto), 'auto-adjust')}
      >
        {t('adjust.actions.auto')}
      </Button>
      <Button
        size="sm"
        icon={Blend}
        disabled={!opened}
        title={t('adjust.toneMatch.detail')}
        onClick={() => setPicking(true)}
      >
        {t('adjust.toneMatch.name')}
      </Button>
      {isPicking && (
        <SourcePicker
          boardId={boardId}
          onPick={(picked) => void matchTones(picked)}
          onClose={() => setPicking(false)}
        />
      )}
    </div>
  );
}

/**
 * Offers fixed pairs of temperature and tint. Which chip is pressed is not stored but found by
 * comparing both values, so moving either slider away releases the chip, and setting the same pair
 * by hand presses it.
 */
function WhiteBalancePresetChips({ settings, onChange }: Pick<RetouchFieldsProps, 'settings' | 'onChange'>) {
  const { t } = useTranslation('tools');
  return (
    <div className={styles.chips} role="toolbar" aria-label={t('adjust.whiteBalance')}>
      {(Object.keys(WHITE_BALANCES) as WhiteBalance[]).map((key) => {
        const { temperature, tint } = WHITE_BALANCES[key];
        return (
          <button
            key={key}
            type="button"
            className={styles.chip}
            aria-pressed={settings.temperature === temperature && settings.tint === tint}
            onClick={() => onChange({ ...settings, temperature, tint }, 'white balance')}
          >
            {t(`adjust.wb.${key}`)}
          </button>
        );
      })}
    </div>
  );
}
