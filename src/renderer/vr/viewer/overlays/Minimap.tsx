import { type CSSProperties, useEffect, useRef } from 'react';
import {
  VR_VIEWER_MINIMAP_BG_ALPHA,
  type VrFloorplan,
  type VrMinimapDesign,
} from '../../../../shared/vr/vrProjectSchema.ts';
import { useVrAssetUrl } from '../assets.tsx';
import type { PanoramaController } from '../panorama/panoramaController.ts';
import type { SceneEntry } from '../viewerTour.ts';
import styles from './Minimap.module.css';

export interface MinimapProps {
  panorama: PanoramaController;
  floorplan: VrFloorplan;
  /** The scenes that have a place on this plan. */
  entries: readonly SceneEntry[];
  currentId: string;
  design: VrMinimapDesign;
  label: string;
  onOpen: (sceneId: string) => void;
}

export function Minimap({ panorama, floorplan, entries, currentId, design, label, onOpen }: MinimapProps) {
  const url = useVrAssetUrl(floorplan.image);
  const looks = {
    '--map-scale': design.mapScale,
    '--title-scale': design.titleScale,
    '--pointer-scale': design.pointerScale,
    '--map-bg': `color-mix(in srgb, ${design.bgColor} ${VR_VIEWER_MINIMAP_BG_ALPHA * 100}%, transparent)`,
    '--map-base': design.baseColor,
    '--map-point': design.pointColor,
  } as CSSProperties;
  return (
    <section className={styles.map} style={looks} aria-label={label}>
      <p>{floorplan.name}</p>
      <div className={styles.plan}>
        {url ? (
          <img src={url} alt="" draggable={false} />
        ) : (
          <span style={{ aspectRatio: `${floorplan.image.width ?? 4} / ${floorplan.image.height ?? 3}` }} />
        )}
        {entries.map(({ id, scene }) => {
          const place = scene.floorplanPos;
          if (!place) return null;
          return (
            <button
              key={id}
              type="button"
              className={styles.point}
              style={{ left: `${place.x * 100}%`, top: `${place.y * 100}%` }}
              aria-label={scene.name}
              title={scene.name}
              aria-current={id === currentId || undefined}
              onClick={() => onOpen(id)}
            >
              {id === currentId && <Heading panorama={panorama} offset={place.headingOffset} />}
            </button>
          );
        })}
      </div>
    </section>
  );
}

/** Shows the viewing direction. It changes with every frame, so it is updated without a React render. */
export function Heading({ panorama, offset }: { panorama: PanoramaController; offset: number }) {
  const cone = useRef<HTMLSpanElement>(null);
  useEffect(() => {
    const turn = (yaw: number) => {
      if (cone.current) cone.current.style.rotate = `${yaw + offset}rad`;
    };
    turn(panorama.view().yaw);
    return panorama.onView(({ yaw }) => turn(yaw));
  }, [panorama, offset]);
  return <span ref={cone} className={styles.heading} />;
}
