import { Archive, Download } from 'lucide-react';
import { i18n } from '../../../locales/index.ts';
import type { MenuAction } from '../../../ui/index.ts';
import type { OpenTarget } from '../tour/openTour.ts';
import { exporting, exportTour } from './exporting.ts';

/** The menu entries that save a tour as a file. The list and the open tour both use them. */
export function exportActions(target: OpenTarget, name: string): MenuAction[] {
  // Only one export runs at a time, because there is only one progress bar.
  const disabled = exporting.getState().running !== null;
  return [
    { label: i18n.t('vrExports:zip'), icon: Download, disabled, run: () => void exportTour('zip', target, name) },
    { label: i18n.t('vrExports:backup'), icon: Archive, disabled, run: () => void exportTour('backup', target, name) },
  ];
}
