import { useTranslation } from 'react-i18next';
import { Select } from '../../ui/index.ts';
import { FONT_FAMILIES, fontStackOf } from '../text/textStyle.ts';
import styles from './NodeToolbar.module.css';

interface FontPickerProps {
  value: string;
  disabled?: boolean;
  onChange: (fontFamily: string) => void;
}

/** Every face is written in itself. */
export function FontPicker({ value, disabled = false, onChange }: FontPickerProps) {
  const { t } = useTranslation('canvas');
  return (
    <Select
      className={styles.font}
      size="sm"
      aria-label={t('style.font')}
      disabled={disabled}
      allowDeselect={false}
      value={value || 'sans'}
      data={FONT_FAMILIES.map((face) => ({
        value: face.value || 'sans',
        label: t(`style.fonts.${face.value || 'sans'}`),
      }))}
      styles={{ input: { fontFamily: fontStackOf(value) } }}
      renderOption={({ option }) => (
        <span style={{ fontFamily: fontStackOf(option.value === 'sans' ? '' : option.value) }}>{option.label}</span>
      )}
      onChange={(next) => next && onChange(next === 'sans' ? '' : next)}
    />
  );
}
