/**
 * Replaces formulas in OpenDocument syntax with their values. LibreOffice may leave such formulas, and Excel shows them
 * as errors.
 */
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { closePackage, openPackage, writeTextPart } from './packageFiles.ts';

const SHEET = /^xl\/worksheets\/[^/]+\.xml$/;
const FORMULA = /<f>of:[^<]*<\/f>/g;

export function dropOdfFormulas(xlsx: Uint8Array): Uint8Array {
  const files = (() => {
    try {
      return openPackage(xlsx);
    } catch (cause) {
      throw codedError('office_sheet_convert_failed', { cause });
    }
  })();
  let hasChanged = false;
  for (const [name, data] of files) {
    const text = SHEET.test(name) ? new TextDecoder().decode(data) : '';
    if (!text.includes('<f>of:')) continue;
    writeTextPart(files, name, text.replace(FORMULA, ''));
    hasChanged = true;
  }
  return hasChanged ? closePackage(files) : xlsx;
}
