import { useTranslation } from 'react-i18next';
import { VR_TEXTS, type VrTexts } from '../../../shared/vr/vrTexts.ts';
import type { ViewerLanguage } from '../viewer/viewerTexts.ts';

export function useViewerLanguage(): ViewerLanguage {
  const { i18n } = useTranslation('vrBuilder');
  return i18n.language === 'en' ? 'en' : 'ko';
}

/** The names of the settings, in the same words that visitors see. */
export function useVrTexts(): VrTexts {
  return VR_TEXTS[useViewerLanguage()];
}
