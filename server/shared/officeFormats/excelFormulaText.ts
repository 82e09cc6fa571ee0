/** The code is in `src/shared` because the pages use it too. */
export { excelFormulaText, XLFN_FUNCTIONS, XLWS_FUNCTIONS } from '../../../src/shared/office/excelFormulaText.ts';
