import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { supportsReferenceInputs } from '../../../shared/ai/videoReferenceInputs.ts';
import type { PageProps } from '../../platform/pages/pageRegistry.ts';
import { SegmentedControl, TextArea } from '../../ui/index.ts';
import { ToolPage } from '../kit/page/ToolPage.tsx';
import { readToolState } from '../kit/page/toolState.ts';
import { type ToolSession, useTool } from '../kit/page/useTool.ts';
import { offerReplacedText } from '../kit/presets/offerReplacedText.ts';
import { settingsPictureFor } from '../kit/source/sourcePicture.ts';
import { teamScopeOf } from '../run/teamScope.ts';
import { readVideoSettings, referenceVideoProblem, type VideoSettings, videoPrompt } from '../tools/video.ts';
import { NO_BUTTONS } from '../tools/videoButtons.ts';
import { videoTier } from '../tools/videoOptions.ts';
import {
  clearQueuedVideoDirectorAsset,
  queueVideoDirectorAsset,
  readQueuedVideoDirectorAsset,
} from '../videos/handOff.ts';
import { EngineFields } from './video/EngineFields.tsx';
import { FrameFields } from './video/FrameFields.tsx';
import { MotionButtons } from './video/MotionButtons.tsx';
import { ReferenceInputs } from './video/ReferenceInputs.tsx';
import { VideoPresets } from './video/VideoPresets.tsx';
import { VideoResult } from './video/VideoResult.tsx';

/** Creates a short video that starts with a picture. */
export default function VideoPage({ params }: PageProps) {
  const { t } = useTranslation('video');
  const session = useTool('video', params);
  const { source, boardId, picture } = session;
  const isTeam = boardId !== null && teamScopeOf(boardId) !== null;
  const startFrame = picture instanceof HTMLImageElement ? picture : undefined;
  const settings = readVideoSettings(session.settings, { isTeam, startFrame });
  const { tier, mode, endAssetId, referenceAssetIds, wishes } = settings;
  // Storing a reference video takes a while. Its answer must not overwrite the settings that were changed since.
  const change = (changes: Partial<VideoSettings>) =>
    session.change({ settings: { ...readToolState('video').settings, ...changes } });
  const takesReferences = !isTeam && supportsReferenceInputs(videoTier(tier).modelId);

  useKeptSource(session);

  return (
    <ToolPage
      session={session}
      settings={
        <>
          {takesReferences && (
            <SegmentedControl
              fullWidth
              aria-label={t('mode')}
              value={mode}
              onChange={(next) => change({ mode: next as VideoSettings['mode'] })}
              data={[
                { value: 'frames', label: t('modes.frames') },
                { value: 'references', label: t('modes.references') },
              ]}
            />
          )}
          {mode === 'frames' ? (
            <FrameFields
              boardId={boardId}
              start={source}
              endAssetId={endAssetId}
              onEnd={(end) => change({ endAssetId: end })}
            />
          ) : (
            <ReferenceInputs session={session} settings={settings} onChange={change} />
          )}
          <MotionButtons settings={settings} onChange={change} />
          <TextArea
            label={t('wishes')}
            placeholder={t('wishesHint')}
            minRows={2}
            maxRows={8}
            maxLength={2000}
            value={wishes}
            onChange={(next) => change({ wishes: next })}
          />
          <EngineFields settings={settings} isTeam={isTeam} onChange={change} />
          <VideoPresets
            onChoose={(prompt) => {
              change({ wishes: prompt, buttons: NO_BUTTONS });
              offerReplacedText(wishes, () => change({ wishes, buttons: settings.buttons }));
            }}
          />
        </>
      }
      result={(result) => <VideoResult session={session} {...result} />}
      action={{
        label: t('make'),
        isPossible: source !== null && videoPrompt(settings) !== '' && !referenceVideoProblem(settings),
        run: () =>
          void session.run(
            async ({ boardId: target }) => ({
              ...settings,
              endAssetId: endAssetId && (await settingsPictureFor(endAssetId, target, 'video')),
              referenceAssetIds: await Promise.all(
                referenceAssetIds.map((id) => settingsPictureFor(id, target, 'video')),
              ),
            }),
            { ...shapeOf(settings), keepsSettings: true },
          ),
      }}
    />
  );
}

/** Restores the source picture after the window was reloaded. */
function useKeptSource({ source, picture, change }: ToolSession): void {
  const isMissing = picture === 'missing';
  const newestChange = useRef(change);
  newestChange.current = change;
  const isOpened = useRef(false);
  useEffect(() => {
    const kept = readQueuedVideoDirectorAsset();
    if (source && !isMissing) queueVideoDirectorAsset(source);
    else if (!source && kept && !isOpened.current) {
      newestChange.current({ source: { ...kept, name: '', boardId: null, nodeId: null } });
    } else if (kept) clearQueuedVideoDirectorAsset(); // The user has removed the picture, or it no longer exists.
    isOpened.current = true;
  }, [source, isMissing]);
}

/** Unless the user has chosen an aspect ratio, the video has the shape of its start frame. */
function shapeOf({ aspect }: VideoSettings) {
  const [, width, height] = /^(\d+):(\d+)$/.exec(aspect) ?? [];
  return width && height ? { size: { width: Number(width), height: Number(height) } } : {};
}
