import type { Call } from './form.ts';

export interface ExportCalls {
  'export:save-image-interactive': Call<unknown, unknown>;
  'export:page-print-to-pdf': Call<unknown, unknown>;
  'export:page-print': Call<unknown, unknown>;
  'export:save-download-interactive': Call<unknown, unknown>;
}
