/**
 * Shows a panorama on a sphere, controls the view, and positions page elements in it. Angles are in radians, as tours
 * store them: yaw grows to the right, pitch grows downwards.
 */
import { EquirectangularAdapter, Viewer } from '@photo-sphere-viewer/core';
import '@photo-sphere-viewer/core/index.css';
import { codedError } from '../../../../shared/errors/codedError.ts';
import { VR_VIEWER_MAX_FOV_RADIANS } from '../../../../shared/vr/constants/vrViewerConstants.ts';
import type { VrInitialView, VrSceneYawLimits } from '../../../../shared/vr/model.ts';
import { clampYawToLimits, normalizeYawRadians } from '../../../../shared/vr/vrSceneYawLimits.ts';
import { addNadirPatch, type NadirPatch } from './nadirPatch.ts';

export interface ViewAngles {
  yaw: number;
  pitch: number;
}

export interface ReplaceImageOptions {
  /** The initial view. Without it, the current view stays. */
  view?: VrInitialView;
  yawLimits?: VrSceneYawLimits;
  /** The duration of the cross-fade from the previous image, in milliseconds. */
  transitionMs?: number;
}

export interface TrackedHotspot {
  moveTo(coords: ViewAngles): void;
  remove(): void;
}

export interface PanoramaController {
  /** Returns false if another image was requested in the meantime. */
  replaceSceneImage(address: string, options?: ReplaceImageOptions): Promise<boolean>;
  setYawLimits(limits: VrSceneYawLimits | null): void;
  view(): VrInitialView;
  /** Resolves when the view has arrived, or when another movement has interrupted it. */
  lookTo(target: Partial<VrInitialView>, transitionMs: number): Promise<void>;
  zoomBy(share: number): void;
  /** Pass `isRepeated` for the key events that follow while a key is held down. */
  turnBy(angles: Partial<ViewAngles>, options?: { isRepeated?: boolean }): void;
  /** In radians per second; 0 stops the rotation. It pauses after the visitor has turned the view. */
  setAutorotate(speed: number): void;
  /** Covers the floor below the camera with an image, or removes it if the address is null. */
  setNadirPatch(address: string | null): void;
  /** Returns null if the point is outside of the panorama. */
  screenToViewCoordinates(point: { clientX: number; clientY: number }): ViewAngles | null;
  createTrackedHotspot(element: HTMLElement, coords: ViewAngles): TrackedHotspot;
  onView(listener: (view: VrInitialView) => void): () => void;
  destroy(): void;
}

interface Tracked {
  element: HTMLElement;
  coords: ViewAngles;
  offscreen: boolean;
  restoreVisibility: string;
}

const DEGREES = 180 / Math.PI;
const MIN_FOV_DEGREES = 30;
const MAX_FOV_DEGREES = VR_VIEWER_MAX_FOV_RADIANS * DEGREES;
const ZOOM_STEP = 18;
/** How long the automatic rotation pauses after the visitor has touched the view. */
const AUTOROTATE_PAUSE_MS = 4_000;
const TURN_MS = 220;
/** The share of a turn for each repeated key event. There are about 30 per second. */
const REPEATED_TURN = 0.13;
/** If the library does not report the end of an animation, it counts as finished after this additional time. */
const LATE_MS = 50;

export function createPanoramaController(container: HTMLElement): PanoramaController {
  const viewer = new Viewer({
    container,
    // Ignores the XMP data of images: it often says wrongly that an image covers only a part of the sphere.
    adapter: EquirectangularAdapter.withConfig({ useXmpData: false }),
    navbar: false,
    minFov: MIN_FOV_DEGREES,
    maxFov: MAX_FOV_DEGREES,
    moveInertia: true,
    mousewheel: true,
    keyboard: false,
    canvasBackground: 'transparent',
    loadingImg: undefined,
    loadingTxt: '',
  });
  const tracked = new Set<Tracked>();
  const listeners = new Set<(view: VrInitialView) => void>();
  let yawLimits: VrSceneYawLimits | null = null;
  let autorotateSpeed = 0;
  let lastTouched = Number.NEGATIVE_INFINITY;
  let turning: { cancel(): void } | null = null;
  /** Where the running `turnBy` ends. */
  let turnGoal: ViewAngles | null = null;
  let isShown = false;
  let patch: NadirPatch | null = null;

  const view = (): VrInitialView => {
    const { yaw, pitch } = viewer.getPosition();
    const fov = viewer.dataHelper.zoomLevelToFov(viewer.getZoomLevel()) / DEGREES;
    return { yaw: normalizeYawRadians(yaw), pitch: -pitch, fov };
  };
  const zoomLevelOf = (fov: number) => {
    const degrees = Math.min(MAX_FOV_DEGREES, Math.max(MIN_FOV_DEGREES, fov * DEGREES));
    return viewer.dataHelper.fovToZoomLevel(degrees);
  };
  const positionOf = ({ yaw, pitch }: ViewAngles) => ({ yaw: clampYawToLimits(yaw, yawLimits), pitch: -pitch });

  function evaluate(hotspot: Tracked): void {
    const { yaw, pitch } = hotspot.coords;
    const vector = viewer.dataHelper.sphericalCoordsToVector3({ yaw, pitch: -pitch });
    const isVisible = vector.dot(viewer.state.direction) > 0;
    const { x, y } = isVisible ? viewer.dataHelper.vector3ToViewerCoords(vector) : { x: 0, y: 0 };
    const { width, height } = viewer.state.size;
    const margin = 200;
    const isNear = isVisible && x > -margin && y > -margin && x < width + margin && y < height + margin;
    setHotspotOffscreen(hotspot, !isNear);
    if (isNear) hotspot.element.style.transform = `translate(${x.toFixed(1)}px, ${y.toFixed(1)}px)`;
  }

  function refresh(): void {
    if (!isShown) return;
    for (const hotspot of tracked) evaluate(hotspot);
    if (listeners.size === 0) return;
    const current = view();
    for (const listener of listeners) listener(current);
  }

  viewer.addEventListener('render', refresh);
  viewer.addEventListener('before-rotate', (event) => {
    event.position = { ...event.position, yaw: clampYawToLimits(event.position.yaw, yawLimits) };
  });
  // Movement by inertia does not fire the event above.
  viewer.addEventListener('position-updated', ({ position }) => {
    const yaw = clampYawToLimits(position.yaw, yawLimits);
    if (Math.abs(normalizeYawRadians(yaw - position.yaw)) > 1e-4) viewer.rotate({ yaw, pitch: position.pitch });
  });
  viewer.addEventListener('before-render', ({ elapsed }) => {
    if (!autorotateSpeed || !isShown || turning || performance.now() - lastTouched < AUTOROTATE_PAUSE_MS) return;
    const { yaw, pitch } = viewer.getPosition();
    const next = yaw + (autorotateSpeed * Math.min(elapsed, 100)) / 1000;
    // At a yaw limit, the rotation changes its direction.
    if (yawLimits?.enabled && clampYawToLimits(next, yawLimits) !== normalizeYawRadians(next)) autorotateSpeed *= -1;
    else viewer.rotate({ yaw: next, pitch });
  });
  const touch = () => {
    lastTouched = performance.now();
    turning?.cancel();
  };
  container.addEventListener('pointerdown', touch);
  container.addEventListener('wheel', touch, { passive: true });

  return {
    view,

    async replaceSceneImage(address, { view: next, yawLimits: limits, transitionMs = 0 } = {}) {
      if (!address) throw codedError('equirect_image_url_required');
      turning?.cancel();
      if (limits) yawLimits = limits;
      const start = next && { position: positionOf(next), zoom: zoomLevelOf(next.fov) };
      const isDone = await viewer.setPanorama(address, {
        ...start,
        showLoader: false,
        transition: transitionMs > 0 && isShown ? { speed: transitionMs, effect: 'fade', rotation: false } : false,
      });
      if (isDone) {
        isShown = true;
        viewer.needsUpdate();
        refresh();
      }
      return isDone;
    },

    setYawLimits(limits) {
      yawLimits = limits;
      if (isShown && limits?.enabled) viewer.rotate(viewer.getPosition());
    },

    async lookTo(target, transitionMs) {
      turning?.cancel();
      if (!isShown) return;
      const current = view();
      const goal = { ...current, ...target };
      const place = { ...positionOf(goal), zoom: zoomLevelOf(goal.fov) };
      if (transitionMs <= 0) {
        viewer.rotate(place);
        viewer.zoom(place.zoom);
        return;
      }
      const animation = viewer.animate({ ...place, speed: transitionMs });
      await new Promise<void>((resolve) => {
        const timer = setTimeout(() => end(), transitionMs + LATE_MS);
        const end = () => {
          clearTimeout(timer);
          if (turning === running) turning = null;
          resolve();
        };
        const running = {
          cancel() {
            animation.cancel();
            end();
          },
        };
        turning = running;
        void animation.then(end);
      });
    },

    zoomBy(share) {
      touch();
      viewer.zoom(viewer.getZoomLevel() + share * ZOOM_STEP);
    },

    turnBy({ yaw = 0, pitch = 0 }, { isRepeated = false } = {}) {
      // Continue from the end of a running turn. Otherwise, three quick clicks would turn the view only once.
      const start = turnGoal ?? view();
      touch();
      // Not animated: the next event of a held key would cancel the animation before the view has moved.
      const share = isRepeated ? REPEATED_TURN : 1;
      const goal = { yaw: start.yaw + yaw * share, pitch: start.pitch + pitch * share };
      turnGoal = goal;
      void this.lookTo(goal, isRepeated ? 0 : TURN_MS).then(() => {
        if (turnGoal === goal) turnGoal = null;
      });
    },

    setNadirPatch(address) {
      patch?.remove();
      patch = address ? addNadirPatch(viewer, address) : null;
    },

    setAutorotate(speed) {
      autorotateSpeed = speed;
    },

    screenToViewCoordinates({ clientX, clientY }) {
      if (!isShown) return null;
      const { left, top } = container.getBoundingClientRect();
      const angles = viewer.dataHelper.viewerCoordsToSphericalCoords({ x: clientX - left, y: clientY - top });
      if (!angles || !Number.isFinite(angles.yaw) || !Number.isFinite(angles.pitch)) return null;
      return { yaw: normalizeYawRadians(angles.yaw), pitch: -angles.pitch };
    },

    createTrackedHotspot(element, coords) {
      const hotspot: Tracked = { element, coords, offscreen: false, restoreVisibility: '' };
      tracked.add(hotspot);
      if (isShown) evaluate(hotspot);
      else setHotspotOffscreen(hotspot, true);
      return {
        moveTo(next) {
          hotspot.coords = next;
          if (isShown) evaluate(hotspot);
        },
        remove() {
          tracked.delete(hotspot);
        },
      };
    },

    onView(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },

    destroy() {
      turning?.cancel();
      patch?.remove();
      tracked.clear();
      listeners.clear();
      container.removeEventListener('pointerdown', touch);
      container.removeEventListener('wheel', touch);
      viewer.destroy();
    },
  };
}

function setHotspotOffscreen(hotspot: Tracked, offscreen: boolean): void {
  if (hotspot.offscreen === offscreen) return;
  const { element } = hotspot;
  hotspot.offscreen = offscreen;
  if (offscreen) {
    hotspot.restoreVisibility = element.style.visibility;
    element.style.visibility = 'hidden';
    element.dataset.vrOffscreen = 'true';
  } else {
    element.style.visibility = hotspot.restoreVisibility;
    hotspot.restoreVisibility = '';
    delete element.dataset.vrOffscreen;
  }
}
