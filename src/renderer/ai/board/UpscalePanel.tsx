/*
 * Lists the output sizes for one picture and starts the upscaling with a single click on one of
 * them. The sizes depend on the measured size of the picture, so the panel first shows a loading
 * state, then the options, or a note if the picture is missing. A button leads to the full page of
 * the tool for the same picture.
 */
import { Maximize2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useCanvas } from '../../board/canvas/CanvasContext.ts';
import type { ActionSettingsProps } from '../../board/toolbar/actionSettings.ts';
import { IconButton } from '../../ui/index.ts';
import { openToolWith } from '../kit/page/openToolWith.ts';
import { sizeText } from '../kit/sizeText.ts';
import { UpscaleNotes } from '../kit/UpscaleNotes.tsx';
import styles from './panels.module.css';
import { runTool } from './runTool.ts';
import { useUpscaleOptions } from './useUpscaleOptions.ts';

/** Offers the output sizes that are useful for this picture. */
export function UpscalePanel({ item, close }: ActionSettingsProps) {
  const { t } = useTranslation(['tools', 'aiTools']);
  const canvas = useCanvas();
  // The size has three states: empty while measuring, "missing" if there is no picture, and
  // otherwise its width and height.
  const { size, visibleOptions, hiddenOptions } = useUpscaleOptions(item.node);
  // Must come before the other uses of size, because "missing" is a filled string and would pass
  // their checks.
  if (size === 'missing') return <p className={styles.note}>{t('ai.sourceMissing')}</p>;
  return (
    <div className={styles.panel} data-own-pointer>
      <header className={styles.heading}>
        <h3>{t('ai.upscale')}</h3>
        {size && <span>{sizeText(size)}</span>}
        <IconButton
          icon={Maximize2}
          size="sm"
          label={t('aiTools:openPage')}
          onClick={() => void openToolWith(canvas, item.node, 'upscale')}
        />
      </header>
      {!size && <div className={styles.loading} role="status" aria-label={t('ai.measuring')} />}
      {size &&
        visibleOptions.map(({ id, output }) => (
          <button
            key={id}
            type="button"
            className={styles.option}
            onClick={() => {
              // Closes the panel first, so that the same option can't be clicked twice. The run
              // gets the measured size of the source and the id of the option, not the output size
              // shown on the button.
              close();
              runTool(canvas, item, 'upscale', { optionId: id, width: size.width, height: size.height });
            }}
          >
            <span>{t(`ai.upscaleOptions.${id}`)}</span>
            <span>{sizeText(output)}</span>
          </button>
        ))}
      {size && <UpscaleNotes size={size} hidden={hiddenOptions} className={styles.note} />}
    </div>
  );
}
