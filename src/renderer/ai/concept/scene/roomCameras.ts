/** The camera that captures the picture, and a second one that shows the room or building from outside. */
import { PerspectiveCamera } from 'three';
import { OrbitControls } from 'three/addons/controls/OrbitControls.js';
import type { Size } from '../../../../shared/board/model.ts';
import { type CameraControls, firstCamera, GATE_ANGLE, poseOf } from '../room/camera.ts';
import { cropGateOf } from '../room/capture.ts';
import type { Space } from '../room/roomShape.ts';

export type RoomView = 'camera' | 'around' | 'plan';

const AROUND_ANGLE = 32;
const PLAN_ANGLE = 8;
/** In meters, so little that nobody sees it. */
const STEP_FORWARD = 0.01;

export function createRoomCameras(surface: HTMLCanvasElement, onChange: () => void) {
  const inside = new PerspectiveCamera(GATE_ANGLE, 1, 0.05, 100);
  const outside = new PerspectiveCamera(AROUND_ANGLE, 1, 0.5, 3000);
  const orbit = new OrbitControls(outside, surface);
  orbit.enablePan = false;
  orbit.maxPolarAngle = Math.PI * 0.49;
  orbit.addEventListener('change', onChange);
  let view: RoomView = 'around';
  let size: Size = { width: 1, height: 1 };
  let space: Space | null = null;

  /** Moves the second camera so that the whole room is visible. */
  function lookFromOutside(): void {
    if (!space) return;
    const { widthM, heightM, from, to } = shownPart(space, view);
    const [deep, middle] = [to - from, (from + to) / 2];
    orbit.target.set(0, view === 'plan' ? 0 : heightM * 0.42, middle);
    outside.fov = view === 'plan' ? PLAN_ANGLE : AROUND_ANGLE;
    orbit.enableRotate = view === 'around';
    const reach = Math.tan((outside.fov * Math.PI) / 360);
    const radius = Math.hypot(widthM, deep, heightM) / 2;
    if (view === 'plan') {
      const away = Math.max(deep / 2 / reach, widthM / 2 / (reach * outside.aspect)) * 1.16 + heightM;
      // The camera is slightly tilted. Exactly from above, the controls could not determine which way is up.
      outside.position.set(0, away, middle + 0.001);
    } else {
      const away = (radius * (space.domain === 'interior' ? 0.94 : 1.1)) / (reach * Math.min(1, outside.aspect));
      outside.position.set(0.42, 0.62, 1).normalize().multiplyScalar(away).add(orbit.target);
    }
    orbit.minDistance = radius;
    orbit.maxDistance = radius * (view === 'plan' ? 40 : 8);
    outside.updateProjectionMatrix();
    orbit.update();
    onChange();
  }

  function frame(next: Size): void {
    const { fullGateSize, offsetX, offsetY } = cropGateOf(next, space?.domain ?? 'interior');
    inside.setViewOffset(fullGateSize, fullGateSize, offsetX, offsetY, next.width, next.height);
    outside.aspect = next.width / next.height;
    outside.updateProjectionMatrix();
  }

  return {
    inside,
    view: () => view,
    current: () => (view === 'camera' ? inside : outside),

    setSpace(next: Space): void {
      const isResized = JSON.stringify(space) !== JSON.stringify(next);
      space = next;
      if (!isResized) return;
      // With a range up to the horizon, the depth buffer would be too imprecise for a room.
      [inside.near, inside.far] = next.domain === 'interior' ? [0.05, 100] : [0.5, 5000];
      frame(size);
      lookFromOutside();
    },

    setControls(controls: CameraControls): void {
      const {
        position: [x, y, z],
        direction: [dx, dz],
      } = poseOf(controls);
      // The floor and the walls can end exactly beside the camera. Some computers would then draw them over the furniture.
      inside.position.set(x + STEP_FORWARD * dx, y, z + STEP_FORWARD * dz);
      inside.lookAt(x + dx, y, z + dz);
    },

    setView(next: RoomView): void {
      const isChanged = view !== next;
      view = next;
      orbit.enabled = next !== 'camera';
      if (isChanged && next !== 'camera') lookFromOutside();
    },

    resize(next: Size): void {
      const isFirst = size.width === 1;
      size = next;
      frame(next);
      if (isFirst || view === 'plan') lookFromOutside();
    },

    /** Temporarily changes the size for a capture, and restores the view on the screen afterwards. */
    withSize(captured: Size, capture: () => void): void {
      frame(captured);
      capture();
      frame(size);
    },

    dispose: () => orbit.dispose(),
  };
}

/** Returns the part of the scene that is visible from outside. The floor plan also shows the camera. */
function shownPart(space: Space, view: RoomView) {
  const { widthM, depthM, heightM, domain } = space;
  if (domain === 'interior') return { widthM, heightM, from: 0, to: depthM };
  if (view !== 'plan') return { widthM: widthM * 1.3, heightM, from: -depthM, to: 0 };
  const { x, z } = firstCamera(space);
  return { widthM: 2 * Math.max(widthM, Math.abs(x)) + 2, heightM, from: -depthM, to: z };
}
