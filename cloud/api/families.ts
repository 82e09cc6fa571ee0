/*
 * Turns a table of dynamic imports into the list of route families that could be loaded. All
 * imports start together, and the result follows the order of the table, whichever import finishes
 * first. A module that throws while loading is logged and left out, so callers get a shorter list
 * instead of a rejection.
 */
import type { RouteFamily } from '../contract.ts';

/** All route families, in the order in which they start. */
const families: Record<string, () => Promise<{ family: RouteFamily }>> = {
  // Each value is a function, so nothing is imported until `loadFamilies` calls it inside its
  // `try`.
  writeLease: () => import('./writeLease/index.ts'),
  errorLogs: () => import('./errorLogs/index.ts'),
  helpGuide: () => import('./helpGuide/index.ts'),
  support: () => import('./support/index.ts'),
  aiConnections: () => import('./aiConnections/index.ts'),
  assets: () => import('./assets/index.ts'),
  boardDocuments: () => import('./boardDocuments/index.ts'),
  fileLibrary: () => import('./fileLibrary/index.ts'),
  ai: () => import('./ai/index.ts'),
  history: () => import('./history/index.ts'),
  gallery: () => import('./gallery/index.ts'),
  presets: () => import('./presets/index.ts'),
  onlineLibrary: () => import('./onlineLibrary/index.ts'),
  boardTrash: () => import('./boardTrash/index.ts'),
  slideDrafts: () => import('./slideDrafts/index.ts'),
  layerStacks: () => import('./layerStacks/index.ts'),
  imageDocuments: () => import('./imageDocuments/index.ts'),
  officeFiles: () => import('./officeFiles/index.ts'),
  waitingItems: () => import('./waitingItems/index.ts'),
  collaboration: () => import('./collaboration/index.ts'),
  teamOrganizations: () => import('./team/organizations/index.ts'),
  inviteMails: () => import('./inviteMails/index.ts'),
  linkInvites: () => import('./linkInvites/index.ts'),
  boardLinks: () => import('./boardLinks/index.ts'),
  teamAssets: () => import('./team/assets/index.ts'),
  vrSources: () => import('./vrSources/index.ts'),
  vrPublishing: () => import('./vrPublishing/index.ts'),
  accountDeletion: () => import('./accountDeletion/index.ts'),
};

/** Loads each family separately, so that one that fails doesn't affect the others. */
export async function loadFamilies(): Promise<RouteFamily[]> {
  const loaded = await Promise.all(
    Object.entries(families).map(async ([name, load]) => {
      try {
        // Success gives a list of one and failure an empty list, so `flat` removes the gaps: [[a],
        // [], [c]] becomes [a, c].
        return [(await load()).family];
      } catch (error) {
        // The key of the table is logged, because the family's own `name` isn't available if its
        // module failed.
        console.error(`[cloud] The routes of ${name} could not be loaded:`, error);
        return [];
      }
    }),
  );
  return loaded.flat();
}
