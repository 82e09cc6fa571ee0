import type {
  VrHotspotDesignKind,
  VrIndividualHotspot,
  VrInfoHotspot,
  VrLinkHotspot,
} from '../../../../shared/vr/model.ts';
import { resolveVrHotspotDesignSettings } from '../../../../shared/vr/viewer/hotspotDesign.ts';
import { darkenColor, VR_LINK_HOTSPOT_THUMBNAIL_DISABLED_ICONS } from '../../../../shared/vr/vrProjectSchema.ts';
import { useVrAssetUrl } from '../assets.tsx';
import type { PanoramaController, ViewAngles } from '../panorama/panoramaController.ts';
import {
  type OptionChoice,
  optionOf,
  resolveSceneImage,
  targetOf,
  type ViewerScene,
  type ViewerTour,
} from '../viewerTour.ts';
import { Hotspot } from './Hotspot.tsx';
import { HotspotIcon, type HotspotIconName } from './HotspotIcon.tsx';
import styles from './Hotspots.module.css';
import { VrHotspotLabel } from './VrHotspotLabel.tsx';

export type AnyHotspot = VrLinkHotspot | VrInfoHotspot | VrIndividualHotspot;

/** Makes the hotspots selectable and movable. */
export interface HotspotEditing {
  selectedHotspotId: string | null;
  onHotspotSelect(kind: VrHotspotDesignKind, id: string): void;
  onHotspotMove(kind: VrHotspotDesignKind, id: string, coords: ViewAngles, isNudge: boolean): void;
}

export interface SceneHotspotsProps {
  panorama: PanoramaController;
  tour: ViewerTour;
  scene: ViewerScene;
  choice: OptionChoice;
  activeOptionId: string | null;
  goToText: string;
  onFollow: (hotspot: VrLinkHotspot) => void;
  onInfo: (hotspot: VrInfoHotspot) => void;
  onOption: (hotspot: VrIndividualHotspot) => void;
  editing: HotspotEditing | undefined;
}

export function SceneHotspots(props: SceneHotspotsProps) {
  const { panorama, tour, scene, choice, activeOptionId, goToText, onFollow, onInfo, onOption, editing } = props;
  const designs = tour.settings.viewer.design.hotspots;

  const hotspot = (
    kind: VrHotspotDesignKind,
    spot: AnyHotspot,
    content: {
      icon: HotspotIconName;
      text: string;
      name: string;
      run: () => void;
      photo?: string | null | undefined;
      isHidden?: boolean;
    },
  ) => {
    const design = resolveVrHotspotDesignSettings(designs[kind], spot, kind);
    return (
      <Hotspot
        key={spot.id}
        panorama={panorama}
        yaw={spot.yaw}
        pitch={spot.pitch}
        label={content.name}
        selected={editing ? editing.selectedHotspotId === spot.id : false}
        isHidden={content.isHidden}
        onPress={editing ? () => editing.onHotspotSelect(kind, spot.id) : content.run}
        onDoublePress={editing && content.run}
        onMove={editing && ((coords, isNudge) => editing.onHotspotMove(kind, spot.id, coords, isNudge))}
      >
        {content.photo && <HotspotPhoto assetId={content.photo} />}
        <HotspotIcon icon={content.icon} rotationDeg={spot.rotationDeg} design={design} />
        {content.text && (
          <VrHotspotLabel
            hotspot={spot}
            design={design}
            label={content.text}
            hoverBgColor={darkenColor(design.labelBgColor)}
          />
        )}
      </Hotspot>
    );
  };

  return (
    <>
      {scene.linkHotspots.map((spot) => {
        const target = targetOf(tour, spot);
        const hasPhoto =
          spot.photoPreview && !VR_LINK_HOTSPOT_THUMBNAIL_DISABLED_ICONS.some((icon) => icon === spot.icon);
        if (!target && !editing) return null;
        const text = spot.label || target?.name || '';
        return hotspot('link', spot, {
          icon: spot.icon,
          text,
          name: `${goToText} ${text}`.trim(),
          run: () => onFollow(spot),
          isHidden: !target,
          photo:
            hasPhoto && target ? resolveSceneImage(target, tour.globalOptionSets, choice)?.thumbnail?.assetId : null,
        });
      })}
      {scene.infoHotspots.map((spot) =>
        hotspot('info', spot, { icon: spot.iconStyle, text: spot.title, name: spot.title, run: () => onInfo(spot) }),
      )}
      {scene.individualHotspots.map((spot) => {
        const option = optionOf(scene, spot);
        if (!option?.image && !editing) return null;
        const text = spot.name || option?.name || '';
        const name = option && option.id === activeOptionId ? `${text} ✓` : text;
        return hotspot('individual', spot, {
          icon: spot.iconStyle,
          text: name,
          name,
          run: () => onOption(spot),
          isHidden: !option?.image,
        });
      })}
    </>
  );
}

function HotspotPhoto({ assetId }: { assetId: string }) {
  const url = useVrAssetUrl(assetId);
  return url && <img className={styles.photo} src={url} alt="" draggable={false} />;
}
