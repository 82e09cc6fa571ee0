/** Brings each request of the builder to the place where its tour is kept. */
import { recordOf } from '../../../shared/records/looseValues.ts';
import { runVrAccountOperation } from './account/vrAccountScope.ts';
import { createVrLocalAssetGc } from './assets/vrLocalAssetGcService.ts';
import { getAssetFileUrl, importInfoMedia, importPanorama } from './assets/vrMediaImport.ts';
import { createVrProjectStore } from './projects/vrProjectStore.ts';
import { createVrStorageMaintenance } from './vrStorageMaintenance.ts';

export function createVrWorkflow() {
  const gc = createVrLocalAssetGc({ listPinnedAssetIds: async () => [] });
  const local = createVrProjectStore(gc);

  return {
    runVrAccountOperation,
    prepareStorage: createVrStorageMaintenance(gc),
    captureCloseHandler: () => () => {},
    create: local.createProject,
    load: ({ projectId }: { projectId: string }) => local.loadProject(projectId),
    save: ({ project }: { project: unknown }) => local.saveConfig(project),
    teamSource: async (_: unknown): Promise<never> => {
      throw new Error('vr_team_source_session_required');
    },
    list: (_: unknown) => local.listProjects(),
    remove: ({ projectId }: { projectId: string }) => local.deleteProject(projectId),
    duplicate: ({ projectId }: { projectId: string }) => local.duplicateProject(projectId),
    importPanorama: (sent: object) => importPanorama(recordOf(sent)),
    importAsType: local.importProjectAsType,
    importInfoMedia: (sent: object) => importInfoMedia(recordOf(sent)),
    getAssetFileUrl,
  };
}
