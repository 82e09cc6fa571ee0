import type { CSSProperties, ReactNode } from 'react';
import type { VrHotspotDesign } from '../../../../shared/vr/model.ts';
import {
  normalizeVrHotspotLabelBgColor,
  normalizeVrHotspotLabelScale,
  normalizeVrHotspotLabelTextColor,
  normalizeVrHotspotLabelTextScale,
} from '../../../../shared/vr/viewer/hotspotDesign.ts';

export interface VrHotspotLabelProps {
  hotspot: { showLabel: boolean };
  design: Partial<VrHotspotDesign>;
  label: ReactNode;
  hoverBgColor?: string;
}

export function VrHotspotLabel({ hotspot, design, label, hoverBgColor }: VrHotspotLabelProps) {
  if (hotspot.showLabel === false) return null;
  const background = normalizeVrHotspotLabelBgColor(design.labelBgColor);
  const style = {
    '--vr-hotspot-label-scale': String(normalizeVrHotspotLabelScale(design.labelScale)),
    '--vr-hotspot-label-text-scale': String(normalizeVrHotspotLabelTextScale(design.labelTextScale)),
    '--vr-hotspot-label-bg': background,
    '--vr-hotspot-label-hover-bg': hoverBgColor ?? background,
    '--vr-hotspot-label-text': normalizeVrHotspotLabelTextColor(design.labelTextColor),
  } as CSSProperties;
  return (
    <div className="vr-hotspot-label" style={style}>
      {label}
    </div>
  );
}
