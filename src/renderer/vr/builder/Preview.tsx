/*
 * Shows the tour of the current session in the viewer, but without the `editing` callbacks that
 * the stage passes, so the builder's handlers for placing and moving take no part. While it is
 * mounted, Escape and the button both go through `onClose`. A submitted lead is not sent from here
 * and only leads to a toast.
 */
import { X } from 'lucide-react';
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { addToast, Button, useEscape } from '../../ui/index.ts';
import { workArea } from '../../ui/workArea.ts';
import { TourViewer } from '../viewer/TourViewer.tsx';
import { builderAssets } from './tour/builderAssets.ts';
import { useTour } from './tour/tourSession.ts';
import { useViewerLanguage } from './useVrTexts.ts';
import styles from './Workspace.module.css';

/** Shows the tour as visitors will see it. */
export function Preview({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation('vrBuilder');
  const language = useViewerLanguage();
  const { project } = useTour();
  useEscape(true, onClose);
  // Otherwise, the arrow keys would move the selected hotspot behind the preview.
  useEffect(() => workArea.current?.focus({ preventScroll: true }), []);
  // The effect only registers a cleanup, so full screen ends however the preview is removed.
  // Without the check, `exitFullscreen` would reject when nothing is in full screen.
  useEffect(() => () => void (document.fullscreenElement && document.exitFullscreen()), []);
  if (!project) return null;
  return (
    <section className={styles.preview} aria-label={t('preview.title')}>
      <header>
        <p>{t('preview.title')}</p>
        <Button icon={X} size="sm" onClick={onClose}>
          {t('preview.close')}
        </Button>
      </header>
      <div>
        <TourViewer
          tour={project}
          assets={builderAssets}
          language={language}
          submitLead={async () => {
            addToast({ message: t('preview.nothingSent') });
          }}
        />
      </div>
    </section>
  );
}
