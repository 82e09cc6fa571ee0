/*
 * Shows a callout whose inline text sits beside a button for its tone. The tone is a prop of the
 * block, not state of the component: a press writes the next tone with updateBlock, and the new
 * prop then sets the icon, the label and the data-tone attribute.
 */
import { createReactBlockSpec } from '@blocknote/react';
import { Info, Lightbulb, type LucideIcon, TriangleAlert } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import {
  DEFAULT_PAGE_CALLOUT_TONE,
  getNextPageCalloutTone,
  normalizePageCalloutTone,
  type PageCalloutTone,
} from '../../../../../shared/pages/pageCalloutContract.ts';
import styles from './CalloutBlock.module.css';

const ICONS: Readonly<Record<PageCalloutTone, LucideIcon>> = { info: Info, tip: Lightbulb, warning: TriangleAlert };

export const calloutBlock = createReactBlockSpec(
  { type: 'callout', propSchema: { tone: { default: DEFAULT_PAGE_CALLOUT_TONE as string } }, content: 'inline' },
  {
    // Like other texts, it can be joined with pasted text.
    meta: { isolating: false },
    render({ block, editor, contentRef }) {
      // The prop schema declares the tone as a plain string, so it is normalized before it is used
      // as a key of ICONS and of the translations.
      const tone = normalizePageCalloutTone(block.props.tone);
      return (
        <div className={styles.callout} data-tone={tone}>
          <ToneButton
            tone={tone}
            disabled={!editor.isEditable}
            onPress={() => editor.updateBlock(block, { props: { tone: getNextPageCalloutTone(tone) } })}
          />
          <div ref={contentRef} className={styles.words} />
        </div>
      );
    },
  },
);

/**
 * In a read-only page the button is disabled, and its label only names the tone instead of
 * offering to change it.
 */
function ToneButton({ tone, disabled, onPress }: { tone: PageCalloutTone; disabled: boolean; onPress: () => void }) {
  const { t } = useTranslation('pages');
  const Icon = ICONS[tone];
  const name = t(`callout.${tone}`);
  return (
    <button
      type="button"
      className={styles.tone}
      contentEditable={false}
      disabled={disabled}
      aria-label={disabled ? name : t('callout.change', { tone: name })}
      title={disabled ? name : t('callout.change', { tone: name })}
      onClick={onPress}
    >
      <Icon size={18} strokeWidth={1.6} aria-hidden />
    </button>
  );
}
