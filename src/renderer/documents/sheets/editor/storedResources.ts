/** Selects which data of the editor's plugins is stored with a workbook. */
import type { WorkbookSnapshot } from '../../../../shared/office/workbookSnapshot.ts';
import { listOf, recordOf } from '../../../../shared/records/looseValues.ts';

/** State of the editor itself, which would make every opened workbook look changed. */
const OWN_STATE = 'SHEET_AuthzIoMockService_PLUGIN';

/**
 * The editor only returns the data of its own plugins. That of others, such as the filters of a newer version of the
 * program, is kept as it was in the opened workbook.
 */
export function withStoredResources(saved: WorkbookSnapshot, opened: WorkbookSnapshot | null): WorkbookSnapshot {
  const own = listOf(saved.resources).map(recordOf);
  const names = new Set(own.map(({ name }) => name));
  const foreign = listOf(opened?.resources).filter((resource) => !names.has(recordOf(resource).name));
  const filled = own.filter(({ name, data }) => name !== OWN_STATE && data !== '' && data !== '{}');
  return { ...saved, resources: [...filled, ...foreign] };
}
