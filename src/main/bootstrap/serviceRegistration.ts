/** All services that answer pages, in the order in which they register. */
import type { ChannelRegistry } from '../../desktop/contract.ts';
import { IPC_CHANNELS } from '../../shared/constants/ipcChannels.ts';
import { isOfficeDesktopEnabled } from '../../shared/office/officeDesktopSwitch.ts';
import type { AppChannels } from '../bridge/channels.ts';
import { unavailableAnswer } from '../bridge/unavailableChannels.ts';

type Group = keyof typeof IPC_CHANNELS;

export interface RegisteredService {
  register(channels: AppChannels): void | Promise<void>;
}

interface Registration {
  service: string;
  groups: readonly Group[];
  /** If this returns false, the group registers no handlers. */
  when?: () => boolean;
}

const REGISTRATIONS = [
  { service: 'historyService', groups: ['HISTORY'] },
  {
    service: 'projectService',
    groups: [
      'PROJECT',
      'BOARD',
      'PROJECT_SESSION',
      'HOME',
      'PERSONAL_BOARD_TRASH',
      'TEAM_BOARD_TRASH',
      'BOARD_SHARE',
      'BOARD_REVIEW',
      'BOARD_LIVE_REVIEW',
      'BOARD_COLLABORATION',
      'LINK_INVITE',
      'PUBLIC_BOARD_LINK',
      'TEAM_ORGANIZATION',
      'PROJECT_SHARE',
    ],
  },
  { service: 'pagesService', groups: ['PAGES'] },
  { service: 'signupSurveyService', groups: ['SIGNUP_SURVEY'] },
  { service: 'helpGuideService', groups: ['HELP_GUIDE'] },
  { service: 'aiConnectionsService', groups: ['AI_CONNECTIONS'] },
  { service: 'sheetsService', groups: ['SHEETS'] },
  {
    service: 'officeFilesService',
    groups: ['OFFICE_FILES'],
    when: () => isOfficeDesktopEnabled(process.env),
  },
  { service: 'itemTrashService', groups: ['ITEM_TRASH'] },
  { service: 'itemCopyService', groups: ['ITEM_COPY'] },
  { service: 'fileService', groups: ['FILE', 'ASSET', 'EXPORT', 'CLIPBOARD', 'LINK', 'FILE_LIBRARY'] },
  { service: 'libraryService', groups: ['LIBRARY'] },
  { service: 'onlineLibraryService', groups: ['ONLINE_LIBRARY'] },
  { service: 'presetLibraryService', groups: ['PRESET_LIBRARY'] },
  { service: 'galleryService', groups: ['GALLERY'] },
  { service: 'layerStackService', groups: ['LAYER_STACK'] },
  { service: 'imageDocStoreService', groups: ['IMAGE_DOC'] },
  { service: 'materialVisualizerServices', groups: ['MATERIAL_VISUALIZER'] },
  { service: 'bgRemoverModelService', groups: ['BG_REMOVER'] },
  { service: 'furnitureModelService', groups: ['FURNITURE_3D'] },
  { service: 'vrBuilderService', groups: ['VR_BUILDER'] },
  { service: 'drawingDocumentService', groups: ['DRAWING_DOCUMENT'] },
  { service: 'imageEditorDraftService', groups: ['IMAGE_EDITOR_DRAFT'] },
  { service: 'imageEditorDevTiming', groups: ['DEV_TIMING'] },
  { service: 'aiService', groups: ['AI', 'JOB', 'THREED'] },
  { service: 'supportInquiryService', groups: ['SUPPORT_INQUIRY'] },
  { service: 'maintenanceService', groups: ['ORPHAN'] },
] as const satisfies readonly Registration[];

export type ServiceName = (typeof REGISTRATIONS)[number]['service'];

/** If a service does not exist yet, its channels answer with an error, so that a page never waits for ever. */
export async function registerServices(
  registry: ChannelRegistry,
  channels: AppChannels,
  services: Partial<Record<ServiceName, RegisteredService>>,
): Promise<void> {
  for (const { service, groups, when } of REGISTRATIONS as readonly (Registration & { service: ServiceName })[]) {
    if (when && !when()) continue;
    const built = services[service];
    if (built) await built.register(channels);
    else for (const group of groups) refuseGroup(registry, group);
  }
}

function refuseGroup(registry: ChannelRegistry, group: Group): void {
  const refuse = () => unavailableAnswer(group.toLowerCase());
  for (const channel of Object.values(IPC_CHANNELS[group])) {
    registry.handle(channel, refuse);
    registry.handleSync(channel, refuse);
  }
}
