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
  const reasons = new Set(hidden.map(({ id }) => getUpscaleBlockReason(size.width, size.height, id)));
  return [...reasons].map(
    (reason) =>
      reason &&
      reason !== 'unsupported_option' && (
        <p key={reason} className={className}>
          {t(`ai.upscaleHidden.${reason}`)}
        </p>
      ),
  );
}
