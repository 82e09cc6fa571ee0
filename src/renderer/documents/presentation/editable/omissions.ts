/** Lists what is missing or simplified on the imported page. */
import { sniffImageKind } from '../../../../shared/assets/imageSignatures.ts';
import type { Fill, PictureAdjustments } from '../model/appearance.ts';
import type { PptxSlideModel, SlideElement } from '../model/elements.ts';
import type { TextBody } from '../model/text.ts';
import { isTableTooLarge } from './tableObjects.ts';

export type OmissionKind =
  | ('slide' | 'chart' | 'diagram' | 'table' | 'object' | 'element' | 'picture')
  | (
      | 'video'
      | 'audio'
      | 'model3d'
      | 'animation'
      | 'transition'
      | 'pictureFormat'
      | 'gradient'
      | 'pattern'
      | 'link'
      | 'effect'
      | 'notes'
      | 'comment'
      | 'bulletImage'
      | 'turnedText'
      | 'chartTable'
    );

export interface Omission {
  /** From 1. */
  slide: number;
  kind: OmissionKind;
  /** The name that the element has in the file. */
  name?: string;
}

/** Pages support these, some only after converting the file. */
const SHOWN_PICTURES = [
  'image/png',
  'image/jpeg',
  'image/webp',
  'image/gif',
  'image/bmp',
  'image/svg+xml',
  'image/tiff',
];

/** Lists each combination of kind and name once per slide. */
export function listOmissions(slide: PptxSlideModel, number: number): Omission[] {
  const found: Omission[] = [];
  const add = (kind: OmissionKind, name?: string) => {
    if (!found.some((each) => each.kind === kind && each.name === name)) found.push({ slide: number, kind, name });
  };
  // Both are after the elements in the slide's XML.
  if (slide.bodySuffix.includes('<p:timing')) add('animation');
  // Without an effect, it only contains the speed or the time.
  if (/<p:transition(?:\s[^>]*)?>\s*<(?!\/)/.test(slide.bodySuffix)) add('transition');
  if (slide.background) addFill(slide.background, add);
  for (const element of [...(slide.decorations ?? []), ...slide.elements]) addElement(element, add);
  return found;
}

type Add = (kind: OmissionKind, name?: string) => void;

function addElement(element: SlideElement, add: Add): void {
  const { name } = element;
  if (element.hyperlink) add('link');
  switch (element.type) {
    case 'group':
      for (const child of element.children) addElement(child, add);
      return;
    case 'picture':
      if (element.reflection || element.glow || element.softEdge || isRecolored(element)) add('effect');
      if (element.media) add(element.media.kind, name);
      if (element.model3d) add('model3d', name);
      // A picture without a file is only linked. Links are never loaded.
      if (!element.mediaRef && !element.media && !element.model3d) add('picture', name);
      return;
    case 'text':
    case 'shape':
      if (element.reflection || element.glow) add('effect');
      if (element.fill) addFill(element.fill, add, name);
      addText(element.text, add);
      return;
    case 'table':
      if (isTableTooLarge(element)) add('table', name);
      for (const { text, isTurned } of element.rows.flat()) {
        addText(text, add);
        if (isTurned && text?.paragraphs.some(({ runs }) => runs.some((run) => run.text.trim()))) add('turnedText');
      }
      return;
    case 'chart':
      if (element.chart.dataTable) add('chartTable', name);
      return;
    case 'passthrough':
      if (element.previewPicture) addElement(element.previewPicture, add);
      else if (!element.previewShapes && !element.noChip) add(PASSTHROUGH_KINDS[element.kind], name);
  }
}

function addText(text: TextBody | undefined, add: Add): void {
  for (const { bullet, runs } of text?.paragraphs ?? []) {
    if (bullet?.type === 'blip' && runs.some((run) => run.text)) add('bulletImage');
    for (const run of runs) {
      if (run.hyperlink) add('link');
      if (run.reflection || run.glow) add('effect');
    }
  }
}

const PASSTHROUGH_KINDS = {
  chart: 'chart',
  smartart: 'diagram',
  table: 'table',
  ole: 'object',
  unknown: 'element',
} as const;

const isRecolored = ({ duotone, clrChange, lum, biLevel }: PictureAdjustments) =>
  Boolean(duotone || clrChange || lum || biLevel);

/** Gradients that follow the outline of the shape become round ones. */
function addFill(fill: Fill, add: Add, name?: string): void {
  if (fill.type === 'pattern') add('pattern', name);
  if (fill.type === 'image' && (fill.tile || isRecolored(fill))) add('effect');
  if (fill.type === 'gradient' && (fill.path === 'rect' || fill.path === 'shape')) add('gradient', name);
}

export function isSupportedPicture(bytes: Uint8Array | undefined): boolean {
  return bytes !== undefined && SHOWN_PICTURES.includes(sniffImageKind(bytes) ?? '');
}
