import { FileText, Presentation, Table2 } from 'lucide-react';
import { ownTitle } from '../../../shared/records/untitled.ts';
import { textOf } from '../../locales/index.ts';
import type { MaterialRow } from './documentRows.ts';

export const DOCUMENT_ICONS = { doc: FileText, office: FileText, sheet: Table2, slide: Presentation };

export function titleOf({ name }: MaterialRow): string {
  return ownTitle(name) || textOf('fileLibrary:documents.untitled');
}

/** Tells a page from the Word file with the same title. */
export function typeOf({ kind, officeKind }: MaterialRow): string {
  return officeKind ? textOf(`officeFiles:kinds.${officeKind}`) : textOf(`fileLibrary:documents.kinds.${kind}`);
}
