/**
 * Corrects a fault in the spreadsheet editor. While a formula is open, it remembers the name of the tab until another tab is
 * opened. After a tab was renamed, dragging over B2:B4 for a sum would add "B2,B2:B3,B2:B4".
 */
import type { Plugin } from 'vite';

const FILE = '@univerjs/sheets-formula-ui/lib/es/index.js';
const REMEMBERED = /const sheetName = useMemo\(\(\) => (getSheetNameById\(unitId, subUnitId\)), \[[^\]]*\]\)/;

export function sheetEditorRepair(): Plugin {
  return {
    name: 'sheet-editor-repair',
    transform(code, id) {
      if (!id.replaceAll('\\', '/').includes(FILE)) return;
      if (!REMEMBERED.test(code))
        this.error('The spreadsheet editor has changed. Check whether it still needs this repair.');
      return { code: code.replace(REMEMBERED, 'const sheetName = $1'), map: null };
    },
  };
}
