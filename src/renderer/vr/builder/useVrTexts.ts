import { useTranslation } from 'react-i18next';
import { VR_TEXTS, type VrTexts } from '../../../shared/vr/vrTexts.ts';
import type { ViewerLanguage } from '../viewer/viewerTexts.ts';

export function useViewerLanguage(): ViewerLanguage {
  const { i18n } = useTranslation('vrBuilder');
  return i18n.language === 'en' ? 'en' : 'ko';
}

/** The words for what can be chosen in a tour, the same as its visitors read. */
export function useVrTexts(): VrTexts {
  return VR_TEXTS[useViewerLanguage()];
}
