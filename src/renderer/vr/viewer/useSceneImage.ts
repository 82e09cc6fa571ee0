import { type RefObject, useEffect, useRef, useState } from 'react';
import type { VrInitialView, VrSceneYawLimits } from '../../../shared/vr/model.ts';
import {
  VR_OPTION_SWAP_TRANSITION_MS,
  VR_VIEWER_SCENE_TRANSITION_FADE_MS,
} from '../../../shared/vr/vrProjectSchema.ts';
import { clampYawToLimits } from '../../../shared/vr/vrSceneYawLimits.ts';
import type { VrAssets } from './assets.tsx';
import { createPanoramaController, type PanoramaController } from './panorama/panoramaController.ts';
import { resolveVrSceneInitialView, type ViewerImage, type ViewerScene } from './viewerTour.ts';

let isWebGlSupported: boolean | undefined;

/**
 * The panorama library needs WebGL 2, which old browsers and computers without graphics acceleration lack. Checked only
 * once, because browsers discard the oldest context if there are too many.
 */
export function hasWebGl(): boolean {
  isWebGlSupported ??= Boolean(document.createElement('canvas').getContext('webgl2'));
  return isWebGlSupported;
}

/** Returns null until the panorama can be shown. */
export function usePanorama(
  container: RefObject<HTMLDivElement | null>,
  isSupported: boolean,
): PanoramaController | null {
  const [panorama, setPanorama] = useState<PanoramaController | null>(null);
  useEffect(() => {
    if (!container.current || !isSupported) return;
    const created = createPanoramaController(container.current);
    setPanorama(created);
    return () => created.destroy();
  }, [container, isSupported]);
  return panorama;
}

export interface SceneImageRequest {
  panorama: PanoramaController | null;
  assets: VrAssets;
  sceneId: string | null;
  scene: ViewerScene | undefined;
  image: ViewerImage | null;
  yawLimits: VrSceneYawLimits | null;
  /** Returns the view to start with. Null to use the scene's initial view. */
  startView: ((view: VrInitialView) => VrInitialView) | null;
  withMotion: boolean;
}

/**
 * Shows the panorama of a scene. Returns the id of the scene that is visible, so that the hotspots appear together with
 * their panorama.
 */
export function useSceneImage(request: SceneImageRequest) {
  const { panorama, assets, sceneId, scene, image, yawLimits, startView, withMotion } = request;
  const [shownId, setShownId] = useState<string | null>(null);
  const [hasFailed, setFailed] = useState(false);
  const [attempt, setAttempt] = useState(0);
  const shown = useRef<string | null>(null);
  const assetId = image?.assetId ?? null;
  const newest = useRef({ scene, yawLimits, startView, withMotion });
  newest.current = { scene, yawLimits, startView, withMotion };

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new attempt loads the same image again
  useEffect(() => {
    setFailed(false);
    const current = newest.current;
    if (!panorama || !sceneId || !assetId || !current.scene) {
      shown.current = null;
      setShownId(null);
      return;
    }
    const isOtherScene = shown.current !== sceneId;
    const stored = resolveVrSceneInitialView(current.scene);
    // The builder starts with the same view as visitors, although it can turn further.
    const initialView = { ...stored, yaw: clampYawToLimits(stored.yaw, current.scene.viewLimits.yaw) };
    const fade = isOtherScene ? VR_VIEWER_SCENE_TRANSITION_FADE_MS : VR_OPTION_SWAP_TRANSITION_MS;
    let isCurrent = true;
    if (isOtherScene) setShownId(null);

    async function show(on: PanoramaController, wanted: string): Promise<void> {
      const address = await assets.resolveAssetUrl({ assetId });
      try {
        if (!isCurrent) return;
        const isDone = await on.replaceSceneImage(address, {
          ...(isOtherScene && {
            view: current.startView?.(initialView) ?? initialView,
            ...(current.yawLimits && { yawLimits: current.yawLimits }),
          }),
          transitionMs: current.withMotion ? fade : 0,
        });
        if (!isDone || !isCurrent) return;
        shown.current = wanted;
        setShownId(wanted);
      } finally {
        assets.releaseAssetUrl(address);
      }
    }
    show(panorama, sceneId).catch((error: unknown) => {
      console.warn('[vr] a panorama could not be shown:', error);
      if (isCurrent) setFailed(true);
    });
    return () => {
      isCurrent = false;
    };
  }, [panorama, assets, sceneId, assetId, attempt]);

  useEffect(() => {
    if (yawLimits && shownId === sceneId) panorama?.setYawLimits(yawLimits);
  }, [panorama, yawLimits, shownId, sceneId]);

  return { shownId, hasFailed, retry: () => setAttempt((count) => count + 1) };
}
