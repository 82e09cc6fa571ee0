/**
 * The viewer of a tour, as visitors see it. It does not depend on the desktop program: the builder, exported tours and
 * published pages pass in a tour and a way to load its files.
 */
import { type KeyboardEvent, type MouseEvent, type PointerEvent, useEffect, useRef, useState } from 'react';
import { memberOf } from '../../../shared/records/memberOf.ts';
import type {
  VrAssetRef,
  VrIndividualHotspot,
  VrInfoHotspot,
  VrLinkHotspot,
  VrOverlayKey,
  VrOverlayPosition,
} from '../../../shared/vr/model.ts';
import {
  resolveVrProjectStartSceneId,
  VR_VIEWER_FONT_FAMILY_PRESETS,
  VR_VIEWER_INTRO_ANIMATION_DURATION_MS,
  VR_VIEWER_INTRO_ANIMATION_START_PITCH_RADIANS,
  VR_VIEWER_INTRO_ANIMATION_YAW_OFFSET_RADIANS,
  VR_VIEWER_SCENE_TRANSITION_ZOOM_FACTOR,
  VR_VIEWER_SCENE_TRANSITION_ZOOM_OUT_MS,
} from '../../../shared/vr/vrProjectSchema.ts';
import { VR_TEXTS } from '../../../shared/vr/vrTexts.ts';
import { followWorkArea } from '../../ui/workArea.ts';
import { useVrAssetUrl, type VrAssets, VrAssetsProvider } from './assets.tsx';
import { type HotspotEditing, SceneHotspots } from './hotspots/SceneHotspots.tsx';
import { InfoWindow } from './overlays/InfoWindow.tsx';
import { LeadForm, type SubmitLead } from './overlays/LeadForm.tsx';
import { ViewerOverlays } from './overlays/ViewerOverlays.tsx';
import type { PanoramaController, ViewAngles } from './panorama/panoramaController.ts';
import { SceneSound } from './SceneSound.tsx';
import styles from './TourViewer.module.css';
import { hasWebGl, usePanorama, useSceneImage } from './useSceneImage.ts';
import { VIEWER_TEXTS, type ViewerLanguage } from './viewerTexts.ts';
import {
  type OptionChoice,
  resolveSceneImage,
  resolveVrSceneInitialView,
  type ViewerTour,
  withoutBlankTexts,
} from './viewerTour.ts';

export interface TourViewerProps {
  tour: ViewerTour;
  assets: VrAssets;
  language: ViewerLanguage;
  /** The scene to show. Without it, the viewer begins at the tour's start scene and handles the navigation itself. */
  sceneId?: string | null;
  onSceneChange?: (sceneId: string) => void;
  /** Sends the lead form. Without it, the form is hidden. */
  submitLead?: SubmitLead;
  /** Called when the visitor tries to load a panorama again. */
  onRetry?: () => void;
  editing?: ViewerEditing;
}

/** Used by the builder: everything in the viewer can then be selected and moved. */
export interface ViewerEditing extends HotspotEditing {
  isPlacing: boolean;
  onPanoramaPress(coords: ViewAngles): void;
  onOverlayMove(key: VrOverlayKey, position: VrOverlayPosition): void;
  /** Receives the controller while the panorama of the scene is visible, and otherwise null. */
  onPanorama(panorama: PanoramaController | null): void;
}

const CLICK_THRESHOLD_PX = 5;
const KEY_TURNS: Readonly<Record<string, Partial<ViewAngles>>> = {
  ArrowLeft: { yaw: -0.3 },
  ArrowRight: { yaw: 0.3 },
  ArrowUp: { pitch: -0.2 },
  ArrowDown: { pitch: 0.2 },
};

export function TourViewer(props: TourViewerProps) {
  const { tour, assets, language, onSceneChange, submitLead, onRetry, editing } = props;
  const texts = VIEWER_TEXTS[language];
  const { viewer } = tour.settings;
  const leadForm = withoutBlankTexts(tour.formConfig, VR_TEXTS[language].leadForm);
  const stage = useRef<HTMLDivElement>(null);
  const container = useRef<HTMLDivElement>(null);
  const [isSupported] = useState(hasWebGl);
  const panorama = usePanorama(container, isSupported);
  const [ownSceneId, setOwnSceneId] = useState(() => resolveVrProjectStartSceneId(tour));
  const sceneId = props.sceneId === undefined ? ownSceneId : props.sceneId;
  const scene = sceneId === null ? undefined : memberOf(tour.scenes, sceneId);
  const [choice, setChoice] = useState<OptionChoice>({ groupSetId: null, toggleSetIds: [] });
  const [sceneOption, setSceneOption] = useState<{ sceneId: string; optionId: string } | null>(null);
  const [info, setInfo] = useState<VrInfoHotspot | null>(null);
  const [isLeadOpen, setLeadOpen] = useState(false);
  const [isMuted, setMuted] = useState(false);
  const [hasStarted, setStarted] = useState(editing !== undefined || !viewer.startPageEnabled);
  const pressed = useRef<{ x: number; y: number } | null>(null);
  const hasPlayedIntro = useRef(editing !== undefined || !viewer.introAnimation || prefersLessMotion());

  const activeOptionId = sceneOption?.sceneId === sceneId ? sceneOption.optionId : null;
  const optionImage = scene?.individualOptions.find(({ id }) => id === activeOptionId)?.image;
  const image = optionImage ?? (scene ? resolveSceneImage(scene, tour.globalOptionSets, choice) : null);
  const { shownId, hasFailed, retry } = useSceneImage({
    panorama,
    assets,
    sceneId,
    scene,
    image,
    // The builder can turn freely. Otherwise, its user could never widen the limits.
    yawLimits: editing ? null : (scene?.viewLimits.yaw ?? null),
    startView: hasPlayedIntro.current
      ? null
      : (view) => ({
          ...view,
          yaw: view.yaw + VR_VIEWER_INTRO_ANIMATION_YAW_OFFSET_RADIANS,
          pitch: view.pitch + VR_VIEWER_INTRO_ANIMATION_START_PITCH_RADIANS,
        }),
    withMotion: !prefersLessMotion(),
  });

  const isEditing = editing !== undefined;
  useEffect(() => {
    const { current } = container;
    // The builder is a work area of its own.
    return current && !isEditing ? followWorkArea(current) : undefined;
  }, [isEditing]);

  /** While the next panorama is loading, the previous one is still visible. Its angles mean nothing in this scene. */
  const isSceneShown = shownId === sceneId;
  const onPanorama = editing?.onPanorama;
  useEffect(() => {
    onPanorama?.(isSceneShown ? panorama : null);
    return () => onPanorama?.(null);
  }, [panorama, isSceneShown, onPanorama]);
  useEffect(() => {
    if (!panorama || !scene || !shownId || !hasStarted || hasPlayedIntro.current) return;
    hasPlayedIntro.current = true;
    void panorama.lookTo(resolveVrSceneInitialView(scene), VR_VIEWER_INTRO_ANIMATION_DURATION_MS);
  }, [panorama, scene, shownId, hasStarted]);

  /** Counts the chosen scenes. A click during the zoom to a hotspot replaces the scene that it leads to. */
  const latestChoice = useRef(0);
  const openScene = (id: string) => {
    latestChoice.current += 1;
    setInfo(null);
    setOwnSceneId(id);
    onSceneChange?.(id);
  };
  const follow = async ({ target, yaw, pitch }: VrLinkHotspot) => {
    if (target === null || !memberOf(tour.scenes, target)) return;
    latestChoice.current += 1;
    const own = latestChoice.current;
    if (panorama && !editing && !prefersLessMotion()) {
      const fov = panorama.view().fov * VR_VIEWER_SCENE_TRANSITION_ZOOM_FACTOR;
      await panorama.lookTo({ yaw, pitch: pitch / 2, fov }, VR_VIEWER_SCENE_TRANSITION_ZOOM_OUT_MS);
      if (own !== latestChoice.current) return;
    }
    openScene(target);
  };
  const switchOption = ({ individualOptionId }: VrIndividualHotspot) => {
    if (!sceneId || !individualOptionId) return;
    setSceneOption(activeOptionId === individualOptionId ? null : { sceneId, optionId: individualOptionId });
  };

  const toggleFullscreen = () => {
    if (document.fullscreenElement) void document.exitFullscreen();
    else void stage.current?.requestFullscreen();
  };

  const press = (event: MouseEvent) => {
    const start = pressed.current;
    const isDrag = !start || Math.hypot(event.clientX - start.x, event.clientY - start.y) > CLICK_THRESHOLD_PX;
    if (isDrag || !editing || !isSceneShown) return;
    const coords = panorama?.screenToViewCoordinates(event);
    if (coords) editing.onPanoramaPress(coords);
  };
  const turnByKey = (event: KeyboardEvent) => {
    if (event.target !== event.currentTarget || event.ctrlKey || event.metaKey || event.altKey) return;
    const turn = KEY_TURNS[event.key];
    if (event.key === 'Enter' && editing?.isPlacing && panorama) {
      if (isSceneShown) editing.onPanoramaPress(panorama.view());
    } else if (turn) panorama?.turnBy(turn, { isRepeated: event.repeat });
    else if (event.key === '+' || event.key === '=') panorama?.zoomBy(1);
    else if (event.key === '-') panorama?.zoomBy(-1);
    else return;
    event.preventDefault();
  };

  /** The sound of the scene would drown the voices in a video. */
  const isSoundMuted = isMuted || info?.mediaType === 'video';
  const fontFamily = VR_VIEWER_FONT_FAMILY_PRESETS.find(({ key }) => key === viewer.design.fontFamily)?.stack;
  const problem = !scene ? texts.noScenes : hasFailed ? texts.imageFailed : image ? null : texts.noImage;
  const message = isSupported ? problem : texts.noWebGl;
  return (
    <VrAssetsProvider assets={assets}>
      <div ref={stage} className={styles.viewer} style={{ fontFamily }} data-placing={editing?.isPlacing || undefined}>
        {/* biome-ignore lint/a11y/useSemanticElements: HTML has no element for a panorama */}
        <div
          ref={container}
          className={styles.panorama}
          role="group"
          // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys turn the view
          tabIndex={0}
          aria-label={scene?.name ?? texts.scene}
          data-shown={shownId ?? undefined}
          data-entry={editing ? true : undefined}
          // Hides the previous scene while a message is shown.
          style={{ visibility: message ? 'hidden' : undefined }}
          onPointerDown={(event: PointerEvent) => {
            pressed.current = { x: event.clientX, y: event.clientY };
            // The panorama library stops the browser from doing this. Otherwise the last field or button keeps the keyboard.
            container.current?.focus({ preventScroll: true, focusVisible: false });
          }}
          onClick={press}
          onKeyDown={turnByKey}
        />
        {panorama && scene && isSceneShown && hasStarted && (
          <div className={styles.hotspots}>
            <NadirPatch panorama={panorama} asset={scene.nadirPatch} />
            <SceneHotspots
              panorama={panorama}
              tour={tour}
              scene={scene}
              choice={choice}
              activeOptionId={activeOptionId}
              goToText={texts.goTo}
              onFollow={(hotspot) => void follow(hotspot)}
              onInfo={setInfo}
              onOption={switchOption}
              editing={editing}
            />
          </div>
        )}
        {message && (
          <div className={styles.message}>
            <p>{message}</p>
            {hasFailed && (
              <button
                type="button"
                onClick={() => {
                  retry();
                  onRetry?.();
                }}
              >
                {texts.retry}
              </button>
            )}
          </div>
        )}
        {!message && hasStarted && !isSceneShown && (
          <div className={styles.loading} role="progressbar" aria-label={texts.loading} />
        )}
        {panorama && hasStarted && (
          <ViewerOverlays
            stage={stage}
            panorama={panorama}
            tour={tour}
            sceneId={sceneId}
            choice={choice}
            texts={texts}
            isEditing={isEditing}
            onOverlayMove={editing?.onOverlayMove}
            onChoice={(next) => {
              setSceneOption(null);
              setChoice(next);
            }}
            onScene={openScene}
            isMuted={isMuted}
            onMute={setMuted}
            leadForm={leadForm}
            onLead={submitLead ? () => setLeadOpen(true) : null}
            // iPhones don't support it, nor do most websites that embed the tour.
            onFullscreen={document.fullscreenEnabled ? toggleFullscreen : null}
          />
        )}
        {hasStarted && !editing && <SceneSound asset={scene?.audioAsset} isMuted={isSoundMuted} />}
        {!hasStarted && (
          <div className={styles.start}>
            <h1>{viewer.viewerTitle || tour.title}</h1>
            <button type="button" onClick={() => setStarted(true)}>
              {texts.start}
            </button>
          </div>
        )}
        {info && <InfoWindow hotspot={info} closeLabel={texts.close} onClose={() => setInfo(null)} />}
        {isLeadOpen && submitLead && (
          <LeadForm form={leadForm} language={language} submitLead={submitLead} onClose={() => setLeadOpen(false)} />
        )}
      </div>
    </VrAssetsProvider>
  );
}

function NadirPatch({ panorama, asset }: { panorama: PanoramaController; asset: VrAssetRef | null | undefined }) {
  const url = useVrAssetUrl(asset);
  useEffect(() => {
    panorama.setNadirPatch(url);
    return () => panorama.setNadirPatch(null);
  }, [panorama, url]);
  return null;
}

function prefersLessMotion(): boolean {
  return matchMedia('(prefers-reduced-motion: reduce)').matches;
}
