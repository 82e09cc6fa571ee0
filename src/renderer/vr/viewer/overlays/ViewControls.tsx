/*
 * Draws the row of round-the-view buttons: turning, zooming, rotation, sound and fullscreen. Turn
 * and zoom go straight to the panorama controller, while rotation, mute and fullscreen are only
 * reported to the parent, which holds their state and passes it back as props.
 */
import {
  ChevronLeft,
  ChevronRight,
  type LucideIcon,
  Maximize,
  Minus,
  Plus,
  RotateCw,
  Volume2,
  VolumeX,
} from 'lucide-react';
import type { CSSProperties } from 'react';
import type { VrControlsDesign } from '../../../../shared/vr/model.ts';
import type { PanoramaController } from '../panorama/panoramaController.ts';
import type { ViewerTexts } from '../viewerTexts.ts';
import styles from './ViewControls.module.css';

export interface ViewControlsProps {
  panorama: PanoramaController;
  design: VrControlsDesign;
  texts: ViewerTexts;
  isRotating: boolean;
  onRotate: () => void;
  /** Null if fullscreen is disabled in this tour, or not supported by the browser. */
  onFullscreen: (() => void) | null;
  /** Null if the scene has no sound. */
  sound: { isMuted: boolean; onMute: (isMuted: boolean) => void } | null;
  /**
   * Covers turning, zooming and the rotation button together. Sound and fullscreen depend on their
   * own props and can appear without these.
   */
  showMoves: boolean;
}

/**
 * 30 degrees for each click, so twelve clicks make a full circle. A negative yaw turns to the
 * left.
 */
const TURN = Math.PI / 6;

export function ViewControls(props: ViewControlsProps) {
  const { panorama, design, texts, isRotating, onRotate, onFullscreen, sound, showMoves } = props;
  // Without `pressed`, the aria-pressed attribute is left out and the button isn't announced as a
  // toggle. Only rotation passes it; the sound button instead changes its icon and its label,
  // which names what the next click does.
  const button = (Icon: LucideIcon, label: string, run: () => void, pressed?: boolean) => (
    <button type="button" aria-label={label} title={label} aria-pressed={pressed} onClick={run}>
      <Icon size={18 * design.iconScale} strokeWidth={1.8} aria-hidden />
    </button>
  );
  const looks = { '--button-scale': design.buttonScale, '--icon-color': design.iconColor } as CSSProperties;
  return (
    <div className={styles.controls} style={looks}>
      {showMoves && (
        <>
          {button(ChevronLeft, texts.turnLeft, () => panorama.turnBy({ yaw: -TURN }))}
          {button(ChevronRight, texts.turnRight, () => panorama.turnBy({ yaw: TURN }))}
          <span className={styles.zoom}>
            {button(Plus, texts.zoomIn, () => panorama.zoomBy(1))}
            {button(Minus, texts.zoomOut, () => panorama.zoomBy(-1))}
          </span>
          {button(RotateCw, texts.rotate, onRotate, isRotating)}
        </>
      )}
      {sound &&
        button(sound.isMuted ? VolumeX : Volume2, sound.isMuted ? texts.soundOn : texts.soundOff, () =>
          sound.onMute(!sound.isMuted),
        )}
      {onFullscreen && button(Maximize, texts.fullscreen, onFullscreen)}
    </div>
  );
}
