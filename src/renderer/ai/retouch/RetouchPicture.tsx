/**
 * Shows the adjusted picture. Changes are shown at once in a small preview, and shortly afterwards in full resolution.
 */
import { CircleAlert, Eye, RotateCcw } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { IconButton, Message, UndoButtons } from '../../ui/index.ts';
import { LivePicture } from '../kit/viewer/LivePicture.tsx';
import { PictureViewer } from '../kit/viewer/PictureViewer.tsx';
import { RETOUCH_DRAWING } from './retouchWork.ts';
import { isNeutral, RETOUCH_DEFAULTS, type RetouchSettings } from './settings.ts';
import type { OpenedPicture } from './useRetouchSource.ts';
import type { SettingsHistory } from './useSettingsHistory.ts';

interface RetouchPictureProps {
  opened: OpenedPicture;
  name: string;
  settings: RetouchSettings;
  /**
   * Serves undo, redo and reset. A reset is an ordinary change in the history.
   */
  history: SettingsHistory<RetouchSettings>;
  acceptsSoftware?: boolean;
}

/**
 * The rest props in `how` hold `acceptsSoftware` only if the parent passed it, and they go
 * straight into the drawing request.
 */
export function RetouchPicture({ opened, name, settings, history, ...how }: RetouchPictureProps) {
  const { t } = useTranslation(['tools', 'aiTools']);
  // Affects only what is drawn. The settings and the history stay untouched, so the user can
  // compare without losing anything.
  const [isSourceShown, showSource] = useState(false);
  // Once set, the message replaces the viewer for as long as this component stays mounted.
  const [hasFailed, setFailed] = useState(false);
  const { source, facts } = opened;
  // The original is drawn as a request with default settings, so both views use the same path.
  // Undo and reset still act on the real settings while the original is shown.
  const request = { ...how, source, settings: isSourceShown ? RETOUCH_DEFAULTS : settings };
  // This return must stay below the hooks, which React needs to be called in the same order in
  // every render.
  if (hasFailed) return <Message icon={CircleAlert} title={t('aiTools:source.missing')} />;
  return (
    <PictureViewer
      size={facts}
      label={name}
      tools={
        <div>
          <UndoButtons
            size="sm"
            tipSide="top"
            canUndo={history.canUndo}
            canRedo={history.canRedo}
            undo={history.undo}
            redo={history.redo}
          />
          <IconButton
            icon={RotateCcw}
            size="sm"
            tipSide="top"
            label={t('adjust.actions.reset')}
            disabled={isNeutral(settings)}
            onClick={() => history.change(RETOUCH_DEFAULTS, 'reset')}
          />
          <IconButton
            icon={Eye}
            size="sm"
            tipSide="top"
            label={t('adjust.actions.original')}
            pressed={isSourceShown}
            onClick={() => showSource(!isSourceShown)}
          />
        </div>
      }
    >
      <LivePicture request={request} drawing={RETOUCH_DRAWING} label={name} onFailure={() => setFailed(true)} />
    </PictureViewer>
  );
}
