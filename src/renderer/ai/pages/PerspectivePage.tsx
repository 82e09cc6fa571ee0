import { CircleAlert, RotateCcw, WandSparkles } from 'lucide-react';
import { useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { messageOf } from '../../../shared/errors/codedError.ts';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { Button, Message, Skeleton } from '../../ui/index.ts';
import { SettingSlider } from '../kit/page/SettingFields.tsx';
import { saveResult } from '../kit/page/saveResult.ts';
import { ToolPage } from '../kit/page/ToolPage.tsx';
import { useTool } from '../kit/page/useTool.ts';
import { MOST_ROTATION, type PerspectiveSettings, readPerspectiveSettings } from '../retouch/perspective/geometry.ts';
import { type AutoState, perspectiveConfidenceLabel } from '../retouch/perspective/perspectiveConfidenceLabel.ts';
import { StraightenedPicture } from '../retouch/perspective/StraightenedPicture.tsx';
import { warpPlanOf } from '../retouch/perspective/warpPixels.ts';
import styles from '../retouch/Retouch.module.css';
import { encodePerspective, findPerspective } from '../retouch/retouchWork.ts';
import { useRetouchSource } from '../retouch/useRetouchSource.ts';

const NEUTRAL: PerspectiveSettings = { vertical: 0, horizontal: 0, rotation: 0 };

type AutoStateOfPicture = AutoState & { assetId: string | null };

/** Straightens walls that lean because the camera was tilted. */
export default function PerspectivePage({ params }: PageProps) {
  const { t } = useTranslation(['tools', 'aiTools']);
  const session = useTool('perspective', params);
  const { source, assets, picture: shown } = session;
  const settings = useMemo(() => readPerspectiveSettings(session.settings), [session.settings]);
  const picture = useRetouchSource(assets, source?.assetId ?? null);
  const opened = picture === 'missing' ? null : picture;
  const [auto, setAuto] = useState<AutoStateOfPicture>({ status: 'idle', assetId: null });
  const label = auto.assetId === source?.assetId ? perspectiveConfidenceLabel(auto) : null;
  const isNeutral = Object.values(settings).every((value) => value === 0);
  const latest = useRef(session);
  latest.current = session;

  function change(changes: Partial<PerspectiveSettings>): void {
    session.change({ settings: { ...settings, ...changes }, shown: null });
    setAuto({ status: 'idle', assetId: null });
  }

  async function straighten(): Promise<void> {
    if (!opened) return;
    const { assetId } = opened.source;
    const running: AutoStateOfPicture = { status: 'running', assetId };
    // Moving a slider ends the run, and the user may have started another one since.
    const finish = (next: AutoStateOfPicture) => setAuto((now) => (now === running ? next : now));
    setAuto(running);
    try {
      const lastResult = await findPerspective(opened.source);
      const { source: current, settings: currentSettings } = latest.current;
      // The user has chosen another picture, opened an earlier result or moved a slider in the meantime.
      if (current?.assetId !== assetId || currentSettings !== session.settings) {
        return finish({ status: 'idle', assetId });
      }
      session.change({ settings: { ...lastResult.settings }, shown: null });
      finish({ status: 'ready', lastResult, assetId });
    } catch (error) {
      console.warn('[Retouch] the perspective could not be measured:', messageOf(error));
      finish({ status: 'error', assetId });
    }
  }

  async function save(): Promise<void> {
    if (!opened) return;
    const plan = warpPlanOf(opened.facts, settings);
    const make = () => encodePerspective(opened.source, plan);
    await session.whileStarting(() => saveResult(session, { ...settings }, make));
  }

  const sliders = [
    { key: 'vertical', most: 100, step: 1, unit: '' },
    { key: 'horizontal', most: 100, step: 1, unit: '' },
    { key: 'rotation', most: MOST_ROTATION, step: 0.1, unit: '°' },
  ] as const;

  return (
    <ToolPage
      session={session}
      settings={
        <>
          <p>{t('perspective.detail')}</p>
          <Button
            icon={WandSparkles}
            disabled={!opened}
            busy={auto.status === 'running'}
            onClick={() => void straighten()}
          >
            {t('perspective.auto.name')}
          </Button>
          {label && (
            <span className={styles.note} data-warning={label.isWarning || undefined} role="status">
              {label.text}
            </span>
          )}
          {sliders.map(({ key, most, step, unit }) => (
            <SettingSlider
              key={key}
              label={t(`perspective.${key}`)}
              shown={`${settings[key]}${unit}`}
              min={-most}
              max={most}
              step={step}
              startPointValue={0}
              value={settings[key]}
              onChange={(value) => change({ [key]: value })}
              onReset={() => change({ [key]: 0 })}
            />
          ))}
          <Button size="sm" icon={RotateCcw} disabled={isNeutral} onClick={() => change(NEUTRAL)}>
            {t('perspective.reset')}
          </Button>
        </>
      }
      stage={
        picture === 'missing' || shown === 'missing' ? (
          <Message icon={CircleAlert} title={t('aiTools:source.missing')} />
        ) : opened && shown ? (
          <StraightenedPicture
            address={shown.src}
            size={opened.facts}
            settings={settings}
            name={source?.name || t('ai.perspective')}
          />
        ) : (
          <Skeleton width="100%" height="100%" />
        )
      }
      action={{ label: t('perspective.save'), isPossible: opened !== null && !isNeutral, run: () => void save() }}
    />
  );
}
