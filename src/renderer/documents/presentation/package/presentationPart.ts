/** Reads the list of slides, and finds the layout, master and theme of a slide. */
import { attributeOf, childOf, childrenOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import type { PartReader } from './partReader.ts';
import { relationshipOfType, resolvePartTarget } from './relationships.ts';

export const PRESENTATION_PATH = 'ppt/presentation.xml';

export interface PresentationRecord {
  /** In EMU. */
  size: { cx: number; cy: number };
  /** The slide parts in the order of the presentation. */
  slidePaths: string[];
}

/** The parts may be missing in the package. */
export interface SlideChain {
  layoutPath?: string;
  masterPath?: string;
  themePath?: string;
}

/** 10 by 7.5 inches. */
const DEFAULT_SIZE = { cx: 9_144_000, cy: 6_858_000 };

export function readPresentation(parts: PartReader): PresentationRecord {
  const root = parts.xml(PRESENTATION_PATH);
  if (!root) throw new Error('pptx: missing ppt/presentation.xml');
  if (localName(root) !== 'presentation') throw new Error('pptx: malformed presentation.xml');
  const size = eitherChild(root, 'sldSz');
  const relationships = parts.rels(PRESENTATION_PATH);
  const slidePaths = childrenOf(eitherChild(root, 'sldIdLst'), 'p:sldId').flatMap((slide) => {
    const relationship = relationships.get(attributeOf(slide, 'r:id') ?? attributeOf(slide, 'id') ?? '');
    return relationship ? [resolvePartTarget(PRESENTATION_PATH, relationship.target)] : [];
  });
  return { size: { cx: extent(size, 'cx'), cy: extent(size, 'cy') }, slidePaths };
}

function localName({ name }: XmlElement): string {
  return name.replace(/^p:/, '');
}

function eitherChild(root: XmlElement, name: string): XmlElement | undefined {
  return childOf(root, `p:${name}`) ?? childOf(root, name);
}

function extent(size: XmlElement | undefined, side: 'cx' | 'cy'): number {
  const length = Number.parseInt(attributeOf(size, side) ?? '', 10);
  return length > 0 && Number.isSafeInteger(length) ? length : DEFAULT_SIZE[side];
}

export function resolveSlideChain(parts: PartReader, slidePath: string): SlideChain {
  const layoutPath = relatedPart(parts, slidePath, '/slideLayout') || fallbackLayoutPath(parts, slidePath);
  const masterPath = layoutPath && relatedPart(parts, layoutPath, '/slideMaster');
  const themePath = masterPath && relatedPart(parts, masterPath, '/theme');
  return {
    layoutPath: layoutPath || undefined,
    masterPath: masterPath || undefined,
    themePath: themePath || undefined,
  };
}

function relatedPart(parts: PartReader, path: string, typeEnding: string): string | undefined {
  const relationship = relationshipOfType(parts.rels(path), typeEnding);
  return relationship && resolvePartTarget(path, relationship.target);
}

/** For slides without a layout: uses the title layout for title slides, else the first layout of the first master. */
export function fallbackLayoutPath(parts: PartReader, slidePath: string): string | undefined {
  const masterPath = firstMasterPath(parts);
  const master = parts.soundXml(masterPath);
  if (!masterPath || !master) return undefined;
  const relationships = parts.rels(masterPath);
  const listed = childrenOf(childOf(master, 'p:sldLayoutIdLst'), 'p:sldLayoutId').flatMap(
    (layout) => relationships.get(attributeOf(layout, 'r:id') ?? '') ?? [],
  );
  const related = relationships.values().filter(({ type }) => type.endsWith('/slideLayout'));
  const paths = (listed.length > 0 ? listed : [...related]).map(({ target }) => resolvePartTarget(masterPath, target));
  const isTitleSlide = /<p:ph\s[^>]*type=["']ctrTitle["']/.test(parts.text(slidePath) ?? '');
  const titleLayout =
    isTitleSlide && paths.find((path) => attributeOf(parts.soundXml(path) ?? undefined, 'type') === 'title');
  return titleLayout || paths[0];
}

function firstMasterPath(parts: PartReader): string | undefined {
  const presentation = parts.soundXml(PRESENTATION_PATH);
  if (!presentation) return undefined;
  const relationships = parts.rels(PRESENTATION_PATH);
  const listed = childOf(presentation, 'p:sldMasterIdLst', 'p:sldMasterId');
  const master = listed
    ? relationships.get(attributeOf(listed, 'r:id') ?? '')
    : relationshipOfType(relationships, '/slideMaster');
  return master && resolvePartTarget(PRESENTATION_PATH, master.target);
}
