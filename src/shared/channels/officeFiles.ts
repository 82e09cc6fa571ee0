import type { Unbuilt } from './form.ts';

export interface OfficeFilesCalls {
  'office-files:import': Unbuilt;
  'office-files:import-bytes': Unbuilt;
  'office-files:create-hwpx': Unbuilt;
  'office-files:create-docx': Unbuilt;
  'office-files:open': Unbuilt;
  'office-files:preview': Unbuilt;
  'office-files:pending-placements': Unbuilt;
  'office-files:mark-placed': Unbuilt;
  'office-files:embed-bounds': Unbuilt;
  'office-files:embed-close': Unbuilt;
  'office-files:embed-command': Unbuilt;
  'office-files:list': Unbuilt;
  'office-files:list-excel': Unbuilt;
  'office-files:list-home-docs': Unbuilt;
  'office-files:rename': Unbuilt;
  'office-files:download': Unbuilt;
  'office-files:read': Unbuilt;
  'office-files:delete': Unbuilt;
  'office-files:copy': Unbuilt;
}

export interface OfficeFilesEvents {
  'office-files:state': unknown;
}
