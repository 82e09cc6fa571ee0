/** Reads `mc:AlternateContent`: one version for newer programs and a fallback for older ones. */
import { attributeOf, childOf, childrenOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { decimalNumber } from '../drawing/numbers.ts';
import { readTransform } from '../drawing/transforms.ts';
import { readGraphicFrame } from '../frames/graphicFrame.ts';
import type { ElementAnchor, PictureElement, SlideElement } from '../model/elements.ts';
import { makePassthrough } from './passthrough.ts';
import { readPictureElement } from './pictures.ts';
import type { SlideReadContext } from './readContext.ts';
import { readShape } from './shapes.ts';

/** Uses the newer version only for charts and tables that we can read, and the fallback for everything else. */
export function readAlternateContent(
  block: XmlElement,
  anchor: ElementAnchor,
  context: SlideReadContext,
): SlideElement {
  const choices = childrenOf(block, 'mc:Choice');
  for (const choice of choices) {
    const frame = childOf(choice, 'p:graphicFrame');
    const element = frame && readGraphicFrame(frame, anchor, context);
    if (element && element.type !== 'passthrough') return element;
  }
  const fallback = childOf(block, 'mc:Fallback');
  const picture = childOf(fallback, 'p:pic');
  if (picture) return asShownNewly(readPictureElement(picture, anchor, context), choices, context);
  const shape = childOf(fallback, 'p:sp');
  return shape ? readShape(shape, anchor, context) : { ...makePassthrough(anchor, 'unknown'), noChip: true };
}

/** Adds the 3D model of the newer version to the fallback picture. */
function asShownNewly(
  picture: PictureElement,
  choices: readonly XmlElement[],
  { model3dRels }: SlideReadContext,
): PictureElement {
  const models = choices.flatMap(
    (choice) => childOf(choice, 'p:graphicFrame', 'a:graphic', 'a:graphicData', 'am3d:model3d') ?? [],
  );
  const model = models[0];
  if (model) {
    const rotation = childOf(model, 'am3d:trans', 'am3d:rot');
    const angle = (name: string) => decimalNumber(attributeOf(rotation, name)) ?? 0;
    const target = model3dRels?.get(attributeOf(model, 'r:embed') ?? '');
    return { ...picture, model3d: { target, rot: { ax: angle('ax'), ay: angle('ay'), az: angle('az') } } };
  }
  const inks = choices.flatMap((choice) => childOf(choice, 'p:contentPart', 'p14:xfrm') ?? []);
  return inks[0] ? { ...picture, transform: readTransform(inks[0]) } : picture;
}
