/**
 * Creates a page, a sheet or slides, either in the chosen project or in the hidden project for documents without one. Also
 * opens the documents and copies them to projects.
 */

import { z } from 'zod';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import type { CopyTarget } from '../../documents/items/itemCopies.ts';
import { notifyCopied } from '../../documents/items/notifyCopied.ts';
import { copyOfficeFile, openOfficeFile } from '../../documents/office/openFiles.ts';
import { copyPage, createPage } from '../../documents/pages/pageCommands.ts';
import { copySheet, createSheet, openSheet } from '../../documents/sheets/sheetCommands.ts';
import { describeSlideError } from '../../documents/slides/errorTexts.ts';
import { copySlides, createSlides, openSlides } from '../../documents/slides/list/slideCommands.ts';
import { i18n } from '../../locales/index.ts';
import { openPage } from '../../platform/pages/navigation.ts';
import { rememberHomeProject } from '../../project/access/homeProject.ts';
import { addToast } from '../../ui/index.ts';
import { fileLibraryRequest } from '../files/libraryCalls.ts';
import type { MaterialRow } from './documentRows.ts';
import { withSlideNotice } from './homeDocuments.ts';

export const NEW_DOCUMENTS = { doc: createPage, sheet: createSheet, slide: createSlidesWithNotice };
export type NewDocument = keyof typeof NEW_DOCUMENTS;

function createSlidesWithNotice(boardId: ProjectId): Promise<void> {
  return createSlides(boardId).catch((error: unknown) => {
    addToast({ type: 'error', title: i18n.t('markup:documents.createFailed'), message: describeSlideError(error) });
  });
}

const homeAnswer = z.object({ status: z.literal('ok'), boardId: z.string().min(1) });

export async function findHomeProject(): Promise<string> {
  const { data } = homeAnswer.safeParse(await fileLibraryRequest('home', {}));
  if (!data) throw codedError('file_library_home_unavailable');
  rememberHomeProject(data.boardId);
  return data.boardId;
}

export function openDocument({ kind, officeKind, documentId: id, boardId, name: title }: MaterialRow): void {
  if (officeKind) void openOfficeFile({ id, title, boardId });
  else if (kind === 'doc') openPage('pages', { id: boardId, page: id });
  else if (kind === 'sheet') openSheet(boardId, id);
  else openSlides(boardId, id);
}

/** Shows a message when the copy is created or has failed. */
export async function copyDocument(row: MaterialRow, target: CopyTarget): Promise<void> {
  const { kind, officeKind, documentId: id, boardId, name: title } = row;
  if (officeKind) return copyOfficeFile(boardId, { id, title, kind: officeKind }, target);
  if (kind === 'doc') return copyPage({ id, boardId, title }, target);
  if (kind === 'sheet') return copySheet({ id, boardId, title, updatedAt: null }, target);
  await withSlideNotice('copyFailed', async () => {
    const copy = await copySlides(boardId, { id, title }, target);
    notifyCopied(target, () => openSlides(target.id, copy.id));
  });
}
