/** Reads the elements of the layout and the master that show behind the slide. */
import { childOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import type { SlideElement } from '../model/elements.ts';
import { fillSlideNumberFields } from '../text/runChanges.ts';
import { noAnchor } from './anchors.ts';
import { MAX_SLIDE_ELEMENTS } from './groups.ts';
import type { SlideReadContext } from './readContext.ts';
import { readSlideElement } from './slideElement.ts';
import { hidesMasterShapes, type SlideLayers } from './slideModel.ts';

const ELEMENTS = new Set(['p:sp', 'p:pic', 'p:grpSp', 'p:graphicFrame', 'p:cxnSp', 'mc:AlternateContent']);
const NON_VISUAL = ['p:nvSpPr', 'p:nvPicPr', 'p:nvGraphicFramePr'];

export interface DecoratedSlide {
  shell?: XmlElement;
  /** From 1. Missing if the presentation doesn't list the slide. */
  number?: number;
}

/** `contextOf` returns the context for reading the elements of a layer. */
export function readSlideDecorations(
  { shell, number }: DecoratedSlide,
  { layout, master }: SlideLayers,
  contextOf: (layer: keyof SlideLayers) => SlideReadContext,
): SlideElement[] {
  if (hidesMasterShapes(shell)) return [];
  return [
    ...(hidesMasterShapes(layout) ? [] : readLayer(master, contextOf('master'), number)),
    ...readLayer(layout, contextOf('layout'), number),
  ];
}

/**
 * Skips placeholders: those for titles and texts contain prompts, and a footer, date or slide number only shows if the
 * slide has its own.
 */
function readLayer(root: XmlElement | undefined, context: SlideReadContext, number?: number): SlideElement[] {
  const elements = layoutElements(root)
    .flatMap((element, index) =>
      isPlaceholder(element) ? [] : visibleParts(readSlideElement(element, noAnchor(-(index + 1)), context)),
    )
    .slice(0, MAX_SLIDE_ELEMENTS);
  if (number !== undefined) for (const element of elements) fillSlideNumberFields(element, number);
  return elements;
}

function layoutElements(root: XmlElement | undefined): readonly XmlElement[] {
  return childOf(root, 'p:cSld', 'p:spTree')?.children.filter(({ name }) => ELEMENTS.has(name)) ?? [];
}

function isPlaceholder(element: XmlElement): boolean {
  const holder = element.children.find(({ name }) => NON_VISUAL.includes(name));
  return childOf(holder, 'p:nvPr', 'p:ph') !== undefined;
}

/** Skips passthrough elements, except for the preview of an embedded object. */
function visibleParts(element: SlideElement): SlideElement[] {
  if (element.type !== 'passthrough') return [element];
  return element.previewPicture ? [element.previewPicture] : [];
}
