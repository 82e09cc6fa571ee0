/** Writes the pictures of a Word document, so that they fit on the page. */
import type { FlowPicture } from './pageFlow.ts';
import type { VettedPicture } from './pictureInfo.ts';
import { element } from './xml.ts';

/** Namespaces for drawings. The root element of the document must declare them. */
export const DRAWING_NAMESPACES = {
  'xmlns:wp': 'http://schemas.openxmlformats.org/drawingml/2006/wordprocessingDrawing',
  'xmlns:a': 'http://schemas.openxmlformats.org/drawingml/2006/main',
  'xmlns:pic': 'http://schemas.openxmlformats.org/drawingml/2006/picture',
};

const PICTURE_URI = DRAWING_NAMESPACES['xmlns:pic'];
const EMU_PER_PIXEL = 9_525;
const MAX_ENLARGEMENT = 4;
/** Text area of an A4 page with one-inch margins, in pixels. The height leaves room for the spacing around the line. */
const MAX_WIDTH = 601;
const MAX_HEIGHT = 900;

export interface DocxMedia {
  /** Path inside the package. */
  name: string;
  picture: VettedPicture;
}

export interface DocxPictures {
  media: DocxMedia[];
  /** Returns a part of a line that shows the picture. */
  add(item: Omit<FlowPicture, 'type'>): string;
}

/** `firstRelationship` is the number in the relationship id of the first picture. */
export function createDocxPictures(firstRelationship: number): DocxPictures {
  const media: DocxMedia[] = [];
  return {
    media,
    add({ picture, width }) {
      const number = media.push({ name: `media/image${media.length + 1}.${picture.ext}`, picture });
      const drawing = inlineXml(sizeOf(picture, width), number, `rId${firstRelationship + number - 1}`);
      return element('w:r', {}, element('w:drawing', {}, drawing));
    },
  };
}

function inlineXml(size: { cx: number; cy: number }, id: number, relationship: string): string {
  const name = `Picture ${id}`;
  const stretch = element('a:stretch', {}, element('a:fillRect'));
  const place = element('a:xfrm', {}, element('a:off', { x: 0, y: 0 }), element('a:ext', size));
  const picture = element(
    'pic:pic',
    {},
    element('pic:nvPicPr', {}, element('pic:cNvPr', { id, name }), element('pic:cNvPicPr')),
    element('pic:blipFill', {}, element('a:blip', { 'r:embed': relationship }), stretch),
    element('pic:spPr', {}, place, element('a:prstGeom', { prst: 'rect' }, element('a:avLst'))),
  );
  return element(
    'wp:inline',
    { distT: 0, distB: 0, distL: 0, distR: 0 },
    element('wp:extent', size),
    element('wp:docPr', { id, name }),
    element('a:graphic', {}, element('a:graphicData', { uri: PICTURE_URI }, picture)),
  );
}

function sizeOf({ width, height }: VettedPicture, shownWidth: number): { cx: number; cy: number } {
  const wanted = shownWidth > 0 ? Math.min(shownWidth, width * MAX_ENLARGEMENT) : width;
  const scale = Math.min(wanted / width, MAX_WIDTH / width, MAX_HEIGHT / height);
  const emu = (pixels: number) => Math.max(1, Math.round(pixels * scale * EMU_PER_PIXEL));
  return { cx: emu(width), cy: emu(height) };
}
