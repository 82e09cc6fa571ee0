import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ENGINE_TIERS } from '../../../../shared/ai/videoPolicyData.ts';
import { supportsReferenceInputs } from '../../../../shared/ai/videoReferenceInputs.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { finishOnBoard } from '../../../board/assets/finishOnBoard.ts';
import { useCanvas } from '../../../board/canvas/CanvasContext.ts';
import type { SceneItem } from '../../../board/canvas/scene.ts';
import { addToast, Button, SegmentedControl } from '../../../ui/index.ts';
import { useIsStarting, whileStarting } from '../../kit/page/toolState.ts';
import { settingsPictureFor, sourceFailureText } from '../../kit/source/sourcePicture.ts';
import { FrameFields } from '../../pages/video/FrameFields.tsx';
import { ReferenceInputs } from '../../pages/video/ReferenceInputs.tsx';
import { teamScopeOf } from '../../run/teamScope.ts';
import type { DockPanelProps } from '../../tools/registry.ts';
import { readVideoSettings, referenceVideoProblem, type VideoSettings } from '../../tools/video.ts';
import { NO_BUTTONS } from '../../tools/videoButtons.ts';
import { runTool } from '../runTool.ts';
import styles from './Dock.module.css';
import { PictureDock } from './PictureDock.tsx';

const CAMERAS = ['pushIn', 'pullOut', 'panRight', 'orbit'] as const;
/** The first model that can use references. */
const REFERENCE_TIER = ENGINE_TIERS.find(({ modelId }) => supportsReferenceInputs(modelId))?.id ?? '';

/** Offers the most common camera moves, an end frame and references. All other settings are on the page of the tool. */
export function VideoDock(props: DockPanelProps) {
  const { t } = useTranslation('video');
  const canvas = useCanvas();
  const { boardId } = canvas.board;
  /** By picture. Otherwise, the end frame for one client's photo would be used for the next one. */
  const [choices, setChoices] = useState<Readonly<Record<string, Partial<VideoSettings>>>>({});
  const isStarting = useIsStarting('video');
  const isTeam = teamScopeOf(boardId) !== null;
  const prepare = <Result,>(work: () => Promise<Result>) => whileStarting('video', () => finishOnBoard(canvas, work));

  async function start(item: SceneItem, camera: (typeof CAMERAS)[number]): Promise<void> {
    const buttons = { ...NO_BUTTONS, cameraId: `i-${camera}` };
    const wanted = readVideoSettings({ ...choices[item.id], buttons }, { isTeam, startFrame: item });
    try {
      const end = wanted.endAssetId && (await settingsPictureFor(wanted.endAssetId, boardId, 'video'));
      runTool(canvas, item, 'video', { ...wanted, endAssetId: end });
    } catch (error) {
      console.warn('[ai] an end frame could not be prepared:', messageOf(error));
      addToast({ type: 'error', message: sourceFailureText(error) });
    }
  }

  function showOptions(item: SceneItem) {
    const settings = readVideoSettings(choices[item.id] ?? {}, { isTeam });
    const { mode, endAssetId } = settings;
    const change = (changes: Partial<VideoSettings>) =>
      setChoices((before) => ({ ...before, [item.id]: { ...before[item.id], ...changes } }));
    return (
      <>
        {CAMERAS.map((name) => (
          <Button
            key={name}
            size="sm"
            disabled={isStarting || referenceVideoProblem(settings) !== null}
            onClick={() => void prepare(() => start(item, name))}
          >
            {t(`buttons.${name}`)}
          </Button>
        ))}
        <div className={styles.inputs}>
          {!isTeam && (
            <SegmentedControl
              fullWidth
              aria-label={t('mode')}
              value={mode}
              onChange={(next) => change({ mode: next, tier: next === 'references' ? REFERENCE_TIER : '' })}
              data={(['frames', 'references'] as const).map((value) => ({ value, label: t(`modes.${value}`) }))}
            />
          )}
          {mode === 'frames' ? (
            <FrameFields boardId={boardId} endAssetId={endAssetId} onEnd={(end) => change({ endAssetId: end })} />
          ) : (
            <ReferenceInputs
              session={{ boardId, isStarting, whileStarting: prepare }}
              settings={settings}
              onChange={change}
            />
          )}
        </div>
      </>
    );
  }

  return (
    <PictureDock {...props} tool="video" settingsOf={({ id }) => choices[id]}>
      {showOptions}
    </PictureDock>
  );
}
