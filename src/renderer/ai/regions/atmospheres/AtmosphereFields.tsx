/*
 * Draws a group of radio buttons for each preset category that suits the domain, with a small
 * drawing beside each option. The component keeps no choice of its own: the checked option comes
 * from `value`, and a click hands a complete new selection to `onChange`.
 */
import { useTranslation } from 'react-i18next';
import type { SceneDomain } from '../analysis/analysisItems.ts';
import styles from './Atmospheres.module.css';
import { type AtmosphereId, atmosphereKeysFor, atmospheresOf, type ChosenAtmosphere } from './atmospheres.ts';
import { type Scene, sceneAddress, sceneBefore, sceneOf, UNCHANGED } from './scenes.ts';

interface AtmosphereFieldsProps {
  value: ChosenAtmosphere;
  domain: SceneDomain | null;
  onChange: (value: ChosenAtmosphere) => void;
}

/** Each preset has a picture of its effect. */
export function AtmosphereFields({ value, domain, onChange }: AtmosphereFieldsProps) {
  const { t } = useTranslation('regions');
  return atmosphereKeysFor(domain).map((key) => {
    // An exterior shows the house, except for `extra`: clutter and plants are only drawn in the
    // room.
    const kind = domain === 'exterior' && key !== 'extra' ? 'house' : 'room';
    const choose = (id: AtmosphereId | null) => {
      // The old choice of this group is taken out first. Choosing the unchanged option (null) then
      // leaves no key behind, and the other groups keep theirs.
      const { [key]: _, ...others } = value;
      onChange(id ? { ...others, [key]: id } : others);
    };
    return (
      <fieldset key={key} className={styles.presets}>
        <legend>{t(`atmosphere.${key}`)}</legend>
        {[null, ...atmospheresOf(key)].map((id) => (
          <label key={id} className={styles.preset}>
            <input type="radio" name={key} checked={(value[key] ?? null) === id} onChange={() => choose(id)} />
            <ScenePicture kind={kind} scene={id ? sceneOf(id) : UNCHANGED} before={id && sceneBefore(id)} />
            <span>{t(id ? `atmospheres.${id}` : 'atmosphere.unchanged')}</span>
          </label>
        ))}
      </fieldset>
    );
  });
}

interface ScenePictureProps {
  kind: Parameters<typeof sceneAddress>[0];
  scene: Scene;
  /** Shown in the left half. */
  before: Scene | null;
}

function ScenePicture({ kind, scene, before }: ScenePictureProps) {
  return (
    <span className={styles.picture}>
      <img src={sceneAddress(kind, scene)} alt="" draggable={false} />
      {before && <img src={sceneAddress(kind, before)} className={styles.before} alt="" draggable={false} />}
    </span>
  );
}
