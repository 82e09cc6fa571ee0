/**
 * Shows built-in presets, the user's own presets, and the look of another picture. Each card previews its effect on the
 * current picture.
 */
import { ArrowDownWideNarrow, Ellipsis, Plus, Trash2 } from 'lucide-react';
import { memo, useCallback, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../shared/errors/codedError.ts';
import { textOf } from '../../locales/index.ts';
import { ActionMenu, addToast, Button, Dialog, Form, IconButton, TextField } from '../../ui/index.ts';
import { useStageKeys } from '../kit/mask/useStageKeys.ts';
import { SettingSection, SettingSlider } from '../kit/page/SettingFields.tsx';
import {
  countCustomPresetUse,
  removeCustomPreset,
  restoreCustomPreset,
  saveCustomPreset,
  setPresetAutoSort,
  useCustomPresets,
} from './customPresets.ts';
import {
  type CustomPreset,
  FILM_PRESETS,
  type FilmPreset,
  type PresetLook,
  presetSettingsAtIntensity,
} from './presets.ts';
import styles from './Retouch.module.css';
import { drawThumbnail } from './retouchWork.ts';
import type { RetouchSource } from './retouchWorker.ts';
import { AUTO_PRESET, isNeutral, type RetouchSettings } from './settings.ts';

interface PresetChoiceProps {
  source: RetouchSource | null;
  settings: RetouchSettings;
  /**
   * The key is the same for repeated changes of one kind: every step of the intensity slider for
   * one preset reports the same key as choosing that preset.
   */
  onChange: (settings: RetouchSettings, historyKey: string) => void;
}

/**
 * The order of the keys in `FILM_PRESETS` is the order of the cards.
 */
const FILMS = Object.keys(FILM_PRESETS) as FilmPreset[];
/** The first nine custom presets can be applied with the keys 1 to 9. */
const KEYS = 9;

/**
 * The chosen look is identified by `settings.filmPreset`, which may hold the id of a built-in or
 * custom preset, the mark of the automatic adjustment, or the asset id of a reference picture.
 * Cards and number keys go through `choose`, while the intensity slider goes through `apply`.
 */
export function PresetChoice({ source, settings, onChange }: PresetChoiceProps) {
  const { t } = useTranslation(['tools', 'common']);
  const custom = useCustomPresets();
  const [isNaming, setNaming] = useState(false);
  const { filmPreset, presetAmount } = settings;
  // Joins both kinds of presets into one lookup by id, so the code below need not tell them apart.
  // A custom preset would win over a built-in one with the same id.
  const looks: Readonly<Record<string, PresetLook>> = {
    ...FILM_PRESETS,
    ...Object.fromEntries(custom.items.map((item) => [item.id, item.settings])),
  };
  // False for an id without a look here, such as the asset id of a reference picture or a custom
  // preset that has been deleted. The intensity slider is hidden then, as there is nothing to
  // scale. `hasOwn` also keeps inherited names from matching.
  const isKnown = filmPreset !== null && Object.hasOwn(looks, filmPreset);

  // Computes the settings from the look itself and not from the current settings, so repeated
  // moves of the intensity slider do not add up. Without a result, nothing changes.
  function apply(key: string, intensity = 100): void {
    const next = presetSettingsAtIntensity(looks, key, intensity);
    if (next) onChange(next, `preset ${key}`);
  }

  // Counts a use only when a custom preset is chosen. The intensity slider calls `apply` directly,
  // so dragging it does not raise the count.
  function choose(key: string): void {
    apply(key);
    if (custom.items.some(({ id }) => id === key)) countCustomPresetUse(key);
  }
  const latest = useRef(choose);
  // Updated in each render. Otherwise `onChoose` would keep calling the function of the first
  // render, with its old list of presets and its old `onChange`.
  latest.current = choose;
  /** The function stays the same between renders, so that a slider does not render all cards. */
  const onChoose = useCallback((key: string) => latest.current(key), []);
  // The viewer uses the same keys for the zoom.
  useStageKeys(({ key, ctrlKey, metaKey }) => {
    // Combinations with Ctrl or Meta are left to others, and 0 is not a preset key.
    const isNumber = /^[1-9]$/.test(key) && !ctrlKey && !metaKey;
    // Key 1 stands for index 0. With two presets, key 3 finds nothing, and the handler reports
    // below that it did not use the key.
    const item = isNumber ? custom.items[Number(key) - 1] : undefined;
    if (item) choose(item.id);
    return item !== undefined;
  });

  // These props are the same for every card. Both keep their identity while a slider moves, which
  // the memoized cards depend on.
  const card = { source, onChoose };
  return (
    <>
      <SettingSection title={t('adjust.films')}>
        <p className={styles.note}>{retouchPresetStateLabel(settings, custom.items)}</p>
        <div className={styles.presets}>
          {FILMS.map((id) => (
            <PresetCard
              key={id}
              {...card}
              id={id}
              look={FILM_PRESETS[id]}
              name={t(`adjust.presets.${id}`)}
              isChosen={filmPreset === id}
            />
          ))}
        </div>
        {isKnown && (
          <SettingSlider
            label={t('adjust.intensity')}
            shown={`${presetAmount}%`}
            min={0}
            max={100}
            value={presetAmount}
            onChange={(amount) => apply(filmPreset, amount)}
          />
        )}
      </SettingSection>
      <SettingSection title={t('adjust.ownPresets')}>
        {custom.items.length > 0 && (
          <div className={styles.presets}>
            {custom.items.map(({ id, name, settings: look }, index) => (
              <PresetCard
                key={id}
                {...card}
                id={id}
                look={look}
                name={name}
                isChosen={filmPreset === id}
                shortcut={index < KEYS ? String(index + 1) : null}
              />
            ))}
          </div>
        )}
        <div className={styles.row}>
          <Button size="sm" icon={Plus} disabled={isNeutral(settings)} onClick={() => setNaming(true)}>
            {t('adjust.savePreset')}
          </Button>
          {custom.items.length > 0 && (
            <ActionMenu
              groups={() => [
                {
                  entries: [
                    {
                      label: t('adjust.sortByUse'),
                      icon: ArrowDownWideNarrow,
                      checked: custom.autoSort,
                      run: () => setPresetAutoSort(!custom.autoSort),
                    },
                  ],
                },
                {
                  heading: t('adjust.deletePreset'),
                  entries: custom.items.map((item, index) => ({
                    label: item.name,
                    icon: Trash2,
                    // The index is passed along so that an undo can put the preset back in its old
                    // place.
                    run: () => removeWithUndo(item, index),
                  })),
                },
              ]}
            >
              <IconButton icon={Ellipsis} size="sm" label={t('adjust.presetMenu')} />
            </ActionMenu>
          )}
        </div>
      </SettingSection>
      {isNaming && (
        <PresetName
          onClose={() => setNaming(false)}
          onSave={(name) => {
            // A value in `beforeAuto` marks the automatic adjustment as switched on. That belongs
            // to the current picture and not to a reusable look, so it is cleared in the preset.
            const preset = saveCustomPreset({ name, settings: { ...settings, beforeAuto: null } });
            // The current settings are exactly what was saved, so the new preset is marked as
            // chosen at 100%. If nothing was saved, the settings stay as they are and only a
            // warning appears.
            if (preset) onChange({ ...settings, filmPreset: preset.id, presetAmount: 100 }, 'save preset');
            else addToast({ type: 'warning', message: textOf('tools:adjust.presetsFull') });
          }}
        />
      )}
    </>
  );
}

/**
 * Deletes at once instead of asking first. The notification holds the whole preset and its index,
 * which is all that the undo needs.
 */
function removeWithUndo(preset: CustomPreset, index: number): void {
  removeCustomPreset(preset.id);
  addToast({
    type: 'success',
    message: textOf('tools:adjust.presetDeleted', { name: preset.name }),
    actions: [{ label: textOf('common:actions.undo'), onClick: () => restoreCustomPreset(preset, index) }],
  });
}

interface PresetCardProps {
  id: string;
  look: PresetLook;
  name: string;
  isChosen: boolean;
  shortcut?: string | null;
  source: RetouchSource | null;
  /**
   * Must keep its identity between renders, or `memo` would no longer spare the cards.
   */
  onChoose: (id: string) => void;
}

/**
 * Draws its own thumbnail when the source or the look changes. Changing the settings usually
 * affects a card only through `isChosen`, which is not a dependency of the effect, so choosing a
 * preset does not draw the thumbnails again.
 */
const PresetCard = memo(function PresetCard(props: PresetCardProps) {
  const { id, look, name, isChosen, shortcut, source, onChoose } = props;
  const surface = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    // The function expects a lookup by id, so the card passes one that holds just its own look.
    const settings = presetSettingsAtIntensity({ [id]: look }, id);
    // Until a picture is open, the canvas stays empty. The effect runs again once the source
    // arrives.
    if (!source || !settings) return;
    drawThumbnail({ source, settings }).then(
      (picture) => {
        const canvas = surface.current;
        // The card may have been removed while the thumbnail was being drawn. Nothing else takes
        // the bitmap then, so it is closed here to free its memory.
        if (!canvas) return picture.close();
        // The canvas takes the size of the bitmap first. The transfer then hands over the bitmap's
        // memory, so it needs no `close` on this path.
        Object.assign(canvas, { width: picture.width, height: picture.height });
        canvas.getContext('bitmaprenderer')?.transferFromImageBitmap(picture);
      },
      (error) => console.warn('[Retouch] a thumbnail could not be drawn:', messageOf(error)),
    );
  }, [source, id, look]);
  return (
    <button type="button" className={styles.preset} title={name} aria-pressed={isChosen} onClick={() => onChoose(id)}>
      <canvas ref={surface} />
      <span>
        {shortcut && <kbd aria-hidden>{shortcut}</kbd>}
        {name}
      </span>
    </button>
  );
});

/**
 * Keeps the name to itself until it is saved. The button and the Enter key both lead to `save`.
 */
function PresetName({ onClose, onSave }: { onClose: () => void; onSave: (name: string) => void }) {
  const { t } = useTranslation(['tools', 'common']);
  const [name, setName] = useState('');
  const save = () => {
    // The disabled button does not cover the Enter key, which submits the form directly. A name of
    // spaces only is refused here.
    if (!name.trim()) return;
    onSave(name.trim());
    onClose();
  };
  return (
    <Dialog
      open
      onClose={onClose}
      title={t('adjust.savePreset')}
      actions={
        <>
          <Button onClick={onClose}>{t('common:actions.cancel')}</Button>
          <Button variant="primary" disabled={!name.trim()} onClick={save}>
            {t('adjust.keepPreset')}
          </Button>
        </>
      }
    >
      <Form onSubmit={save}>
        <TextField label={t('adjust.presetName')} value={name} maxLength={40} data-autofocus onChange={setName} />
      </Form>
    </Dialog>
  );
}

/** Returns the name of the preset or picture from which the current settings were taken. */
export function retouchPresetStateLabel(
  { filmPreset, toneReference }: Pick<RetouchSettings, 'filmPreset' | 'toneReference'>,
  customPresets: readonly { id: string; name: string }[],
): string {
  // The order of the checks matters, because one field holds several kinds of ids. The special
  // cases come first, then the user's presets, then the built-in ones.
  if (!filmPreset) return textOf('tools:adjust.presetState.none');
  if (filmPreset === AUTO_PRESET) return textOf('tools:adjust.actions.auto');
  // A tone match stores the asset id of the reference in both fields, so equal values mean that
  // the look came from a picture.
  if (filmPreset === toneReference) return textOf('tools:adjust.toneMatch.name');
  const custom = customPresets.find(({ id }) => id === filmPreset);
  if (custom) return custom.name;
  // A translation exists only for built-in presets, so its key is built only after this check. Any
  // other id is returned unchanged.
  return Object.hasOwn(FILM_PRESETS, filmPreset)
    ? textOf(`tools:adjust.presets.${filmPreset as FilmPreset}`)
    : filmPreset;
}
