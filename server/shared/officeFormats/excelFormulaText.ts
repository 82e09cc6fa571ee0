/** The pages write workbooks by the same rule, so it stands where they can read it. */
export { excelFormulaText, XLFN_FUNCTIONS, XLWS_FUNCTIONS } from '../../../src/shared/office/excelFormulaText.ts';
