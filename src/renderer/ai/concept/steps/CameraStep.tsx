/** The settings of the camera. It can also be moved directly in the room. */
import {
  ArrowDown,
  ArrowDownToLine,
  ArrowLeft,
  ArrowRight,
  ArrowUp,
  ArrowUpToLine,
  type LucideIcon,
} from 'lucide-react';
import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { Button, SegmentedControl } from '../../../ui/index.ts';
import { SettingSection, SettingSlider } from '../../kit/page/SettingFields.tsx';
import { spaceOf } from '../brief/conceptBrief.ts';
import { type CameraControls, type CameraMove, cameraHeights, firstCamera } from '../room/camera.ts';
import { ASPECT_PRESETS } from '../room/capture.ts';
import { walk } from '../stage/useStageKeys.ts';
import type { ConceptEditor } from '../useConceptEditor.ts';
import styles from './Steps.module.css';

/**
 * Shows the camera settings and writes them to the brief. The sliders and the buttons for fixed
 * positions merge their values into the controls of the last render through `edit`. The pad calls
 * `walk` instead, which reads the brief again at each step, so the steps of a held button add up.
 * `MoveKey` owns the timer that repeats these steps. The order of this list is the order of the
 * buttons in the pad.
 */
const MOVES = [
  ['up', ArrowUpToLine, { up: 1 }],
  ['forward', ArrowUp, { forward: 1 }],
  ['down', ArrowDownToLine, { up: -1 }],
  ['left', ArrowLeft, { right: -1 }],
  ['back', ArrowDown, { forward: -1 }],
  ['right', ArrowRight, { right: 1 }],
] as const satisfies readonly (readonly [string, LucideIcon, CameraMove])[];
/**
 * Together with the interval below, a held button moves the camera by about one step length of the
 * space per second: 1000 / 60 × 0.06 = 1.
 */
const STEP_M = 0.06;
const REPEAT_MS = 60;
/**
 * The brief stores the yaw in radians and the slider shows degrees, so 60 on the slider is stored
 * as about 1.05.
 */
const DEGREES = 180 / Math.PI;

export function CameraStep({ editor }: { editor: ConceptEditor }) {
  const { t } = useTranslation('common');
  const { brief, change } = editor;
  const { cameraControls, aspectPresetId } = brief;
  const [lowest, highest] = cameraHeights(spaceOf(brief));
  // The limit in degrees to either side of 0.
  const widest = brief.domain === 'interior' ? 60 : 120;
  // The gesture name contains the changed fields: the height slider gives 'camera height', and the
  // button for centring gives 'camera x,yaw'. Different controls therefore have different names.
  const edit = (changes: Partial<CameraControls>) =>
    change({ cameraControls: { ...cameraControls, ...changes } }, `camera ${Object.keys(changes)}`);
  return (
    <>
      <SettingSection title={t('conceptToImage.cameraWorkspace.aspect')}>
        <SegmentedControl
          fullWidth
          size="xs"
          aria-label={t('conceptToImage.cameraWorkspace.aspect')}
          value={aspectPresetId}
          onChange={(next) => change({ aspectPresetId: next })}
          data={ASPECT_PRESETS.map(({ id, label }) => ({ value: id, label }))}
        />
      </SettingSection>
      <SettingSection title={t('conceptToImage.cameraWorkspace.move')}>
        <fieldset className={styles.pad} aria-label={t('conceptToImage.cameraWorkspace.move')}>
          {MOVES.map(([direction, Icon, move]) => (
            <MoveKey
              key={direction}
              icon={Icon}
              label={t(`conceptToImage.cameraWorkspace.move_${direction}`)}
              onMove={() => walk(editor, move, STEP_M)}
            />
          ))}
        </fieldset>
        <SettingSlider
          label={t('conceptToImage.cameraWorkspace.height')}
          shown={`${cameraControls.height.toFixed(2)} m`}
          value={cameraControls.height}
          min={lowest}
          max={highest}
          step={0.05}
          onChange={(height) => edit({ height })}
        />
        <SettingSlider
          label={t('conceptToImage.cameraWorkspace.yaw')}
          shown={`${Math.round(cameraControls.yaw * DEGREES)}°`}
          value={cameraControls.yaw * DEGREES}
          min={-widest}
          max={widest}
          step={1}
          startPointValue={0}
          onReset={() => edit({ yaw: 0 })}
          onChange={(degrees) => edit({ yaw: degrees / DEGREES })}
        />
        <Button size="sm" onClick={() => edit({ x: 0, yaw: 0 })}>
          {t('conceptToImage.cameraWorkspace.center')}
        </Button>
        {brief.domain === 'architecture' && (
          <Button size="sm" onClick={() => edit(firstCamera(spaceOf(brief)))}>
            {t('conceptToImage.cameraWorkspace.corner')}
          </Button>
        )}
        <p className={styles.hint}>{t('conceptToImage.cameraWorkspace.hint')}</p>
      </SettingSection>
    </>
  );
}

/** Keeps moving the camera while the button is pressed. */
function MoveKey({ icon: Icon, label, onMove }: { icon: LucideIcon; label: string; onMove: () => void }) {
  // The interval outlives the render in which it was started. The ref lets it call the `onMove` of
  // the last render, which has the newest editor.
  const newest = useRef(onMove);
  newest.current = onMove;
  const timer = useRef<ReturnType<typeof setInterval>>(undefined);
  const stop = () => clearInterval(timer.current);
  // If the button disappears while it is pressed, the interval would otherwise go on moving the
  // camera.
  useEffect(() => () => clearInterval(timer.current), []);
  return (
    <button
      type="button"
      title={label}
      aria-label={label}
      onPointerDown={(event) => {
        if (event.button !== 0) return;
        // With the capture, letting go outside the button also ends in `onLostPointerCapture`,
        // which stops the timer.
        event.currentTarget.setPointerCapture(event.pointerId);
        // The first step comes at once, so that a press shorter than the interval also moves the
        // camera.
        newest.current();
        // A second press, for example with another finger, would overwrite the timer, and the
        // first interval could no longer be stopped.
        stop();
        timer.current = setInterval(() => newest.current(), REPEAT_MS);
      }}
      onLostPointerCapture={stop}
      // A click with `detail` 0 comes from the keyboard, which causes no pointer events.
      onClick={({ detail }) => detail === 0 && onMove()}
    >
      <Icon size={16} strokeWidth={1.6} aria-hidden />
      <span>{label}</span>
    </button>
  );
}
