/** Writes a page as a Hangul document on A4. */
import type { PageBlock } from '../../../src/shared/pages/pageBlocks.ts';
import { cutText } from '../../../src/shared/records/texts.ts';
import { writeHwpxSection } from './hwpxSection.ts';
import { createShapeBook } from './hwpxShapeBook.ts';
import { headerXml } from './hwpxTemplate/header.ts';
import {
  containerDescriptionPart,
  containerPart,
  contentPart,
  manifestPart,
  settingsPart,
  versionPart,
} from './hwpxTemplate/packageParts.ts';
import { type FlowItem, pageFlow } from './pageFlow.ts';
import type { VettedPicture } from './pictureInfo.ts';
import { xmlPart } from './xml.ts';
import { writeZip } from './zipWrite.ts';

const PREVIEW_LENGTH = 1000;

export function writeHwpx({
  title,
  blocks,
  pictures,
}: {
  title: string;
  blocks: readonly PageBlock[];
  /** Pictures by the id of their image block. */
  pictures?: ReadonlyMap<unknown, VettedPicture>;
}): Uint8Array<ArrayBuffer> {
  const flow = pageFlow(blocks, { pictures });
  const shapes = createShapeBook();
  const section = writeHwpxSection(flow, shapes);
  const placed = section.pictures.map((picture) => ({ ...picture, href: `BinData/${picture.id}.${picture.ext}` }));
  return writeZip([
    // Must be the first entry: readers identify the file by it.
    { name: 'mimetype', data: 'application/hwp+zip', store: true },
    versionPart(),
    xmlPart('Contents/header.xml', headerXml(shapes.added())),
    xmlPart('Contents/section0.xml', section.xml),
    ...placed.map(({ href, data }) => ({ name: href, data, store: true })),
    { name: 'Preview/PrvText.txt', data: previewText(flow) },
    settingsPart(),
    containerDescriptionPart(),
    contentPart(title, placed),
    containerPart(),
    manifestPart(),
  ]);
}

/** Plain text that file managers show as a preview. */
function previewText(flow: readonly FlowItem[]): string {
  const paragraphs = flow.filter((item) => item.type === 'paragraph');
  const text = paragraphs.map(({ runs }) => runs.map((run) => run.text).join('')).join('\r\n');
  return `${cutText(text, PREVIEW_LENGTH)}\r\n`;
}
