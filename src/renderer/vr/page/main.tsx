/**
 * The page of an exported or published tour. An exported tour is opened from a disk and has all its data in files next
 * to the page. A published tour loads the same data from its server.
 */
import '../../platform/olderBrowsers.ts';
import 'pretendard/dist/web/variable/pretendardvariable-dynamic-subset.css';
import { createRoot } from 'react-dom/client';
import { codedError } from '../../../shared/errors/codedError.ts';
import {
  EXPORT_CONFIG_ENTRY,
  VR_ASSET_MODE_GLOBAL_NAME,
  VR_ASSET_MODE_JS_DATA,
  VR_CONFIG_GLOBAL_NAME,
} from '../../../shared/vr/exports/vrExportZipPlanner.ts';
import { normalizeVrProject } from '../../../shared/vr/project.ts';
import { cleanString } from '../../../shared/vr/values.ts';
import { followKeyboard } from '../../ui/workArea.ts';
import type { SubmitLead } from '../viewer/overlays/LeadForm.tsx';
import { TourViewer } from '../viewer/TourViewer.tsx';
import type { ViewerLanguage } from '../viewer/viewerTexts.ts';
import { reloadIfReplaced, scriptAssets, servedAssets } from './tourAssets.ts';

/**
 * Global variables that the server of a published tour sets: the URL for lead forms, and the folder that contains the
 * tour's files.
 */
const LEAD_URL_GLOBAL_NAME = '__VR_LEAD_URL__';
const ASSET_BASE_GLOBAL_NAME = '__VR_ASSET_BASE__';

const globals = globalThis as unknown as Readonly<Record<string, unknown>>;
const language: ViewerLanguage = navigator.language.startsWith('ko') ? 'ko' : 'en';

async function loadTour(): Promise<unknown> {
  const response = await fetch(`./${EXPORT_CONFIG_ENTRY}`);
  if (!response.ok) throw codedError('vr_tour_not_loaded');
  return response.json();
}

/** Returns undefined if the tour has no server that accepts lead forms. The viewer then hides the form. */
function leadSender(): SubmitLead | undefined {
  const address = cleanString(globals[LEAD_URL_GLOBAL_NAME], null);
  if (!address) return undefined;
  return async (entry) => {
    const response = await fetch(address, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      // The form can only be sent with the visitor's consent.
      body: JSON.stringify({ ...entry, consent: true }),
    });
    if (!response.ok) throw codedError('vr_lead_not_sent');
  };
}

async function openTour(): Promise<void> {
  const tour = normalizeVrProject(globals[VR_CONFIG_GLOBAL_NAME] ?? (await loadTour()));
  if (!tour?.id) throw codedError('vr_tour_not_loaded');
  document.documentElement.lang = language;
  document.title = tour.settings.viewer.viewerTitle || tour.title || document.title;
  const isOffline = globals[VR_ASSET_MODE_GLOBAL_NAME] === VR_ASSET_MODE_JS_DATA;
  const assets = isOffline ? scriptAssets : servedAssets(tour, cleanString(globals[ASSET_BASE_GLOBAL_NAME], './'));
  const root = createRoot(document.querySelector('#root') ?? document.body);
  root.render(
    <TourViewer
      tour={tour}
      assets={assets}
      language={language}
      submitLead={leadSender()}
      {...(!isOffline && { onRetry: () => void reloadIfReplaced(tour, assets) })}
    />,
  );
}

followKeyboard();
void openTour();
