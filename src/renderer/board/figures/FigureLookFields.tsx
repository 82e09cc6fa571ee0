/** Chooses a person or vehicle, where it looks, and which part of it is hidden. For pictures and for slides. */
import { UserPlus } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PersonMotionKey } from '../../../shared/ai/editVocabulary.ts';
import {
  FIGURE_FACINGS,
  FIGURE_TYPES,
  type FigureFacing,
  type FigureLook,
  figureAddress,
  MOST_HIDDEN,
} from '../../../shared/drawing/figures.ts';
import { Button, Popover, SegmentedControl, Slider } from '../../ui/index.ts';
import styles from './FigureLookFields.module.css';

interface FigurePickerProps {
  label: string;
  chosen?: PersonMotionKey;
  onPick: (type: PersonMotionKey) => void;
}

export function FigurePicker({ label, chosen, onPick }: FigurePickerProps) {
  const { t } = useTranslation('canvas');
  const [isOpen, setOpen] = useState(false);
  return (
    <Popover opened={isOpen} onChange={setOpen} position="bottom-start" trapFocus>
      <Popover.Target>
        <Button size="sm" icon={UserPlus} onClick={() => setOpen(!isOpen)}>
          {label}
        </Button>
      </Popover.Target>
      <Popover.Dropdown aria-modal aria-label={label}>
        <div className={styles.choices}>
          {FIGURE_TYPES.map((type) => (
            <button
              key={type}
              type="button"
              className={styles.choice}
              aria-pressed={type === chosen}
              onClick={() => {
                setOpen(false);
                onPick(type);
              }}
            >
              <img src={figureAddress({ type, facing: facingInChoice(type), occlusion: [] })} alt="" />
              {t(`figures.types.${type}`)}
            </button>
          ))}
        </div>
      </Popover.Dropdown>
    </Popover>
  );
}

/** Walking, sitting and cars are easier to recognize from the side. */
const facingInChoice = (type: PersonMotionKey): FigureFacing =>
  type === 'standing' || type === 'child' ? 'front' : 'right';

/** Furniture hides the lower part of a figure, and walls or columns hide a side. */
const COVERS = ['bottom', 'left', 'right'] as const;
const UNCOVERED = 'none';
const FIRST_SHARE = 0.4;

interface FigureLookFieldsProps {
  look: FigureLook;
  onChange: (changes: Partial<FigureLook>) => void;
  /** Called when the user releases a slider. Until then, all changes belong together. */
  onChangeEnd?: () => void;
}

export function FigureLookFields({ look, onChange, onChangeEnd }: FigureLookFieldsProps) {
  const { t } = useTranslation('canvas');
  const { type, facing, occlusion } = look;
  const [cover] = occlusion;
  return (
    <div className={styles.fields}>
      <FigurePicker label={t('figures.change')} chosen={type} onPick={(next) => onChange({ type: next })} />
      <span>{t('figures.facing')}</span>
      <SegmentedControl
        fullWidth
        size="xs"
        aria-label={t('figures.facing')}
        value={facing}
        data={FIGURE_FACINGS.map((value) => ({ value, label: t(`figures.facings.${value}`) }))}
        onChange={(next) => onChange({ facing: next as FigureFacing })}
      />
      <span>{t('figures.hidden')}</span>
      <SegmentedControl
        fullWidth
        size="xs"
        aria-label={t('figures.hidden')}
        value={cover?.edge ?? UNCOVERED}
        data={([UNCOVERED, ...COVERS] as const).map((value) => ({ value, label: t(`figures.hiddenParts.${value}`) }))}
        onChange={(next) => {
          const edge = COVERS.find((known) => known === next);
          onChange({ occlusion: edge ? [{ edge, share: cover?.share ?? FIRST_SHARE }] : [] });
        }}
      />
      {cover && (
        <span className={styles.share}>
          {t('figures.hiddenShare')}
          <output>{Math.round(cover.share * 100)}%</output>
        </span>
      )}
      {cover && (
        <Slider
          label={null}
          thumbLabel={t('figures.hiddenShare')}
          value={cover.share}
          min={0.05}
          max={MOST_HIDDEN}
          step={0.01}
          onChange={(share) => onChange({ occlusion: [{ ...cover, share }] })}
          onChangeEnd={() => onChangeEnd?.()}
        />
      )}
    </div>
  );
}
