/** Builds small presentations for tests. */
import { zipSync } from 'fflate';
import type { PptxSlideModel } from './model/elements.ts';
import type { PptxPackage } from './package/pptxPackage.ts';
import { readSlide } from './slides/readSlide.ts';

const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const NAMESPACES = [
  'xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"',
  `xmlns:r="${OFFICE}"`,
  'xmlns:p="http://schemas.openxmlformats.org/presentationml/2006/main"',
].join(' ');

/** Maps part paths to their content. */
export type DeckParts = Record<string, string | Uint8Array>;

export interface DeckSlide {
  /** The elements of the shape tree. */
  elements?: string;
  /** XML before the shape tree, such as a background. */
  before?: string;
  /** XML after `p:cSld`, such as animations. */
  after?: string;
  attributes?: string;
  /** Additional relationships by id: the end of the type, and the target. */
  rels?: Readonly<Record<string, readonly [type: string, target: string]>>;
}

export interface DeckOptions {
  slides?: readonly DeckSlide[];
  layout?: DeckSlide;
  master?: DeckSlide & { textStyles?: string };
  theme?: string;
  presentation?: string;
  parts?: DeckParts;
}

export function deckParts({
  slides = [{}],
  layout = {},
  master = {},
  theme = THEME,
  presentation = '',
  parts = {},
}: DeckOptions = {}): DeckParts {
  const numbers = slides.map((_, index) => index + 1);
  const ids = numbers.map((number) => `<p:sldId id="${255 + number}" r:id="rId${number}"/>`).join('');
  const slideRels = numbers.map((number) => [`rId${number}`, ['slide', `slides/slide${number}.xml`]] as const);
  const types = numbers.map((number) => typeOf(`ppt/slides/slide${number}.xml`, 'slide')).join('');
  return {
    '[Content_Types].xml': `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="xml" ContentType="application/xml"/><Default Extension="png" ContentType="image/png"/>${typeOf('ppt/presentation.xml', 'presentation.main')}${typeOf('ppt/slideMasters/slideMaster1.xml', 'slideMaster')}${typeOf('ppt/slideLayouts/slideLayout1.xml', 'slideLayout')}<Override PartName="/ppt/theme/theme1.xml" ContentType="application/vnd.openxmlformats-officedocument.theme+xml"/>${types}</Types>`,
    '_rels/.rels': relationships({ rId1: ['officeDocument', 'ppt/presentation.xml'] }),
    'ppt/presentation.xml': `<p:presentation ${NAMESPACES}><p:sldMasterIdLst><p:sldMasterId id="2147483648" r:id="rIdM"/></p:sldMasterIdLst><p:sldIdLst>${ids}</p:sldIdLst><p:sldSz cx="9144000" cy="6858000"/><p:notesSz cx="6858000" cy="9144000"/>${presentation}</p:presentation>`,
    'ppt/_rels/presentation.xml.rels': relationships({
      ...Object.fromEntries(slideRels),
      rIdM: ['slideMaster', 'slideMasters/slideMaster1.xml'],
    }),
    'ppt/theme/theme1.xml': theme,
    'ppt/slideMasters/slideMaster1.xml': slidePart('sldMaster', {
      ...master,
      after: `<p:clrMap bg1="lt1" tx1="dk1" bg2="lt2" tx2="dk2" accent1="accent1" accent2="accent2" accent3="accent3" accent4="accent4" accent5="accent5" accent6="accent6" hlink="hlink" folHlink="folHlink"/><p:sldLayoutIdLst><p:sldLayoutId id="2147483649" r:id="rId1"/></p:sldLayoutIdLst>${master.after ?? ''}${master.textStyles ?? ''}`,
    }),
    'ppt/slideMasters/_rels/slideMaster1.xml.rels': relationships({
      rId1: ['slideLayout', '../slideLayouts/slideLayout1.xml'],
      rId2: ['theme', '../theme/theme1.xml'],
      ...master.rels,
    }),
    'ppt/slideLayouts/slideLayout1.xml': slidePart('sldLayout', layout),
    'ppt/slideLayouts/_rels/slideLayout1.xml.rels': relationships({
      rIdM: ['slideMaster', '../slideMasters/slideMaster1.xml'],
      ...layout.rels,
    }),
    ...Object.fromEntries(
      slides.flatMap((slide, index) => [
        [`ppt/slides/slide${index + 1}.xml`, slidePart('sld', slide)],
        [
          `ppt/slides/_rels/slide${index + 1}.xml.rels`,
          relationships({ rIdL: ['slideLayout', '../slideLayouts/slideLayout1.xml'], ...slide.rels }),
        ],
      ]),
    ),
    ...parts,
  };
}

export function deckBytes(options: DeckOptions = {}): Uint8Array<ArrayBuffer> {
  return zipParts(deckParts(options));
}

/** Creates an opened package without zipping. */
export function testPackage(parts: DeckParts): PptxPackage {
  const encoder = new TextEncoder();
  const entries = Object.entries(parts).map(([path, part]) => {
    const bytes = typeof part === 'string' ? encoder.encode(part) : part.slice();
    return [path, bytes] as const;
  });
  return { entries: new Map(entries), originalHash: '' };
}

/** Reads the first slide of a deck. */
export function readTestSlide(options: DeckOptions): PptxSlideModel {
  const slide = readSlide(testPackage(deckParts(options)), 'ppt/slides/slide1.xml');
  if (!slide) throw new Error('The deck has no slide');
  return slide;
}

export function zipParts(parts: DeckParts): Uint8Array<ArrayBuffer> {
  const encoder = new TextEncoder();
  const files = Object.entries(parts).map(([path, part]) => [
    path,
    typeof part === 'string' ? encoder.encode(part) : part,
  ]);
  return zipSync(Object.fromEntries(files));
}

function typeOf(path: string, kind: string): string {
  const type = `application/vnd.openxmlformats-officedocument.presentationml.${kind}+xml`;
  return `<Override PartName="/${path}" ContentType="${type}"/>`;
}

export function relationships(entries: Readonly<Record<string, readonly [type: string, target: string]>>): string {
  const written = Object.entries(entries).map(
    ([id, [type, target]]) => `<Relationship Id="${id}" Type="${OFFICE}/${type}" Target="${target}"/>`,
  );
  return `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">${written.join('')}</Relationships>`;
}

function slidePart(name: string, { elements = '', before = '', after = '', attributes = '' }: DeckSlide): string {
  const tree = `<p:spTree><p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr/>${elements}</p:spTree>`;
  return `<p:${name} ${NAMESPACES} ${attributes}><p:cSld>${before}${tree}</p:cSld>${after}</p:${name}>`;
}

export interface TestShape {
  id?: number;
  name?: string;
  /** The placeholder element. */
  placeholder?: string;
  /** Whether it is a text box. */
  attributes?: string;
  txBox?: boolean;
  place?: readonly [x: number, y: number, cx: number, cy: number];
  /** Shape properties after the position. */
  look?: string;
  style?: string;
  /** The paragraphs, or a complete `p:txBody`. */
  text?: string;
}

export function shapeXml({
  id = 2,
  name = 'Shape',
  placeholder = '',
  txBox,
  place,
  look = '',
  style = '',
  text,
}: TestShape = {}): string {
  const [x, y, cx, cy] = place ?? [];
  const xfrm = place ? `<a:xfrm><a:off x="${x}" y="${y}"/><a:ext cx="${cx}" cy="${cy}"/></a:xfrm>` : '';
  const body =
    text === undefined
      ? ''
      : text.startsWith('<p:txBody')
        ? text
        : `<p:txBody><a:bodyPr/><a:lstStyle/>${text}</p:txBody>`;
  return `<p:sp><p:nvSpPr><p:cNvPr id="${id}" name="${name}"/><p:cNvSpPr${txBox ? ' txBox="1"' : ''}/><p:nvPr>${placeholder}</p:nvPr></p:nvSpPr><p:spPr>${xfrm}${look}</p:spPr>${style}${body}</p:sp>`;
}

/** One paragraph with one run. */
export function paragraphXml(text: string, { run = '', paragraph = '' } = {}): string {
  return `<a:p>${paragraph}<a:r><a:rPr lang="en-US"${run.startsWith('<') ? `>${run}</a:rPr>` : ` ${run}/>`}<a:t>${text}</a:t></a:r></a:p>`;
}

const COLORS = {
  dk1: '000000',
  lt1: 'FFFFFF',
  dk2: '44546A',
  lt2: 'E7E6E6',
  accent1: '4472C4',
  accent2: 'ED7D31',
  accent3: 'A5A5A5',
  accent4: 'FFC000',
  accent5: '5B9BD5',
  accent6: '70AD47',
  hlink: '0563C1',
  folHlink: '954F72',
};
const SCHEME = Object.entries(COLORS).map(([name, color]) => `<a:${name}><a:srgbClr val="${color}"/></a:${name}>`);
const PLAIN = '<a:solidFill><a:schemeClr val="phClr"/></a:solidFill>';
const LINE = `<a:ln w="6350">${PLAIN}</a:ln>`;
const EFFECT = '<a:effectStyle><a:effectLst/></a:effectStyle>';
const SHADOW =
  '<a:effectStyle><a:effectLst><a:outerShdw blurRad="57150" dist="19050" dir="5400000"><a:srgbClr val="000000"/></a:outerShdw></a:effectLst></a:effectStyle>';

export const THEME = `<a:theme xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" name="Test"><a:themeElements><a:clrScheme name="Test">${SCHEME.join('')}</a:clrScheme><a:fontScheme name="Test"><a:majorFont><a:latin typeface="Heading"/><a:ea typeface=""/><a:cs typeface=""/><a:font script="Hang" typeface="Korean Heading"/></a:majorFont><a:minorFont><a:latin typeface="Body"/><a:ea typeface=""/><a:cs typeface=""/><a:font script="Hang" typeface="Korean Body"/></a:minorFont></a:fontScheme><a:fmtScheme name="Test"><a:fillStyleLst>${PLAIN}<a:gradFill><a:gsLst><a:gs pos="0"><a:schemeClr val="phClr"/></a:gs><a:gs pos="100000"><a:srgbClr val="FFFFFF"/></a:gs></a:gsLst><a:lin ang="5400000"/></a:gradFill>${PLAIN}</a:fillStyleLst><a:lnStyleLst>${LINE}${LINE}${LINE}</a:lnStyleLst><a:effectStyleLst>${EFFECT}${EFFECT}${SHADOW}</a:effectStyleLst><a:bgFillStyleLst>${PLAIN}${PLAIN}${PLAIN}</a:bgFillStyleLst></a:fmtScheme></a:themeElements></a:theme>`;
