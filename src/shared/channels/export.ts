import type { Unbuilt } from './form.ts';

export interface ExportCalls {
  'export:save-image-interactive': Unbuilt;
  'export:page-print-to-pdf': Unbuilt;
  'export:page-print': Unbuilt;
  'export:save-download-interactive': Unbuilt;
}
