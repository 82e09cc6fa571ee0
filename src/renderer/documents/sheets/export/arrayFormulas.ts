/**
 * Marks formulas that calculate with whole ranges. Excel reads all others as formulas of its older versions, which use
 * only one cell of such a range: the sum of `A1:A3*B1:B3` would be wrong, and UNIQUE would show a single value.
 */
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';

/** Without XLOOKUP: older versions of LibreOffice don't know it, and keep its stored result in other formulas only. */
const ARRAY_FUNCTIONS =
  /(?<![\p{L}\d_.])(?:CHOOSECOLS|CHOOSEROWS|DROP|EXPAND|FILTER|HSTACK|RANDARRAY|SEQUENCE|SORT|SORTBY|TAKE|TEXTSPLIT|TOCOL|TOROW|TRANSPOSE|UNIQUE|VSTACK|WRAPCOLS|WRAPROWS)\s*\(/iu;
const CELL = String.raw`\$?[A-Z]{1,3}\$?\d*`;
const OPERATOR = String.raw`\s*[-+*/^&=<>]\s*`;
/** A range next to an operator. A wrong match, for example in a text, changes no result. */
const RANGE_ARITHMETIC = new RegExp(
  String.raw`:${CELL}${OPERATOR}|${OPERATOR}(?:'[^']+'!|[\p{L}\p{N}_.]+!)?${CELL}:${CELL}`,
  'iu',
);

export function isArrayFormula(formula: string): boolean {
  return ARRAY_FUNCTIONS.test(formula) || RANGE_ARITHMETIC.test(formula);
}

const SHEET = /^xl\/worksheets\/[^/]+\.xml$/;
const METADATA = `<?xml version="1.0" encoding="UTF-8" standalone="yes"?>
<metadata xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main" xmlns:xda="http://schemas.microsoft.com/office/spreadsheetml/2017/dynamicarray"><metadataTypes count="1"><metadataType name="XLDAPR" minSupportedVersion="120000" copy="1" pasteAll="1" pasteValues="1" merge="1" splitFirst="1" rowColShift="1" clearFormats="1" clearComments="1" assign="1" coerce="1" cellMeta="1"/></metadataTypes><futureMetadata name="XLDAPR" count="1"><bk><extLst><ext uri="{bdbb8cdc-fa1e-496e-a857-3c3f30c029c3}"><xda:dynamicArrayProperties fDynamic="1" fCollapsed="0"/></ext></extLst></bk></futureMetadata><cellMetadata count="1"><bk><rc t="1" v="0"/></bk></cellMetadata></metadata>`;
const CONTENT_TYPE =
  '<Override PartName="/xl/metadata.xml" ContentType="application/vnd.openxmlformats-officedocument.spreadsheetml.sheetMetadata+xml"/>';
const RELATIONSHIP =
  '<Relationship Id="rIdMetadata" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/sheetMetadata" Target="metadata.xml"/>';

/** Lets the results continue in the cells below and beside the formula. ExcelJS can't write that. */
export function withSpillingFormulas(file: Uint8Array): Uint8Array {
  const parts = unzipSync(file);
  const change = (name: string, edit: (xml: string) => string) => {
    const part = parts[name];
    if (part) parts[name] = strToU8(edit(strFromU8(part)));
  };
  for (const name of Object.keys(parts).filter((part) => SHEET.test(part)))
    change(name, (xml) => xml.replace(/<c ([^<>]*)>(?=<f t="array")/g, '<c $1 cm="1">'));
  change('[Content_Types].xml', (xml) => xml.replace('</Types>', `${CONTENT_TYPE}</Types>`));
  change('xl/_rels/workbook.xml.rels', (xml) => xml.replace('</Relationships>', `${RELATIONSHIP}</Relationships>`));
  return zipSync({ ...parts, 'xl/metadata.xml': strToU8(METADATA) });
}
