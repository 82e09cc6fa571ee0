/** Tells the user that a closed page or sheet has changes that conflict with those of others. */
import { ownTitle } from '../../shared/records/untitled.ts';
import { i18n } from '../locales/index.ts';
import { openPage } from '../platform/pages/navigation.ts';
import { addToast, dismissToast } from '../ui/index.ts';

/** The documents whose conflict the user has been told about. Otherwise, a dismissed notice would return every time. */
const reported = new Set<string>();

export interface ConflictingDocument {
  kind: 'page' | 'sheet';
  documentId: string;
  projectId: string;
  title: string | null | undefined;
}

/** Load the texts of pages and sheets before. */
export function showConflictNotice({ kind, documentId, projectId, title }: ConflictingDocument): void {
  reported.add(documentId);
  const isPage = kind === 'page';
  const untitled = i18n.t(isPage ? 'pages:untitled' : 'sheets:untitled');
  const open = () =>
    isPage
      ? openPage('pages', { id: projectId, page: documentId })
      : openPage('sheets', { id: projectId, sheet: documentId });
  addToast({
    type: 'warning',
    title: typeof title === 'string' ? ownTitle(title) || untitled : undefined,
    message: i18n.t(isPage ? 'pages:conflict.newerAway' : 'sheets:conflict.newerAway'),
    duration: 0,
    replaceKey: keyOf(documentId),
    actions: [{ label: i18n.t(isPage ? 'pages:conflict.open' : 'sheets:conflict.open'), onClick: open }],
  });
}

export const isConflictReported = (documentId: string) => reported.has(documentId);

/** Removes the notices of all documents except these. */
export function keepConflictNotices(documentIds: readonly string[]): void {
  for (const id of reported) {
    if (!documentIds.includes(id)) dismissConflictNotice(id);
  }
}

/** Call it when the document is on the screen, because it shows its conflict itself. */
export function dismissConflictNotice(documentId: string): void {
  if (reported.delete(documentId)) dismissToast(keyOf(documentId));
}

function keyOf(documentId: string): string {
  return `draft-conflict:${documentId}`;
}
