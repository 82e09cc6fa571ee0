/*
 * Draws the controls for color, line width, opacity, fill, dashes and text, and reports what the
 * user changes without keeping any state. LookFields picks the controls from the properties that
 * are present in the given look; each control then calls back with a change that holds just its
 * own property. The caller must apply that change and pass the new look in, otherwise the controls
 * keep showing the old values. The labeled field and the color field are exported on their own,
 * since other panels need them too.
 */
import { AlignCenter, AlignLeft, AlignRight, Bold, Italic, Underline } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { SLIDE_DRAFT_FONTS } from '../../../../shared/drawing/slideDraft/slideDraftFormat.ts';
import { ColorSwatch, IconButton, NumberField, SegmentedControl, Select, Slider } from '../../../ui/index.ts';
import type { LookChange, TextLook } from '../editor/selectionRecord.ts';
import { DASH_STYLES, type DashStyle, dashArrayOf, PAPER_COLOR } from '../objects/style.ts';
import styles from './PropertyPanel.module.css';

/**
 * The case of these values doesn't matter for marking the selected swatch, because both sides are
 * compared in lower case. Color inputs report lower case, so "#e5484d" from there still selects
 * the first swatch.
 */
const COLORS = ['#E5484D', '#E8862E', '#E3B341', '#2F8F57', '#2F6FDB', '#8E4EC6', '#2C2A27', '#8A8781', '#FFFFFF'];
/**
 * The value is the complete font family text that is stored in an object, and the label is the
 * name shown for it. An object's font is matched by the whole value, not by the label.
 */
const FONTS = Object.entries(SLIDE_DRAFT_FONTS).map(([label, value]) => ({ label, value }));
const ALIGNMENTS = [
  { id: 'left', icon: AlignLeft },
  { id: 'center', icon: AlignCenter },
  { id: 'right', icon: AlignRight },
] as const;

/**
 * Describes the present state, so a text must come with all its properties, whereas a change may
 * name just some of them. A property that is left out hides its control.
 */
export interface Look extends Omit<LookChange, 'text'> {
  text?: TextLook;
}

/** Shows only the properties that the selected objects or the selected tool have. */
export function LookFields({ look, onChange }: { look: Look; onChange: (change: LookChange) => void }) {
  const { t } = useTranslation('markup');
  // Apart from the text object, these are compared with undefined below and not tested for being
  // truthy: filled = false or an empty color is a real value and must keep its control. Opacity is
  // a fraction here but a percentage on the slider, so 0.35 is shown as 35, and moving the slider
  // to 40 reports 0.4.
  const { color, strokeWidth, opacity, dash, filled, text } = look;
  return (
    <>
      {color !== undefined && (
        <ColorField label={t('vectorStyle.color')} color={color} onChange={(next) => onChange({ color: next })} />
      )}
      {strokeWidth !== undefined && (
        <Field label={t('vectorStyle.width')} value={`${Math.round(strokeWidth)}`}>
          <Slider
            min={1}
            max={40}
            label={null}
            thumbLabel={t('vectorStyle.width')}
            value={strokeWidth}
            onChange={(next) => onChange({ strokeWidth: next })}
          />
        </Field>
      )}
      {opacity !== undefined && (
        <Field label={t('vectorStyle.opacity')} value={`${Math.round(opacity * 100)}%`}>
          <Slider
            min={5}
            max={100}
            label={null}
            thumbLabel={t('vectorStyle.opacity')}
            value={opacity * 100}
            onChange={(next) => onChange({ opacity: next / 100 })}
          />
        </Field>
      )}
      {filled !== undefined && <ShapeFillControl filled={filled} onChange={(next) => onChange({ filled: next })} />}
      {dash !== undefined && <DashStyleControl dash={dash} onChange={(next) => onChange({ dash: next })} />}
      {text && <TextFields text={text} onChange={(next) => onChange({ text: next })} />}
    </>
  );
}

/**
 * The value is a text, so "0" is still shown beside the label; an empty or omitted one leaves no
 * element behind.
 */
export function Field({ label, value, children }: { label: string; value?: string; children: ReactNode }) {
  return (
    <div className={styles.field}>
      <div className={styles.label}>
        <span>{label}</span>
        {value && <span className={styles.value}>{value}</span>}
      </div>
      {children}
    </div>
  );
}

/**
 * Offers the fixed swatches, an optional "no color" button and the browser's color input for
 * everything else. All three report through the same callback, and the component remembers nothing
 * itself.
 */
export function ColorField({
  label,
  color,
  none,
  onChange,
}: {
  label: string;
  /** Empty for "no color". */
  color: string;
  /** The label of the "no color" choice. Without it, a color must be chosen. */
  none?: string;
  /**
   * Receives an empty text for "no color", which can happen only if the none label was given.
   */
  onChange: (color: string) => void;
}) {
  const { t } = useTranslation('markup');
  // A color input can't be empty and would turn black, so it gets PAPER_COLOR while no color is
  // set. React reports its changes while the user is still moving through the picker, so one
  // choice can call onChange many times.
  return (
    <Field label={label}>
      <div className={styles.colors} role="radiogroup" aria-label={label}>
        {COLORS.map((known) => (
          <ColorSwatch
            key={known}
            color={known}
            label={known}
            selected={known.toLowerCase() === color.toLowerCase()}
            onClick={() => onChange(known)}
          />
        ))}
        {none && (
          // biome-ignore lint/a11y/useSemanticElements: looks like the swatches beside it
          <button
            type="button"
            className={styles.noColor}
            aria-label={none}
            title={none}
            role="radio"
            aria-checked={!color}
            onClick={() => onChange('')}
          />
        )}
        <input
          type="color"
          className={styles.anyColor}
          aria-label={t('vectorStyle.moreColors')}
          title={t('vectorStyle.moreColors')}
          value={color || PAPER_COLOR}
          onChange={(event) => onChange(event.currentTarget.value)}
        />
      </div>
    </Field>
  );
}

/**
 * Translates between the boolean of the look and the two named segments: true selects "fill", and
 * choosing "outline" reports false.
 */
function ShapeFillControl({ filled, onChange }: { filled: boolean; onChange: (filled: boolean) => void }) {
  const { t } = useTranslation('markup');
  return (
    <Field label={t('vectorStyle.shapeFill')}>
      <SegmentedControl
        fullWidth
        aria-label={t('vectorStyle.shapeFill')}
        value={filled ? 'fill' : 'outline'}
        data={(['outline', 'fill'] as const).map((value) => ({ value, label: t(`vectorStyle.${value}`) }))}
        onChange={(value) => onChange(value === 'fill')}
      />
    </Field>
  );
}

function DashStyleControl({ dash, onChange }: { dash: DashStyle; onChange: (dash: DashStyle) => void }) {
  const { t } = useTranslation('markup');
  // Each button draws a sample of its own style. The width passed to dashArrayOf is 2 because the
  // sample line is 2 wide, so change both together. If there is no dash array, the attribute is
  // left out and the line is solid.
  return (
    <Field label={t('vectorStyle.dash')}>
      <fieldset className={styles.dashes} aria-label={t('vectorStyle.dash')}>
        {DASH_STYLES.map((style) => (
          <button
            key={style}
            type="button"
            aria-label={t(`vectorStyle.dashes.${style}`)}
            title={t(`vectorStyle.dashes.${style}`)}
            aria-pressed={style === dash}
            onClick={() => onChange(style)}
          >
            <svg width="36" height="12" aria-hidden="true">
              <line
                x1="2"
                x2="34"
                y1="6"
                y2="6"
                stroke="currentColor"
                strokeWidth="2"
                strokeDasharray={dashArrayOf(style, 2)?.join(' ')}
              />
            </svg>
          </button>
        ))}
      </fieldset>
    </Field>
  );
}

/** Imported texts also name the fonts that replace a missing one, for example `"Calibri", sans-serif`. */
function firstFont(fontFamily: string): string {
  // Cuts from the first comma, then removes a quote at either end: `"Calibri", sans-serif` becomes
  // `"Calibri"` and then `Calibri`. A single name without quotes stays as it is.
  return fontFamily.replace(/,.*/, '').replace(/^["']|["']$/g, '');
}

/**
 * Reports one property per change, for example { bold: true }, so the other properties of the text
 * aren't sent along. The style buttons send the opposite of the present value, while the alignment
 * buttons send their own id, so a second click on the same alignment changes nothing.
 */
export function TextFields({ text, onChange }: { text: TextLook; onChange: (change: Partial<TextLook>) => void }) {
  const { t } = useTranslation('markup');
  const { fontFamily, fontSize, bold, italic, underline, align } = text;
  // A font from an import may not be in the list, and the selection would then have no entry for
  // its value. Such a font is added at the end for this text alone, with its full family as the
  // value; the shared list isn't modified.
  const fonts = FONTS.some(({ value }) => value === fontFamily)
    ? FONTS
    : [...FONTS, { label: firstFont(fontFamily), value: fontFamily }];
  // The size field ignores numbers below 6 instead of raising them. When the user types 12, the
  // first "1" would otherwise already become 6 in the object; an emptied field counts as 0 and is
  // ignored too. Sizes above 400 are lowered, so 500 is reported as 400.
  return (
    <>
      <Select
        label={t('vectorStyle.font')}
        data={fonts}
        value={fontFamily}
        allowDeselect={false}
        onChange={(next) => next && onChange({ fontFamily: next })}
      />
      <NumberField
        label={t('vectorStyle.fontSize')}
        min={6}
        max={400}
        value={fontSize}
        onChange={(next) => Number(next) >= 6 && onChange({ fontSize: Math.min(400, Number(next)) })}
      />
      <div className={styles.row}>
        <IconButton
          icon={Bold}
          size="sm"
          label={t('vectorStyle.bold')}
          pressed={bold}
          onClick={() => onChange({ bold: !bold })}
        />
        <IconButton
          icon={Italic}
          size="sm"
          label={t('vectorStyle.italic')}
          pressed={italic}
          onClick={() => onChange({ italic: !italic })}
        />
        <IconButton
          icon={Underline}
          size="sm"
          label={t('vectorStyle.underline')}
          pressed={underline}
          onClick={() => onChange({ underline: !underline })}
        />
        <span className={styles.space} />
        {ALIGNMENTS.map(({ id, icon }) => (
          <IconButton
            key={id}
            icon={icon}
            size="sm"
            label={t(`vectorStyle.${id}`)}
            pressed={align === id}
            onClick={() => onChange({ align: id })}
          />
        ))}
      </div>
    </>
  );
}
