/** Loads the documents of all projects in a space. */

import { createPermits } from '../../../shared/async/permits.ts';
import { mayHaveFilesOfOthers } from '../../../shared/board/access/boardSharingMode.ts';
import type { OfficeHomeRow } from '../../../shared/channels/officeFiles.ts';
import type { SheetListEntry } from '../../../shared/channels/sheets.ts';
import type { DrawingSpace } from '../../../shared/drawing/drawingDocument.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import {
  type LibraryCategory,
  type LibraryNote,
  type LibrarySpace,
  libraryNotes,
} from '../../../shared/fileLibrary/libraryFiles.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { OFFICE_DESKTOP_FLAG } from '../../../shared/office/officeDesktopSwitch.ts';
import { invokeMain, isFlagOn } from '../../bridge/index.ts';
import { callOffice } from '../../documents/office/officeCalls.ts';
import { callDrawings, drawingSpaceOf } from '../../documents/slides/session/drawingCalls.ts';
import { projects } from '../../project/index.ts';
import { findBoard } from '../../project/state/projectsState.ts';
import { fileLibraryRequest } from '../files/libraryCalls.ts';
import { type MaterialRow, rowsOf } from './documentRows.ts';

export interface SpaceDocuments {
  rows: MaterialRow[];
  categories: LibraryCategory[];
  writable: boolean;
}

/** The maximum number of projects in one request. */
const MOST_BOARDS = 200;
/**
 * Each list of slides has a few seconds. If those of hundreds of projects were requested at once, most would take longer,
 * and their slides would be missing.
 */
const SLIDE_LISTS_AT_ONCE = 16;

export async function readDocuments({ space, boards }: LibrarySpace): Promise<SpaceDocuments> {
  const ids = boards.map(({ id }) => id);
  // Without the switch, nothing handles the channels of office files, and the other documents would not be listed either.
  const officeIds = isFlagOn(OFFICE_DESKTOP_FLAG) ? ids : [];
  const [{ notes, categories, writable }, office, excel, sheets, slides] = await Promise.all([
    readNotes(space),
    readPages<OfficeHomeRow>(officeIds, (page) => callOffice('office-files:list-home-docs', page)),
    readPages<OfficeHomeRow>(officeIds, (page) => callOffice('office-files:list-excel', page)),
    readPages<SheetListEntry>(ids, async (page) => {
      const answer = await invokeMain('sheets:list', page);
      if (!answer.success) throw codedError(answer.error);
      return { files: answer.sheets, more: answer.more };
    }),
    readSlides(space, ids),
  ]);
  const rows = [
    ...rowsOf('doc', notes, boards),
    ...rowsOf('office', office, boards),
    ...rowsOf(
      'sheet',
      excel.map((file) => ({ ...file, kind: 'xlsx' as const })),
      boards,
    ),
    ...rowsOf('sheet', sheets, boards),
    ...rowsOf('slide', slides, boards),
  ];
  return { rows, categories, writable };
}

async function readNotes(space: string) {
  const notes: LibraryNote[] = [];
  for (let from = 0; ; ) {
    const page = libraryNotes.parse(await fileLibraryRequest('docs', { space, from }));
    notes.push(...page.items);
    if (page.next === null) return { notes, categories: page.categories, writable: page.writable };
    from = page.next;
  }
}

interface PageRequest<Row> {
  boardIds: readonly string[];
  before: Row | null;
}

async function readPages<Row extends { id: string }>(
  boardIds: readonly string[],
  read: (page: PageRequest<Row>) => Promise<{ files: readonly Row[]; more: boolean }>,
): Promise<Row[]> {
  const rows: Row[] = [];
  for (let from = 0; from < boardIds.length; from += MOST_BOARDS) {
    const some = boardIds.slice(from, from + MOST_BOARDS);
    for (let before: Row | null = null, more = true; more; ) {
      const page: { files: readonly Row[]; more: boolean } = await read({ boardIds: some, before });
      rows.push(...page.files);
      before = page.files.at(-1) ?? null;
      more = page.more && before !== null;
    }
  }
  return rows;
}

/** Slides are also stored on this computer. Slides that can't be read at the moment are left out. */
async function readSlides(space: string, boardIds: readonly string[]) {
  const isTeam = space !== 'personal' && space !== 'shared';
  const spaceOf = (boardId: ProjectId | null): DrawingSpace => {
    if (boardId === null) return { kind: 'personal' };
    return isTeam ? { kind: 'team', boardId } : drawingSpaceOf(boardId);
  };
  const read = async (boardId: ProjectId | null) => {
    const documentSpace = spaceOf(boardId);
    const { documents } = await callDrawings('drawing-document:list-summaries', { documentSpace, boardId });
    // Slides of a team don't contain their project.
    return documents.map((document) => (documentSpace.kind === 'team' ? { ...document, boardId } : document));
  };
  // The account's own list lacks the slides that other people have created in its projects.
  const shared = space === 'personal' ? boardIds.filter(mayHaveSlidesOfOthers) : boardIds;
  const permits = createPermits(SLIDE_LISTS_AT_ONCE);
  const lists = await Promise.all(
    (isTeam ? boardIds : [null, ...shared]).map((id) => permits.run(() => read(id)).catch(() => [])),
  );
  return [...new Map(lists.flat().map((document) => [document.id, document])).values()];
}

function mayHaveSlidesOfOthers(boardId: ProjectId): boolean {
  return mayHaveFilesOfOthers(findBoard(projects.store.getState().projects, boardId)?.board);
}
