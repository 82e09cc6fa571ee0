import { ChevronDown } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Popover } from '../../ui/index.ts';
import { FONT_FAMILIES, fontStackOf } from '../text/textStyle.ts';
import styles from './FontPicker.module.css';
import { useOutsideClosePopover } from './useOutsideClosePopover.ts';

interface FontPickerProps {
  value: string;
  disabled?: boolean;
  onChange: (fontFamily: string) => void;
}

/** Shows the name of each font in that font. */
export function FontPicker({ value, disabled = false, onChange }: FontPickerProps) {
  const { t } = useTranslation('canvas');
  const { open, setOpen } = useOutsideClosePopover();
  const nameOf = (fontFamily: string) => t(`style.fonts.${(fontFamily || 'sans') as 'sans'}`);
  const shown = FONT_FAMILIES.some((face) => face.value === value) ? value : '';
  return (
    <Popover position="bottom-start" opened={open} onChange={setOpen}>
      <Popover.Target>
        <button
          type="button"
          className={styles.face}
          style={{ fontFamily: fontStackOf(value) }}
          disabled={disabled}
          aria-label={`${t('style.font')}: ${nameOf(shown)}`}
          onClick={() => setOpen(!open)}
        >
          {nameOf(shown)}
          <ChevronDown size={14} strokeWidth={1.6} aria-hidden />
        </button>
      </Popover.Target>
      <Popover.Dropdown p={4}>
        {FONT_FAMILIES.map((face) => (
          <button
            key={face.value}
            type="button"
            className={styles.option}
            style={{ fontFamily: face.stack }}
            aria-pressed={face.value === shown}
            onClick={() => {
              onChange(face.value);
              setOpen(false);
            }}
          >
            {nameOf(face.value)}
          </button>
        ))}
      </Popover.Dropdown>
    </Popover>
  );
}
