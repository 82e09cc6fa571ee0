/*
 * Renders one clearable select for each atmosphere key that the scene domain allows. It holds no
 * state: the current choices come in through `value`, and each change goes out as a complete new
 * object.
 */
import { useTranslation } from 'react-i18next';
import { Select } from '../../ui/index.ts';
import type { SceneDomain } from './analysis/analysisItems.ts';
import { atmosphereKeysFor, atmospheresOf, type ChosenAtmosphere } from './atmospheres.ts';
import styles from './Regions.module.css';

interface AtmosphereFieldsProps {
  value: ChosenAtmosphere;
  domain: SceneDomain | null;
  onChange: (value: ChosenAtmosphere) => void;
}

export function AtmosphereFields({ value, domain, onChange }: AtmosphereFieldsProps) {
  const { t } = useTranslation('regions');
  return (
    <div className={styles.atmosphere}>
      {atmosphereKeysFor(domain).map((key) => (
        <Select
          key={key}
          label={t(`atmosphere.${key}`)}
          placeholder={t('atmosphere.unchanged')}
          clearable
          data={atmospheresOf(key).map((id) => ({ value: id, label: t(`atmospheres.${id}`) }))}
          value={value[key] ?? null}
          onChange={(id) => {
            // Clearing removes the key altogether instead of leaving it empty. Choices under the
            // other keys, even those without a field here, stay in `others`.
            const { [key]: _, ...others } = value;
            onChange(id ? { ...others, [key]: id } : others);
          }}
        />
      ))}
    </div>
  );
}
