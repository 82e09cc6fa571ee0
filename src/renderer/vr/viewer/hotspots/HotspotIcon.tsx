import {
  ArrowLeftRight,
  ArrowUp,
  ChevronsUp,
  CircleDot,
  CircleQuestionMark,
  DoorOpen,
  Info,
  Layers,
  type LucideIcon,
  MapPin,
  Star,
} from 'lucide-react';
import type { CSSProperties } from 'react';
import type {
  VrHotspotDesign,
  VrIndividualHotspotIconStyle,
  VrInfoHotspotIconStyle,
  VrLinkHotspotIcon,
} from '../../../../shared/vr/model.ts';
import { getVrPointContrastTextColor } from '../../../../shared/vr/viewer/fieldRules.ts';
import { VR_HOTSPOT_ICON_BG_ALPHA, VR_LINK_HOTSPOT_ICON_FLOOR_ARROW } from '../../../../shared/vr/vrProjectSchema.ts';
import styles from './Hotspots.module.css';

export type HotspotIconName = VrLinkHotspotIcon | VrInfoHotspotIconStyle | VrIndividualHotspotIconStyle;

const ICONS: Readonly<Record<HotspotIconName, LucideIcon>> = {
  arrow: ArrowUp,
  ring: CircleDot,
  door: DoorOpen,
  'floor-arrow': ChevronsUp,
  info: Info,
  help: CircleQuestionMark,
  pin: MapPin,
  swap: ArrowLeftRight,
  layers: Layers,
  star: Star,
};
const SIZE = 40;

export interface HotspotIconProps {
  icon: HotspotIconName;
  rotationDeg: number;
  design: VrHotspotDesign;
}

export function HotspotIcon({ icon, rotationDeg, design }: HotspotIconProps) {
  const Icon = ICONS[icon];
  const { iconColor, iconScale, iconStrokeScale, iconBgColor, iconBgEnabled } = design;
  const size = SIZE * iconScale;
  const isOnFloor = icon === VR_LINK_HOTSPOT_ICON_FLOOR_ARROW;
  // Only link hotspots have a background setting. The others are a filled circle in the icon color.
  const isLink = iconBgColor !== undefined;
  const background = isLink
    ? iconBgEnabled && `color-mix(in srgb, ${iconBgColor} ${VR_HOTSPOT_ICON_BG_ALPHA * 100}%, transparent)`
    : iconColor;
  const turn = `rotate(${rotationDeg}deg)`;
  const style: CSSProperties = {
    width: size,
    height: size,
    background: background || 'transparent',
    color: isLink ? iconColor : getVrPointContrastTextColor(iconColor),
    transform: isOnFloor ? `perspective(${size * 4}px) rotateX(58deg) ${turn} scale(1.6)` : undefined,
  };
  return (
    <span className={styles.icon} style={style} data-bare={!background || undefined}>
      <Icon
        size={size * 0.56}
        strokeWidth={1.8 * iconStrokeScale}
        style={isOnFloor ? undefined : { transform: turn }}
        aria-hidden
      />
    </span>
  );
}
