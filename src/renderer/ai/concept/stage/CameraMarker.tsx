/** Shows the camera in the view from outside, with handles for its position and direction. */
import { useTranslation } from 'react-i18next';
import { GATE_ANGLE, poseOf } from '../room/camera.ts';
import type { Point3 } from '../room/roomShape.ts';
import { Handle } from './Handle.tsx';
import { type OverlayProps, pathOf, seenPoints } from './overlayPoints.ts';
import styles from './RoomStage.module.css';

const AHEAD = 1.1;
/**
 * Half of the angle in radians: dividing by 360 halves it and converts the degrees in one step.
 */
const HALF_ANGLE = (GATE_ANGLE * Math.PI) / 360;

export function CameraMarker({ scene, editor }: OverlayProps) {
  const { t } = useTranslation('common');
  const controls = editor.brief.cameraControls;
  const { position } = poseOf(controls);
  // Returns a point at the height of the camera, turned by `angle` in radians from its direction.
  const ahead = (angle: number, distance: number): Point3 => {
    const [dx, dz] = poseOf({ ...controls, yaw: controls.yaw + angle }).direction;
    return [position[0] + dx * distance, position[1], position[2] + dz * distance];
  };
  // The sides are longer than the middle line, so that the far edge of the cone crosses it exactly
  // at AHEAD, where the aiming handle sits.
  const reach = AHEAD / Math.cos(HALF_ANGLE);
  const cone = seenPoints(scene, [position, ahead(-HALF_ANGLE, reach), ahead(HALF_ANGLE, reach)]);

  // Each call creates one gesture id, which all changes from the returned handler share.
  const move = () => {
    const gesture = crypto.randomUUID();
    return (event: { clientX: number; clientY: number }) => {
      const ground = scene.groundAt(event, controls.height);
      if (!ground) return;
      // Read again for each event, because `controls` stays as it was when this handler was
      // created.
      const { cameraControls } = editor.current();
      editor.change({ cameraControls: { ...cameraControls, x: ground[0], z: ground[2] } }, gesture);
    };
  };
  const aim = () => {
    const gesture = crypto.randomUUID();
    return (event: { clientX: number; clientY: number }) => {
      const ground = scene.groundAt(event, controls.height);
      if (!ground) return;
      // Yaw 0 looks along negative z, and a pointer straight towards positive x gives a quarter
      // turn, π / 2.
      const yaw = Math.atan2(ground[0] - controls.x, controls.z - ground[2]);
      editor.change({ cameraControls: { ...editor.current().cameraControls, yaw } }, gesture);
    };
  };
  return (
    <>
      {cone.length === 3 && <polygon className={styles.cone} points={pathOf(cone)} />}
      <Handle
        kind="resize"
        label={t('conceptToImage.cameraWorkspace.target')}
        at={scene.project(ahead(0, AHEAD))}
        onDrag={aim}
      />
      <Handle kind="move" label={t('conceptToImage.cameraWorkspace.marker')} at={scene.project(position)} onDrag={move}>
        <path d="M-4 -2.5H2V2.5H-4ZM2 -0.8L4.5 -2.2V2.2L2 0.8" />
      </Handle>
    </>
  );
}
