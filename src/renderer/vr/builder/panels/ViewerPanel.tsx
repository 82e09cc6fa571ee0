import { RotateCcw } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { scaleOf } from '../../../../shared/vr/viewer/fieldRules.ts';
import {
  VR_VIEWER_DEFAULT_OVERLAY_POSITIONS,
  VR_VIEWER_TITLE_MAX_LENGTH,
  type VrViewerSettings,
} from '../../../../shared/vr/vrProjectSchema.ts';
import { Button, TextField } from '../../../ui/index.ts';
import { ScaleField, Section, SwitchField } from '../fields.tsx';
import { patchViewer } from '../tour/tourEdits.ts';
import { useWorkspace } from '../workspaceContext.ts';
import styles from './SettingsPanel.module.css';

const SWITCHES = [
  'startPageEnabled',
  'introAnimation',
  'autorotate',
  'showViewControls',
  'showFullscreen',
  'minimapEnabled',
] as const;
const SPEED = scaleOf('VR_VIEWER_AUTOROTATE_SPEED');

export function ViewerPanel() {
  const { t } = useTranslation('vrBuilder');
  const { project, edit } = useWorkspace();
  const { viewer } = project.settings;
  const patch = (change: Partial<VrViewerSettings>, name = '') => edit(patchViewer(change), name);
  return (
    <>
      <Section>
        <TextField
          label={t('viewer.title')}
          hint={t('viewer.titleHint')}
          maxLength={VR_VIEWER_TITLE_MAX_LENGTH}
          value={viewer.viewerTitle}
          onChange={(viewerTitle) => patch({ viewerTitle }, 'viewerTitle')}
        />
        {SWITCHES.map((name) => (
          <SwitchField
            key={name}
            label={t(`viewer.switches.${name}`)}
            value={viewer[name]}
            onChange={(value) => patch({ [name]: value })}
          />
        ))}
        <ScaleField
          label={t('viewer.speed')}
          scale={SPEED}
          value={viewer.autorotateSpeed}
          onChange={(autorotateSpeed) => patch({ autorotateSpeed }, 'autorotateSpeed')}
        />
      </Section>
      <Section title={t('viewer.positions')}>
        <p className={styles.note}>{t('viewer.positionsNote')}</p>
        <Button
          size="sm"
          icon={RotateCcw}
          onClick={() => patch({ overlayPositions: { ...VR_VIEWER_DEFAULT_OVERLAY_POSITIONS } })}
        >
          {t('viewer.resetPositions')}
        </Button>
      </Section>
    </>
  );
}
