/*
 * Loads the office files of a project once and divides them between two sections, so that
 * presentations stand beside the slides and the rest has its own list.
 */
import type { ProjectId } from '../../../shared/ids.ts';
import { useOfficeList } from '../../documents/office/list/useOfficeList.ts';
import { useFreshOfficeRows } from '../../documents/office/officeRows.ts';
import { SlideSection } from '../../documents/slides/list/SlideSection.tsx';
import { OfficeFileList } from './OfficeFileList.tsx';
import { OfficeSection } from './OfficeSection.tsx';

/** Lists the slides and the office files of a project. PowerPoint files are listed with the slides. */
export function FileSections({ boardId, canEdit }: { boardId: ProjectId; canEdit: boolean }) {
  useFreshOfficeRows(boardId);
  const { status, rows, hasMore, retry } = useOfficeList(boardId);
  // The two filters are exact opposites, so each row lands in one section and a kind added later
  // would go to the others.
  const presentations = rows.filter(({ kind }) => kind === 'pptx');
  const others = rows.filter(({ kind }) => kind !== 'pptx');
  // A function rather than an element, because makeSlides comes from whoever calls it, here
  // SlideSection. Both lists share status, retry and hasMore, as these describe the one list
  // behind them.
  const list = (makeSlides: (presentation: File) => void) => (
    <OfficeFileList
      boardId={boardId}
      canEdit={canEdit}
      files={{ status, retry, hasMore, rows: presentations }}
      makeSlides={makeSlides}
    />
  );
  return (
    <>
      <SlideSection boardId={boardId} canEdit={canEdit} presentations={{ count: presentations.length, list }} />
      <OfficeSection boardId={boardId} canEdit={canEdit} files={{ status, retry, hasMore, rows: others }} />
    </>
  );
}
