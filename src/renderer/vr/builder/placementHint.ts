import type { TFunction } from 'i18next';

export interface PlacementState {
  activeScene: unknown;
  linkPlacementActive: boolean;
  infoPlacementActive: boolean;
  individualPlacementActive: boolean;
  initialViewSaved: boolean;
}

const ACTIVE = 'var(--sorn-tarvex-active)';

/** Returns the instruction that is shown over the panorama while a hotspot is being placed. */
export function vrHotspotPlacementHint(
  t: TFunction<'vrBuilder'>,
  state: PlacementState,
): { text: string; tone: string } | null {
  if (!state.activeScene) return null;
  if (state.individualPlacementActive) return { text: t('hotspot.individualPlaceHint'), tone: ACTIVE };
  if (state.infoPlacementActive) return { text: t('hotspot.infoPlaceHint'), tone: ACTIVE };
  if (state.linkPlacementActive) return { text: t('hotspot.placeHint'), tone: ACTIVE };
  if (state.initialViewSaved) return { text: t('hotspot.initialViewSaved'), tone: 'var(--sorn-success)' };
  return null;
}
