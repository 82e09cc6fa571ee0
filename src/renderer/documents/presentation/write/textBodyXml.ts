/** Writes the text of a shape or cell. */
import { childOf, childrenOf, type XmlElement, xmlOf } from '../../../../shared/office/xmlElements.ts';
import type { Sides } from '../model/appearance.ts';
import type { TextBody } from '../model/text.ts';
import { changedParagraphs, paragraphXml, patchParagraphs } from './paragraphXml.ts';
import { fragmentElement } from './xmlEdits.ts';

const ANCHORS = { top: undefined, middle: 'ctr', bottom: 'b' } as const;

/** Takes a `p:txBody` or `a:txBody`. Only writes changed paragraphs. */
export function patchTextBody(text: TextBody, before: TextBody, bodyXml: string): string {
  const paraIndices = changedParagraphs(text, before);
  if (paraIndices.length === 0 && text.paragraphs.length === before.paragraphs.length) return bodyXml;
  return patchParagraphs(text, bodyXml, { before, paraIndices }) ?? replaceParagraphs(text, before, bodyXml);
}

/** Used if paragraphs were added or removed. New ones copy the properties of the paragraph at the same index. */
function replaceParagraphs(text: TextBody, before: TextBody, bodyXml: string): string {
  const body = fragmentElement(bodyXml);
  const elements = childrenOf(body, 'a:p');
  if (!body) return bodyXml;
  const known = before.paragraphs.map((paragraph) => JSON.stringify(paragraph));
  const written = text.paragraphs.map((paragraph, index) => {
    const same = known.indexOf(JSON.stringify(paragraph));
    const place = same >= 0 ? same : Math.min(index, elements.length - 1);
    const [element, old] = [elements[place], before.paragraphs[place]];
    if (same >= 0 && element) return xmlOf(element);
    return paragraphXml(paragraph, element && old && { element, paragraph: old });
  });
  return bodyWith(body, written.join(''));
}

/** Keeps the body properties and list styles. A text body needs at least one paragraph. */
function bodyWith(body: XmlElement, paragraphs: string): string {
  const properties = childOf(body, 'a:bodyPr');
  const styles = childOf(body, 'a:lstStyle');
  const tag = body.source.slice(body.start, body.contentStart).replace(/\s*\/>$/, '>');
  const kept = (properties ? xmlOf(properties) : '<a:bodyPr/>') + (styles ? xmlOf(styles) : '');
  return `${tag}${kept}${paragraphs || '<a:p/>'}</${body.name}>`;
}

/** Takes a `p:sp` and writes all of its paragraphs from the model. */
export function replaceTextBodyParagraphs({ text }: { text?: TextBody }, shape: string): string {
  const paragraphs = (text?.paragraphs ?? []).map((paragraph) => paragraphXml(paragraph, undefined)).join('');
  const body = childOf(fragmentElement(shape), 'p:txBody');
  if (!body) return insertTextBody(text, shape, paragraphs || '<a:p/>');
  return shape.slice(0, body.start) + bodyWith(body, paragraphs) + shape.slice(body.end);
}

/** Inserts the text after the style or the properties of the shape. Pictures and connectors can't have text. */
export function insertTextBody(text: Pick<TextBody, 'anchor'> | undefined, shape: string, paragraphs: string): string {
  const element = fragmentElement(shape);
  if (element?.name !== 'p:sp') return shape;
  const anchor = ANCHORS[text?.anchor ?? 'top'];
  const properties = anchor ? `<a:bodyPr anchor="${anchor}"/>` : '<a:bodyPr/>';
  const body = `<p:txBody>${properties}<a:lstStyle/>${paragraphs}</p:txBody>`;
  const before = childOf(element, 'p:style') ?? childOf(element, 'p:spPr');
  const at = before?.end ?? element.contentEnd;
  return shape.slice(0, at) + body + shape.slice(at);
}

export interface BodySpec {
  wrap?: string;
  insetsEmu?: Sides;
  anchor?: 't' | 'ctr' | 'b';
  autofit?: TextBody['autofit'];
}

export function newBodyPropertiesXml({ wrap = 'square', insetsEmu, anchor, autofit = 'none' }: BodySpec): string {
  const insets =
    insetsEmu && (['l', 't', 'r', 'b'] as const).map((side) => ` ${side}Ins="${Math.round(insetsEmu[side])}"`);
  const tag = `a:bodyPr wrap="${wrap}" rtlCol="0"${insets?.join('') ?? ''}${anchor ? ` anchor="${anchor}"` : ''}`;
  if (autofit === 'none') return `<${tag}/>`;
  return `<${tag}>${autofit === 'shrink' ? '<a:normAutofit/>' : '<a:spAutoFit/>'}</a:bodyPr>`;
}
