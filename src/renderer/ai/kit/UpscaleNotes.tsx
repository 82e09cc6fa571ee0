/*
 * Turns each hidden upscale option into a translated sentence by asking the shared upscale policy
 * why it is blocked at the given picture size, and renders one paragraph for each different
 * sentence.
 */
import { useTranslation } from 'react-i18next';
import { getUpscaleBlockReason, type UpscaleOption } from '../../../shared/ai/upscalePolicy.ts';
import type { Size } from '../../../shared/board/model.ts';

interface UpscaleNotesProps {
  size: Size;
  hidden: readonly UpscaleOption[];
  className?: string | undefined;
}

/** Explains why some sizes of the upscaler are not offered for a picture. */
export function UpscaleNotes({ size, hidden, className }: UpscaleNotesProps) {
  const { t } = useTranslation('tools');
  const texts = hidden.map(({ id, label }) => {
    const reason = getUpscaleBlockReason(size.width, size.height, id);
    return reason && reason !== 'unsupported_option' ? t(`ai.upscaleHidden.${reason}`, { label }) : '';
  });
  // Options with the same text share one paragraph. The text is also the React key, so it must be
  // unique.
  return [...new Set(texts)].map((text) => (
    <p key={text} className={className}>
      {text}
    </p>
  ));
}
