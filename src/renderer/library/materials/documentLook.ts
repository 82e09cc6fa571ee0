import { FileText, Presentation, Table2 } from 'lucide-react';
import { textOf } from '../../locales/index.ts';
import type { MaterialRow } from './documentRows.ts';

export const DOCUMENT_ICONS = { doc: FileText, office: FileText, sheet: Table2, slide: Presentation };

/** The server names a document without a title in English. */
export function titleOf({ name }: MaterialRow): string {
  return name && name !== 'Untitled' ? name : textOf('fileLibrary:documents.untitled');
}

/** Tells a page from the Word file with the same title. */
export function typeOf({ kind, officeKind }: MaterialRow): string {
  return officeKind ? textOf(`officeFiles:kinds.${officeKind}`) : textOf(`fileLibrary:documents.kinds.${kind}`);
}
