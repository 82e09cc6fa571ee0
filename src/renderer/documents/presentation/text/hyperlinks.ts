import { attributeOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import type { TextRun } from '../model/text.ts';

/** Maps relationship ids to a URL, or to "slide:" and the index of a slide. */
export type HyperlinkRels = ReadonlyMap<string, string>;

const SHOW_JUMPS: Readonly<Record<string, string>> = {
  nextslide: 'next',
  previousslide: 'previous',
  firstslide: 'first',
  lastslide: 'last',
  lastslideviewed: 'back',
  endshow: 'end',
};

/** Returns a code for the navigation buttons of a slide show, undefined for other actions. */
export function hyperlinkActionCode(action: string | undefined): string | undefined {
  const jump = /^ppaction:\/\/hlinkshowjump\?jump=(\w+)$/i.exec(action ?? '')?.[1]?.toLowerCase();
  return jump && Object.hasOwn(SHOW_JUMPS, jump) ? SHOW_JUMPS[jump] : undefined;
}

type HyperlinkFields = Pick<TextRun, 'hyperlink' | 'hyperlinkRId' | 'hyperlinkAction' | 'hyperlinkTooltip'>;

export function readHyperlink(click: XmlElement | undefined, targets: HyperlinkRels | undefined): HyperlinkFields {
  const id = attributeOf(click, 'r:id');
  const action = attributeOf(click, 'action');
  const code = hyperlinkActionCode(action);
  if (id === undefined && !code) return {};
  return {
    hyperlinkRId: id ?? '',
    hyperlink: code ? `action:${code}` : targets?.get(id ?? ''),
    hyperlinkAction: action,
    hyperlinkTooltip: attributeOf(click, 'tooltip'),
  };
}
