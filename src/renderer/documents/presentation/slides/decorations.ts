/** Reads the elements of the layout and the master that show behind the slide. */
import { attributeOf, childOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { flagAttribute } from '../drawing/numbers.ts';
import type { SlideElement } from '../model/elements.ts';
import { fillSlideNumberFields } from '../text/runChanges.ts';
import { noAnchor } from './anchors.ts';
import { MAX_SLIDE_ELEMENTS } from './groups.ts';
import type { SlideReadContext } from './readContext.ts';
import { readSlideElement } from './slideElement.ts';
import { hidesMasterShapes, type SlideLayers } from './slideModel.ts';

/** Footer, slide number and date. */
const FIELDS = ['ftr', 'sldNum', 'dt'] as const;
type Field = (typeof FIELDS)[number];

const ELEMENTS = new Set(['p:sp', 'p:pic', 'p:grpSp', 'p:graphicFrame', 'p:cxnSp', 'mc:AlternateContent']);
const NON_VISUAL = ['p:nvSpPr', 'p:nvPicPr', 'p:nvGraphicFramePr'];

export interface DecoratedSlide {
  shell?: XmlElement;
  elements: readonly SlideElement[];
  /** From 1. Missing if the presentation doesn't list the slide. */
  number?: number;
}

/** `contextOf` returns the context for reading the elements of a layer. */
export function readSlideDecorations(
  { shell, elements, number }: DecoratedSlide,
  { layout, master }: SlideLayers,
  contextOf: (layer: keyof SlideLayers) => SlideReadContext,
): SlideElement[] {
  const own = new Set(elements.map((element) => ('placeholder' in element ? element.placeholder : undefined)));
  const missing = FIELDS.filter((field) => showsField([layout, master], field) && !own.has(field));
  const ofLayout = new Set(layoutElements(layout).map(placeholderType));
  const hidesMaster = hidesMasterShapes(shell);
  return [
    ...readPartShapes(master, contextOf('master'), {
      fields: missing.filter((field) => !ofLayout.has(field)),
      hideShapes: hidesMaster || hidesMasterShapes(layout),
      number,
    }),
    ...readPartShapes(layout, contextOf('layout'), { fields: missing, hideShapes: hidesMaster, number }),
  ];
}

/** The field shows if the layout or the master enables it and neither disables it. */
function showsField(layers: readonly (XmlElement | undefined)[], field: Field): boolean {
  const settings = layers.flatMap((layer) => {
    const element = childOf(layer, 'p:hf');
    return element ? [flagAttribute(element, field) ?? true] : [];
  });
  return settings.length > 0 && settings.every(Boolean);
}

function layoutElements(root: XmlElement | undefined): readonly XmlElement[] {
  return childOf(root, 'p:cSld', 'p:spTree')?.children.filter(({ name }) => ELEMENTS.has(name)) ?? [];
}

function placeholderType(element: XmlElement): string | undefined {
  const holder = element.children.find(({ name }) => NON_VISUAL.includes(name));
  const placeholder = childOf(holder, 'p:nvPr', 'p:ph');
  return placeholder && (attributeOf(placeholder, 'type') ?? 'body');
}

/** Title and body placeholders of layouts only contain prompts, so they never show. */
export function readPartShapes(
  root: XmlElement | undefined,
  context: SlideReadContext,
  { fields, hideShapes, number }: { fields: readonly Field[]; hideShapes: boolean; number?: number },
): SlideElement[] {
  const shown = layoutElements(root).flatMap((element, index) => {
    const type = placeholderType(element);
    const isShown = type ? element.name === 'p:sp' && fields.some((field) => field === type) : !hideShapes;
    return isShown ? visibleParts(readSlideElement(element, noAnchor(-(index + 1)), context)) : [];
  });
  const elements = shown.slice(0, MAX_SLIDE_ELEMENTS);
  if (number !== undefined) for (const element of elements) fillSlideNumberFields(element, number);
  return elements;
}

/** Skips passthrough elements, except for the preview of an embedded object. */
function visibleParts(element: SlideElement): SlideElement[] {
  if (element.type !== 'passthrough') return [element];
  return element.previewPicture ? [element.previewPicture] : [];
}
