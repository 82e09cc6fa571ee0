/** Writes the runs of an edited text and keeps as much of their original XML as possible. */
import { childOf, escapeXml, type XmlElement, xmlOf } from '../../../../shared/office/xmlElements.ts';
import type { TextRun } from '../model/text.ts';
import { colorXml, FILL_ELEMENTS } from './fillXml.ts';
import { fragmentElement, setTypefaceAttribute, withAttributes, withChild } from './xmlEdits.ts';

/** A run as it was read, with its XML element. */
export interface RunSource {
  run: TextRun;
  element: XmlElement;
}

const RUN_PROPERTIES = [
  ...[
    'a:ln',
    ...FILL_ELEMENTS,
    'a:effectLst',
    'a:effectDag',
    'a:highlight',
    'a:uLnTx',
    'a:uLn',
    'a:uFillTx',
    'a:uFill',
  ],
  ...['a:latin', 'a:ea', 'a:cs', 'a:sym', 'a:hlinkClick', 'a:hlinkMouseOver', 'a:rtl', 'a:extLst'],
];

const RELATIONSHIPS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';

/** Finds the original run to copy XML from: the one at the same index, one with the same style, or a neighbor. */
export function findRunSource(run: TextRun, index: number, sources: readonly RunSource[]): RunSource | undefined {
  const same = sources[index];
  if (same && looksSame(same.run, run)) return same;
  return sources.find((source) => looksSame(source.run, run)) ?? same ?? sources.at(-1);
}

function looksSame(a: TextRun, b: TextRun): boolean {
  return (
    JSON.stringify({ ...a, text: '', paraMark: undefined }) === JSON.stringify({ ...b, text: '', paraMark: undefined })
  );
}

export function runXml(run: TextRun, source: RunSource | undefined): string {
  if (run.rawXml) return run.rawXml;
  if (source && source.run.text === run.text && source.element.name !== 'a:endParaRPr' && looksSame(source.run, run)) {
    return xmlOf(source.element);
  }
  const properties = runPropertiesXml(run, source);
  if (run.text === '\n') return `<a:br>${properties}</a:br>`;
  const text = `<a:t>${escapeXml(run.text)}</a:t>`;
  const field = source?.element.name === 'a:fld' && run.field ? source.element : undefined;
  if (!field) return `<a:r>${properties}${text}</a:r>`;
  const tag = field.source.slice(field.start, field.contentStart);
  return `${tag}${properties}${text}</a:fld>`;
}

/** Only changes properties that differ from the source. */
export function runPropertiesXml(run: TextRun, source: RunSource | undefined): string {
  const { element, run: before } = source ?? {};
  const old = element?.name === 'a:endParaRPr' ? element : childOf(element, 'a:rPr');
  let xml = old ? renamed(old) : '<a:rPr/>';
  const changes = changedAttributes(run, before);
  const properties = fragmentElement(xml);
  if (properties && Object.keys(changes).length > 0) xml = withAttributes(properties, changes);
  const put = (replaces: readonly string[], child: string) => {
    xml = withChild(xml, { order: RUN_PROPERTIES, replaces, xml: child });
  };
  if (run.color !== before?.color && run.color && !(run.colorInherited && !before)) {
    put(FILL_ELEMENTS, `<a:solidFill>${colorXml(run.color)}</a:solidFill>`);
  }
  if (run.highlight !== before?.highlight) {
    put(['a:highlight'], run.highlight ? `<a:highlight>${colorXml(run.highlight)}</a:highlight>` : '');
  }
  if (hyperlinkClickXml(run) !== hyperlinkClickXml(before ?? {})) put(['a:hlinkClick'], hyperlinkClickXml(run));
  const isOwnFont = run.fontFamily !== before?.fontFamily && (before || !run.fontImplicit);
  return isOwnFont && run.fontFamily ? setPropertiesTypeface(xml, run.fontFamily) : xml;
}

/** Turns the end mark of an empty paragraph into run properties. */
function renamed(properties: XmlElement): string {
  return xmlOf(properties)
    .replace(/^<a:endParaRPr/, '<a:rPr')
    .replace(/<\/a:endParaRPr>$/, '</a:rPr>');
}

function changedAttributes(run: TextRun, before: TextRun | undefined): Record<string, string | number> {
  const changes: Record<string, string | number> = {};
  const isChanged = (key: keyof TextRun, isInherited?: boolean) =>
    run[key] !== before?.[key] && (before || !isInherited);
  if (isChanged('fontSize', run.fontSizeImplicit) && run.fontSize) changes.sz = Math.round(run.fontSize * 100);
  if (isChanged('bold', run.boldImplicit)) changes.b = run.bold ? 1 : 0;
  if (isChanged('italic', run.italicImplicit)) changes.i = run.italic ? 1 : 0;
  if (isChanged('underline', run.underlineImplicit) || isChanged('underlineStyle')) {
    changes.u = run.underline ? (run.underlineStyle ?? 'sng') : 'none';
  }
  if (isChanged('strike') || isChanged('strikeStyle')) {
    changes.strike = run.strike ? (run.strikeStyle ?? 'sngStrike') : 'noStrike';
  }
  if (isChanged('letterSpacing')) changes.spc = Math.round((run.letterSpacing ?? 0) * 100);
  if (isChanged('baseline')) changes.baseline = Math.round((run.baseline ?? 0) * 1000);
  if (run.cap !== before?.cap && before) changes.cap = run.cap ?? 'none';
  return changes;
}

/** Takes an `a:r`. Returns it unchanged if it has no `a:rPr`. */
export function setRunTypeface(run: string, family: string): string {
  const properties = childOf(fragmentElement(run), 'a:rPr');
  if (!properties) return run;
  return run.slice(0, properties.start) + setPropertiesTypeface(xmlOf(properties), family) + run.slice(properties.end);
}

function setPropertiesTypeface(properties: string, family: string): string {
  const element = fragmentElement(properties);
  return ['a:latin', 'a:ea'].reduce((xml, name) => {
    const old = childOf(element, name);
    const font = old ? setTypefaceAttribute(xmlOf(old), family) : `<${name} typeface="${escapeXml(family)}"/>`;
    return withChild(xml, { order: RUN_PROPERTIES, replaces: [name], xml: font });
  }, properties);
}

type HyperlinkFields = Pick<TextRun, 'hyperlinkRId' | 'hyperlinkAction' | 'hyperlinkTooltip'>;

/** Returns an empty string for a run without a link. */
export function hyperlinkClickXml({ hyperlinkRId, hyperlinkAction, hyperlinkTooltip }: HyperlinkFields): string {
  if (hyperlinkRId === undefined || (!hyperlinkRId && !hyperlinkAction)) return '';
  const action = hyperlinkAction ? ` action="${escapeXml(hyperlinkAction)}"` : '';
  const tooltip = hyperlinkTooltip ? ` tooltip="${escapeXml(hyperlinkTooltip)}"` : '';
  return `<a:hlinkClick xmlns:r="${RELATIONSHIPS}" r:id="${escapeXml(hyperlinkRId)}"${action}${tooltip}/>`;
}
