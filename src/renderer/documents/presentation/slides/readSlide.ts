/** Reads the slides of an opened package, including everything inherited from layout, master and theme. */
import { attributesOf, childOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readTheme } from '../drawing/theme.ts';
import type { PptxSlideModel } from '../model/elements.ts';
import { createPartReader, type PartReader } from '../package/partReader.ts';
import type { PptxPackage } from '../package/pptxPackage.ts';
import {
  PRESENTATION_PATH,
  type PresentationRecord,
  readPresentation,
  resolveSlideChain,
  type SlideChain,
} from '../package/presentationPart.ts';
import { listDeckTableStyles } from '../tables/deckStyles.ts';
import type { PptxMasterTextStyles } from '../text/placeholderLookup.ts';
import { readPlaceholderTable } from '../text/placeholders.ts';
import { readListStyle } from '../text/textStyles.ts';
import { readSlideDecorations } from './decorations.ts';
import type { SlideReadContext } from './readContext.ts';
import { buildSlideModel, readSlideText, type SlideLayers } from './slideModel.ts';
import { readImageRels, readSlideRelationships } from './slideRelationships.ts';

export interface SlideReader {
  presentation: PresentationRecord;
  /** Returns null if the package has no such part. Throws if the slide is damaged. */
  readSlide: (path: string) => PptxSlideModel | null;
}

/** Caches parsed layouts, masters and themes. Use one reader for all slides. */
export function createSlideReader(archive: PptxPackage): SlideReader {
  const parts = createPartReader(archive);
  const presentation = readPresentation(parts);
  // If a slide is listed twice, its first index counts.
  const places = presentation.slidePaths.map((path, index) => [path, index] as const).toReversed();
  const slideIndexes = new Map(places);
  const readShared = createSharedReader(parts);

  function readSlide(path: string): PptxSlideModel | null {
    const xml = parts.text(path);
    if (xml === null) return null;
    const text = readSlideText(xml, parts);
    const chain = resolveSlideChain(parts, path);
    const layers = readLayers(parts, chain);
    const shared = readShared(chain, layers, text.shell);
    const context = { ...shared, ...readSlideRelationships(parts, path, slideIndexes) };
    const model = buildSlideModel(path, text, parts, layers, context);
    const index = slideIndexes.get(path);
    const slide = { shell: text.shell, number: index === undefined ? undefined : index + 1 };
    const decorations = readSlideDecorations(slide, layers, (layer) => decorationContext(shared, layer));
    const { layoutPath, masterPath } = chain;
    return { ...model, layoutPath, masterPath, decorations: decorations.length > 0 ? decorations : undefined };
  }
  return { presentation, readSlide };
}

export function readSlide(archive: PptxPackage, path: string): PptxSlideModel | null {
  return createSlideReader(archive).readSlide(path);
}

function readLayers(parts: PartReader, { layoutPath, masterPath }: SlideChain): SlideLayers {
  return { layout: parts.soundXml(layoutPath) ?? undefined, master: parts.soundXml(masterPath) ?? undefined };
}

/** Elements of a layout or master use its own picture ids and only inherit from the master. */
function decorationContext(shared: SlideReadContext, layer: keyof SlideLayers): SlideReadContext {
  const { placeholders, layoutMediaRels, masterMediaRels } = shared;
  const mediaRels = (layer === 'layout' ? layoutMediaRels : masterMediaRels) ?? new Map();
  const inherited = layer === 'layout' && placeholders ? { ...placeholders, layout: [] } : undefined;
  return { ...shared, mediaRels, placeholders: inherited };
}

type SharedReader = (chain: SlideChain, layers: SlideLayers, shell: XmlElement | undefined) => SlideReadContext;

/** Caches everything that only depends on the layout and the color map. */
function createSharedReader(parts: PartReader): SharedReader {
  const tableStyles = listDeckTableStyles(parts.soundXml('ppt/tableStyles.xml'));
  const known = new Map<string, SlideReadContext>();
  return (chain, layers, shell) => {
    const clrMap = readColorMap(layers, shell);
    const key = JSON.stringify([chain, [...clrMap]]);
    const found = known.get(key) ?? { ...readShared(parts, chain, layers, clrMap), tableStyles };
    known.set(key, found);
    return found;
  };
}

/** The color map of the master, with the overrides of the layout and the slide. */
function readColorMap({ layout, master }: SlideLayers, shell: XmlElement | undefined): ReadonlyMap<string, string> {
  const maps = [
    childOf(master, 'p:clrMap'),
    childOf(layout, 'p:clrMapOvr', 'a:overrideClrMapping'),
    childOf(shell, 'p:clrMapOvr', 'a:overrideClrMapping'),
  ];
  return new Map(maps.flatMap((map) => (map ? attributesOf(map).map(({ name, value }) => [name, value]) : [])));
}

function readShared(
  parts: PartReader,
  { layoutPath, masterPath, themePath }: SlideChain,
  { layout, master }: SlideLayers,
  clrMap: ReadonlyMap<string, string>,
): SlideReadContext {
  const root = parts.soundXml(themePath);
  const theme = root ? { ...readTheme(root), clrMap } : undefined;
  const layoutMediaRels = readImageRels(parts, layoutPath);
  const masterMediaRels = readImageRels(parts, masterPath);
  const styles = childOf(parts.soundXml(PRESENTATION_PATH) ?? undefined, 'p:defaultTextStyle');
  return {
    theme,
    mediaRels: new Map(),
    themeMediaRels: readImageRels(parts, themePath),
    layoutMediaRels,
    masterMediaRels,
    placeholders: {
      layout: layout ? readPlaceholderTable(layout, { theme, mediaRels: layoutMediaRels }) : [],
      master: master ? readPlaceholderTable(master, { theme, mediaRels: masterMediaRels }) : [],
      masterTextStyles: readMasterTextStyles(master, { theme, mediaRels: masterMediaRels }),
    },
    defaultTextStyle: readListStyle(styles, { theme, mediaRels: new Map(), isForeign: true }),
  };
}

function readMasterTextStyles(
  master: XmlElement | undefined,
  context: Pick<SlideReadContext, 'theme' | 'mediaRels'>,
): PptxMasterTextStyles {
  const styles = childOf(master, 'p:txStyles');
  const read = (name: string) => readListStyle(childOf(styles, name), { ...context, isForeign: true });
  return { title: read('p:titleStyle'), body: read('p:bodyStyle'), other: read('p:otherStyle') };
}
