/** Finds the parts of a Hangul file. Without a content list, the standard paths are used. */
import { codedError } from '../../../../../shared/errors/codedError.ts';
import type { XmlElement } from '../../../../../shared/office/xmlElements.ts';
import { type OfficeArchive, soundXmlPartOf, xmlPartOf } from '../officeArchive.ts';
import { attributeNamed, elementNamed, elementsNamed } from '../xmlNames.ts';

export interface HwpxPackage {
  header: XmlElement | undefined;
  sections: XmlElement[];
  /** The path of a binary item. */
  pathOf(itemId: string): string;
}

/**
 * Matches names such as "Contents/section0.xml" in any folder and captures the number for sorting.
 */
const SECTION = /(?:^|\/)section(\d+)\.xml$/i;

export function openHwpxPackage(archive: OfficeArchive): HwpxPackage {
  // Checked before anything else is read, so that an encrypted file is reported as such and not as
  // an invalid one.
  if (elementNamed(soundXmlPartOf(archive, 'META-INF/manifest.xml'), 'encryption-data'))
    throw codedError('office_file_encrypted');
  const root = attributeNamed(elementNamed(soundXmlPartOf(archive, 'META-INF/container.xml'), 'rootfile'), 'full-path');
  const content = soundXmlPartOf(archive, root ?? '') ?? soundXmlPartOf(archive, 'Contents/content.hpf');
  const items = new Map(
    elementsNamed(content, 'item').map((item) => [attributeNamed(item, 'id'), attributeNamed(item, 'href') ?? '']),
  );
  // The order of the references is the reading order. References to other parts, such as the
  // header, and to sections that the archive lacks are dropped.
  const listed = elementsNamed(content, 'itemref')
    .map((item) => items.get(attributeNamed(item, 'idref')) ?? '')
    .filter((path) => SECTION.test(path) && archive.has(path));
  const numberOf = (path: string) => Number(SECTION.exec(path)?.[1]);
  const found = [...archive.keys()].filter((path) => SECTION.test(path));
  // Sorted by number, because by name "section10.xml" would come before "section2.xml".
  const paths = listed.length > 0 ? listed : found.sort((one, other) => numberOf(one) - numberOf(other));
  if (paths.length === 0) throw codedError('page_import_hwpx_invalid');
  return {
    header: xmlPartOf(archive, 'Contents/header.xml'),
    sections: paths.flatMap((path) => xmlPartOf(archive, path) ?? []),
    // Falls back to the usual folder if the content list doesn't lead to a file. The dot after the
    // id keeps "image1" from matching "image10.png". An unknown item gives an empty path.
    pathOf(itemId) {
      const path = items.get(itemId) ?? '';
      if (archive.has(path)) return path;
      return [...archive.keys()].find((name) => name.startsWith(`BinData/${itemId}.`)) ?? '';
    },
  };
}
