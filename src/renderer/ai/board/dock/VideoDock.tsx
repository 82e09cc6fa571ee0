/*
 * Turns a picture on the board into a video with one click on a camera move. What the user picks
 * is stored in `choices` by picture id, and `readVideoSettings` completes it both for display and
 * at the start. The inputs report through `change`, while a picture from the board first goes
 * through `fill`. Starting and filling both run inside `prepareOrTell`, which marks the tool as
 * starting and reports failures, and `start` ends with `runTool`.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ENGINE_TIERS } from '../../../../shared/ai/videoPolicyData.ts';
import { supportsReferenceInputs } from '../../../../shared/ai/videoReferenceInputs.ts';
import type { BoardNode } from '../../../../shared/board/model.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import { finishOnBoard } from '../../../board/assets/finishOnBoard.ts';
import { useCanvas } from '../../../board/canvas/CanvasContext.ts';
import type { SceneItem } from '../../../board/canvas/scene.ts';
import { finalNodeOf } from '../../../board/nodes/picture/finalPicture.ts';
import { addToast, Button, SegmentedControl } from '../../../ui/index.ts';
import { useIsStarting, whileStarting } from '../../kit/page/toolState.ts';
import {
  referencePicture,
  settingsPictureFor,
  sourceFailureText,
  sourceOfNode,
} from '../../kit/source/sourcePicture.ts';
import { FrameFields } from '../../pages/video/FrameFields.tsx';
import { ReferenceInputs } from '../../pages/video/ReferenceInputs.tsx';
import { teamScopeOf } from '../../run/teamScope.ts';
import type { DockPanelProps } from '../../tools/registry.ts';
import {
  mostAddedReferences,
  readVideoSettings,
  referenceVideoProblem,
  type VideoSettings,
} from '../../tools/video.ts';
import { NO_BUTTONS } from '../../tools/videoButtons.ts';
import type { DockSlot } from '../generateDock.ts';
import { runTool } from '../runTool.ts';
import styles from './Dock.module.css';
import { PictureDock, type PictureDockProps } from './PictureDock.tsx';

/**
 * Each name is used twice: 'orbit' is labelled by the text `buttons.orbit` and sent as the camera
 * id 'i-orbit'.
 */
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
  // Kept for the tool and not for a picture, so one start disables the camera buttons of every
  // picture.
  const isStarting = useIsStarting('video');
  // Team boards don't show the control for the mode, and `readVideoSettings` is told about the
  // team as well.
  const isTeam = teamScopeOf(boardId) !== null;
  // `whileStarting` encloses the whole work, including its asynchronous steps. The comma after
  // `Result` keeps the parser from reading the type parameter as a JSX tag.
  const prepare = <Result,>(work: () => Promise<Result>) => whileStarting('video', () => finishOnBoard(canvas, work));

  // Catches what the work throws, so the click handlers can drop the promise without an unhandled
  // rejection.
  async function prepareOrTell(work: () => Promise<void>): Promise<void> {
    try {
      await prepare(work);
    } catch (error) {
      console.warn('[ai] a picture for a video could not be prepared:', messageOf(error));
      addToast({ type: 'error', message: sourceFailureText(error) });
    }
  }

  async function start(item: SceneItem, camera: (typeof CAMERAS)[number]): Promise<void> {
    // Starts from no buttons at all, so the run gets only the camera move that was clicked. Being
    // spread last, it also wins over buttons in the stored choices.
    const buttons = { ...NO_BUTTONS, cameraId: `i-${camera}` };
    const wanted = readVideoSettings({ ...choices[item.id], buttons }, { isTeam, startFrame: item });
    // Without an end frame this stays null and nothing is awaited. Otherwise the picture is
    // prepared before `runTool`, so a failure here means that no run starts.
    const end = wanted.endAssetId && (await settingsPictureFor(wanted.endAssetId, boardId, 'video'));
    runTool(canvas, item, 'video', { ...wanted, endAssetId: end });
  }

  const showOptions: PictureDockProps['children'] = (item, chooseOnBoard) => {
    // A picture without choices gets the defaults, which are the mode 'frames', no end frame and
    // no references.
    const settings = readVideoSettings(choices[item.id] ?? {}, { isTeam });
    const { mode, endAssetId, referenceAssetIds } = settings;
    // The mode 'frames' has room for one end frame. The limit for references depends on the
    // settings, so it is asked for on each render.
    const isFull = mode === 'frames' ? endAssetId !== null : referenceAssetIds.length >= mostAddedReferences(settings);
    // Merges into the latest state instead of the rendered one, so two quick changes to a picture
    // both survive and the other pictures keep theirs.
    const change = (changes: Partial<VideoSettings>) =>
      setChoices((before) => ({ ...before, [item.id]: { ...before[item.id], ...changes } }));
    const fill = async (picture: BoardNode, slots: readonly DockSlot[]) => {
      // Runs from the inside out: the final node, its source, then the picture to use as a
      // reference. The choices change only after all three have succeeded, so a failure leaves
      // them as they were.
      const { assetId } = await referencePicture(await sourceOfNode(canvas, await finalNodeOf(canvas.board, picture)));
      // An end frame replaces the earlier one, while a reference is appended: ['sofa'] and a
      // chosen 'lamp' become ['sofa', 'lamp'].
      change(slots.includes('end') ? { endAssetId: assetId } : { referenceAssetIds: [...referenceAssetIds, assetId] });
    };
    // Switching to references also selects a tier whose model supports them, and switching back
    // clears the tier. The camera buttons stay disabled as long as `referenceVideoProblem` finds
    // something.
    return (
      <>
        {CAMERAS.map((name) => (
          <Button
            key={name}
            size="sm"
            disabled={isStarting || referenceVideoProblem(settings) !== null}
            onClick={() => void prepareOrTell(() => start(item, name))}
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
          {!isFull && (
            <Button
              size="sm"
              onClick={() =>
                chooseOnBoard({
                  open: [mode === 'frames' ? 'end' : 'reference'],
                  taken: referenceAssetIds,
                  // The chooser doesn't wait for the picture. Preparing it counts as starting, so
                  // no video can be started from the buttons in the meantime.
                  fill: (picture, slots) => void prepareOrTell(() => fill(picture, slots)),
                })
              }
            >
              {t('chooseOnBoard')}
            </Button>
          )}
        </div>
      </>
    );
  };

  return (
    <PictureDock {...props} tool="video" settingsOf={({ id }) => choices[id]}>
      {showOptions}
    </PictureDock>
  );
}
