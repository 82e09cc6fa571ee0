/** Removes the macro project of an Excel file. */
import { codedError } from '../../../../../shared/errors/codedError.ts';
import { decodeXmlText } from '../../../../../shared/office/xmlElements.ts';
import { closePackage, openPackage, type PackageFiles, textPart, writeTextPart } from './packageFiles.ts';

const TYPES = '[Content_Types].xml';
const RELATIONSHIPS = 'xl/_rels/workbook.xml.rels';
const XLSX_MAIN = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet.main+xml';
const XLSM_MAIN = 'application/vnd.ms-excel.sheet.macroEnabled.main+xml';
const RELATIONSHIP = /<(?:\w+:)?Relationship\s[^>]*\/>/g;
const OVERRIDE = /<(?:\w+:)?Override\s[^>]*\/>/g;
const DEFAULT = /<(?:\w+:)?Default\s[^>]*\/>/g;

export function xlsmToXlsx(bytes: Uint8Array): Uint8Array {
  const files = openPackage(bytes);
  const types = textPart(files, TYPES);
  const relationships = textPart(files, RELATIONSHIPS);
  if (!types?.includes(XLSM_MAIN) || !relationships || !files.has('xl/workbook.xml')) throw unsupported('type');
  // An xlsx file can't contain these sheets, so the result would be damaged.
  if (/macrosheet|dialogsheet/i.test(types)) throw unsupported('macros');

  const removed = new Set<string>();
  const keptRelationships = relationships.replace(RELATIONSHIP, (element) => {
    if (!attribute(element, 'Type').endsWith('/vbaProject')) return element;
    if (attribute(element, 'TargetMode') !== 'External') removed.add(partName('xl/', attribute(element, 'Target')));
    return '';
  });
  if (keptRelationships.includes('/vbaProject"')) throw unsupported('macros');
  for (const part of [...removed]) for (const signature of signaturesOf(files, part)) removed.add(signature);
  for (const part of removed) files.delete(part);

  writeTextPart(files, RELATIONSHIPS, keptRelationships);
  writeTextPart(files, TYPES, typesWithoutMacros(types, removed, files));
  return closePackage(files);
}

/** Returns the parts to which the macro project refers, and its own relationships. */
function signaturesOf(files: PackageFiles, part: string): string[] {
  const folder = part.slice(0, part.lastIndexOf('/') + 1);
  const own = `${folder}_rels/${part.slice(folder.length)}.rels`;
  const text = textPart(files, own);
  if (text === null) return [];
  const targets = (text.match(RELATIONSHIP) ?? []).filter((element) => attribute(element, 'TargetMode') !== 'External');
  return [own, ...targets.map((element) => partName(folder, attribute(element, 'Target')))];
}

function typesWithoutMacros(types: string, removed: ReadonlySet<string>, files: PackageFiles): string {
  const kept = types
    .replace(XLSM_MAIN, XLSX_MAIN)
    .replace(OVERRIDE, (element) => (removed.has(partName('', attribute(element, 'PartName'))) ? '' : element));
  const overridden = new Set(
    (kept.match(OVERRIDE) ?? []).map((element) => partName('', attribute(element, 'PartName'))),
  );
  return kept.replace(DEFAULT, (element) => {
    if (!element.includes('vbaProject')) return element;
    const ending = `.${attribute(element, 'Extension').toLowerCase()}`;
    const isNeeded = [...files.keys()].some((name) => !overridden.has(name) && name.toLowerCase().endsWith(ending));
    return isNeeded ? element : '';
  });
}

/** A target that starts with "/" is relative to the root of the package. */
function partName(folder: string, target: string): string {
  const pieces: string[] = [];
  for (const piece of (target.startsWith('/') ? target : folder + target).split('/')) {
    if (piece === '..') pieces.pop();
    else if (piece && piece !== '.') pieces.push(piece);
  }
  return pieces.join('/');
}

function attribute(element: string, name: string): string {
  const [, , value = ''] = new RegExp(`\\s${name}\\s*=\\s*(["'])(.*?)\\1`, 's').exec(element) ?? [];
  return decodeXmlText(value);
}

function unsupported(reason: 'type' | 'macros') {
  return codedError('office_unsupported_file', { reason });
}
