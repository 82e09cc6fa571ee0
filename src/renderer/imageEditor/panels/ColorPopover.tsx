/*
 * Opens a color picker with swatches and a field for the color code, next to the button given as
 * `children`. The picker and the field both go through `pick`, which passes on complete six-digit
 * codes and drops anything else. The typed text has its own state, so a half-typed code can stay
 * in the field while `color` is unchanged.
 */
import { ColorPicker } from '@mantine/core';
import { type ReactNode, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Popover, TextField, useEscape } from '../../ui/index.ts';
import styles from './ToolRail.module.css';

interface ColorPopoverProps {
  /** The color as "#rrggbb". */
  color: string;
  isOpen: boolean;
  position: 'right-end' | 'bottom-start';
  onClose: () => void;
  onPick: (color: string) => void;
  /** The button that opens the popover. */
  children: ReactNode;
}

export function ColorPopover({ color, isOpen, position, onClose, onPick, children }: ColorPopoverProps) {
  const { t } = useTranslation('imageEditor');
  useEscape(isOpen, onClose);
  const [code, setCode] = useState(color);
  // Brings colors from the picker into the field, and replaces a typed "3E7BFA" with "#3e7bfa"
  // once the parent has taken it over.
  useEffect(() => setCode(color), [color]);
  const pick = (text: string) => {
    // Color codes are often copied without "#" or with spaces.
    const [, digits] = /^\s*#?([0-9a-f]{6})\s*$/i.exec(text) ?? [];
    // Without a match this is "#undefined", so `digits` has to be checked before `next` is used.
    // The comparison with `color` avoids reporting the current color again.
    const next = `#${digits?.toLowerCase()}`;
    if (digits && next !== color) onPick(next);
  };
  return (
    <Popover position={position} opened={isOpen} onChange={(next) => !next && onClose()}>
      <Popover.Target>{children}</Popover.Target>
      <Popover.Dropdown>
        <div className={styles.picker}>
          <ColorPicker fullWidth value={color} onChange={pick} swatches={SWATCHES} swatchesPerRow={8} />
          <TextField
            aria-label={t('tools.colorCode')}
            value={code}
            onChange={(next) => {
              setCode(next);
              pick(next);
            }}
          />
        </div>
      </Popover.Dropdown>
    </Popover>
  );
}

/** Common colors for interior design: white, plaster, wood, stone and green. */
const SWATCHES = [
  '#000000',
  '#2c2a27',
  '#8d8980',
  '#ffffff',
  '#e7e1d6',
  '#c8b79a',
  '#8d6e52',
  '#5a4030',
  '#c6473a',
  '#dfb066',
  '#5c8a5c',
  '#7f9a9a',
  '#3e7bfa',
  '#2f3b46',
  '#8e4ec6',
  '#d98ba0',
];
