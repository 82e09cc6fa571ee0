import type { Call } from './form.ts';

export interface OfficeFilesCalls {
  'office-files:import': Call<unknown, unknown>;
  'office-files:import-bytes': Call<unknown, unknown>;
  'office-files:create-hwpx': Call<unknown, unknown>;
  'office-files:create-docx': Call<unknown, unknown>;
  'office-files:open': Call<unknown, unknown>;
  'office-files:preview': Call<unknown, unknown>;
  'office-files:pending-placements': Call<unknown, unknown>;
  'office-files:mark-placed': Call<unknown, unknown>;
  'office-files:embed-bounds': Call<unknown, unknown>;
  'office-files:embed-close': Call<unknown, unknown>;
  'office-files:embed-command': Call<unknown, unknown>;
  'office-files:list': Call<unknown, unknown>;
  'office-files:list-excel': Call<unknown, unknown>;
  'office-files:list-home-docs': Call<unknown, unknown>;
  'office-files:rename': Call<unknown, unknown>;
  'office-files:download': Call<unknown, unknown>;
  'office-files:read': Call<unknown, unknown>;
  'office-files:delete': Call<unknown, unknown>;
  'office-files:copy': Call<unknown, unknown>;
}

export interface OfficeFilesEvents {
  'office-files:state': unknown;
}
