import { X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { SegmentedControl } from '../../../ui/index.ts';
import type { VideoSettings } from '../../tools/video.ts';
import {
  selectedButtons,
  toggleVideoButton,
  type VideoButton,
  type VideoDomain,
  videoButtons,
  withDomain,
} from '../../tools/videoButtons.ts';
import styles from './VideoPage.module.css';

interface MotionButtonsProps {
  settings: VideoSettings;
  onChange: (changes: Partial<VideoSettings>) => void;
}

const KINDS = ['transition', 'camera', 'scene'] as const;

/** Lets the user choose the motion: of the camera, of the scene, or a transition to the end frame. */
export function MotionButtons({ settings, onChange }: MotionButtonsProps) {
  const { t } = useTranslation('video');
  const { domain, buttons, mode, endAssetId } = settings;
  const hasEnd = mode === 'frames' && endAssetId !== null;
  const selected = selectedButtons(buttons, domain);
  const toggle = (button: VideoButton) => onChange({ buttons: toggleVideoButton(buttons, button, { hasEnd }) });
  return (
    <>
      <SegmentedControl
        fullWidth
        aria-label={t('domain')}
        value={domain}
        onChange={(next) => {
          const chosen = next as VideoDomain;
          onChange({ domain: chosen, buttons: withDomain(buttons, chosen) });
        }}
        data={(['interior', 'architecture'] as const).map((value) => ({ value, label: t(`domains.${value}`) }))}
      />
      {KINDS.filter((kind) => kind !== 'transition' || hasEnd).map((kind) => (
        <fieldset key={kind} className={styles.buttons}>
          <legend>{t(`kinds.${kind}`)}</legend>
          {videoButtons(domain)
            .filter((button) => button.kind === kind)
            .map((button) => (
              <button
                key={button.id}
                type="button"
                aria-pressed={selected.some(({ id }) => id === button.id)}
                onClick={() => toggle(button)}
              >
                {t(`buttons.${button.name}`)}
              </button>
            ))}
        </fieldset>
      ))}
      {selected.length > 0 && (
        <div className={styles.tags} data-testid="video-button-tags">
          {selected.map((button) => {
            const remove = t('buttons.removeTag', { name: t(`buttons.${button.name}`) });
            return (
              <button key={button.id} type="button" aria-label={remove} title={remove} onClick={() => toggle(button)}>
                {t(`buttons.${button.name}`)}
                <X size={12} aria-hidden />
              </button>
            );
          })}
        </div>
      )}
    </>
  );
}
