/** The small controls that the settings of several kinds share. */
import { Blend, type LucideIcon } from 'lucide-react';
import { type CSSProperties, type ReactNode, useId } from 'react';
import { useTranslation } from 'react-i18next';
import { ColorSwatch, IconButton, Popover, Slider } from '../../ui/index.ts';
import { changeData } from '../actions/selectionEdits.ts';
import { useCanvas } from '../canvas/CanvasContext.ts';
import type { SceneItem } from '../canvas/scene.ts';
import styles from './NodeToolbar.module.css';

export const BOARD_COLOURS = [
  '#2c2a27',
  '#8d8980',
  '#ffffff',
  '#8d6e52',
  '#c8b79a',
  '#e7e1d6',
  '#c6473a',
  '#dfb066',
  '#5c8a5c',
  '#3e7bfa',
  '#2f3b46',
  '#8e4ec6',
] as const;

interface ColourButtonProps {
  label: string;
  /** Empty for none, or for the colour of the theme. */
  value: string;
  colours?: readonly string[];
  /** What no colour is called; without it one has to be chosen. */
  none?: string;
  /** What no colour looks like, where that is a colour after all. */
  shownWithout?: string;
  outline?: boolean;
  onPick: (colour: string) => void;
}

export function ColourButton({
  label,
  value,
  colours = BOARD_COLOURS,
  none,
  shownWithout,
  outline,
  onPick,
}: ColourButtonProps) {
  const isNone = !value || value === 'transparent';
  return (
    <Popover position="top">
      <Popover.Target>
        <button
          type="button"
          className={styles.colour}
          style={{ '--shown': isNone ? (shownWithout ?? 'transparent') : value } as CSSProperties}
          data-none={(isNone && !outline && !shownWithout) || undefined}
          data-outline={outline || undefined}
          aria-label={label}
          title={label}
        >
          <span />
        </button>
      </Popover.Target>
      <Popover.Dropdown>
        <div className={styles.swatches}>
          {colours.map((colour) => (
            <ColorSwatch
              key={colour}
              color={colour}
              label={colour}
              selected={colour === value}
              onClick={() => onPick(colour)}
            />
          ))}
          {none && (
            <button
              type="button"
              className={styles.colour}
              data-none
              aria-label={none}
              aria-pressed={isNone}
              title={none}
              onClick={() => onPick('')}
            >
              <span />
            </button>
          )}
        </div>
      </Popover.Dropdown>
    </Popover>
  );
}

export function PanelButton({ icon, label, children }: { icon: LucideIcon; label: string; children: ReactNode }) {
  return (
    <Popover position="top">
      <Popover.Target>
        <IconButton icon={icon} label={label} tipSide="top" />
      </Popover.Target>
      <Popover.Dropdown>{children}</Popover.Dropdown>
    </Popover>
  );
}

interface AmountProps {
  label: string;
  value: number;
  min: number;
  max: number;
  step?: number;
  unit?: string;
  onChange: (value: number) => void;
}

export function Amount({ label, value, unit = '', ...range }: AmountProps) {
  const id = useId();
  return (
    <div className={styles.slider}>
      <span id={id}>{label}</span>
      <Slider {...range} value={value} label={(shown) => `${shown}${unit}`} aria-labelledby={id} />
    </div>
  );
}

/** For every kind of node. */
export function OpacityButton({ items }: { items: readonly SceneItem[] }) {
  const { t } = useTranslation('canvas');
  const canvas = useCanvas();
  const { opacity } = items[0]?.node.data ?? {};
  return (
    <PanelButton icon={Blend} label={t('style.opacity')}>
      <Amount
        label={t('style.opacity')}
        value={Math.round((typeof opacity === 'number' ? opacity : 1) * 100)}
        min={10}
        max={100}
        step={5}
        unit=" %"
        onChange={(value) => changeData(canvas, () => ({ opacity: value / 100 }), 'opacity')}
      />
    </PanelButton>
  );
}
