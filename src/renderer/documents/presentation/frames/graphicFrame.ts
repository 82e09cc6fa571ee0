/** A frame on a slide that holds a table, a chart, a diagram or an embedded object. */
import { attributeOf, childOf, type XmlElement } from '../../../../shared/office/xmlElements.ts';
import { readChart } from '../charts/readChart.ts';
import { readChartEx } from '../charts/readChartEx.ts';
import { readFill } from '../drawing/fills.ts';
import { applyThemeOverride } from '../drawing/theme.ts';
import { readTransform } from '../drawing/transforms.ts';
import type {
  ChartElement,
  ElementAnchor,
  PassthroughElement,
  PictureElement,
  SlideElement,
} from '../model/elements.ts';
import { makeElementId } from '../slides/anchors.ts';
import { readPictureElement } from '../slides/pictures.ts';
import type { ChartParts, SlideReadContext } from '../slides/readContext.ts';
import { readSmartArtPreview } from '../smartArt/readSmartArt.ts';
import { readTable } from '../tables/readTable.ts';
import { readChartUserLines, readChartUserShapes } from './chartUserShapes.ts';

/** How deep to search for the picture of an embedded object. */
const PICTURE_DEPTH = 7;

/** Content that can't be read becomes a passthrough element, so that writing the slide keeps it. */
export function readGraphicFrame(frame: XmlElement, anchor: ElementAnchor, context: SlideReadContext): SlideElement {
  const data = childOf(frame, 'a:graphic', 'a:graphicData');
  const uri = attributeOf(data, 'uri') ?? '';
  const table = uri.includes('/table') ? childOf(data, 'a:tbl') : undefined;
  const element =
    (table && readTable(frame, table, anchor, context)) ??
    (uri.includes('/chart') ? readChartFrame(frame, anchor, context) : undefined);
  if (element) return element;
  const kind = frameKind(uri);
  const passthrough: PassthroughElement = {
    id: makeElementId('gf'),
    type: 'passthrough',
    anchor,
    transform: readTransform(childOf(frame, 'p:xfrm')),
    kind,
  };
  if (kind === 'smartart') passthrough.previewShapes = readDiagram(data, passthrough, context);
  if (kind === 'ole') passthrough.previewPicture = readObjectPicture(data, passthrough, context);
  return passthrough;
}

function frameKind(uri: string): PassthroughElement['kind'] {
  if (uri.includes('/table')) return 'table';
  if (uri.includes('/chart')) return 'chart';
  if (uri.includes('/diagram') || uri.includes('SmartArt')) return 'smartart';
  return uri.includes('/ole') ? 'ole' : 'unknown';
}

function readChartFrame(frame: XmlElement, anchor: ElementAnchor, context: SlideReadContext): ChartElement | undefined {
  const data = childOf(frame, 'a:graphic', 'a:graphicData');
  const newer = childOf(data, 'cx:chart');
  const parts = context.readChartParts?.(attributeOf(newer ?? childOf(data, 'c:chart'), 'r:id') ?? '');
  if (!parts) return undefined;
  const theme = parts.themeOverride ? applyThemeOverride(context.theme, parts.themeOverride) : context.theme;
  const chartContext = { ...context, theme, mediaRels: parts.mediaRels };
  const chart = newer
    ? readChartEx(parts.chart, theme)
    : readChart(parts.chart, theme, (spPr) => readFill(spPr, chartContext));
  if (!chart) return undefined;
  const names = childOf(frame, 'p:nvGraphicFramePr', 'p:cNvPr');
  const element: ChartElement = {
    id: makeElementId('chart'),
    type: 'chart',
    anchor,
    transform: readTransform(childOf(frame, 'p:xfrm')),
    name: attributeOf(names, 'name'),
    descr: attributeOf(names, 'descr') || undefined,
    chart,
  };
  return addUserShapes(element, parts, context);
}

function addUserShapes(element: ChartElement, parts: ChartParts, context: SlideReadContext): ChartElement {
  const { hasStylePart, userShapes: drawing } = parts;
  const lines = drawing ? readChartUserLines(drawing, context) : [];
  const shapes = drawing ? readChartUserShapes(drawing, element, context) : [];
  return {
    ...element,
    chart: {
      ...element.chart,
      hasStylePart: hasStylePart || undefined,
      userLines: lines.length > 0 ? lines : undefined,
    },
    userShapes: shapes.length > 0 ? shapes : undefined,
  };
}

function readDiagram(
  data: XmlElement | undefined,
  { transform }: PassthroughElement,
  context: SlideReadContext,
): PassthroughElement['previewShapes'] {
  const ids = childOf(data, 'dgm:relIds');
  const parts = context.readDiagramParts?.({
    data: attributeOf(ids, 'r:dm'),
    layout: attributeOf(ids, 'r:lo'),
    colors: attributeOf(ids, 'r:cs'),
  });
  return parts && readSmartArtPreview(parts, transform.offset, context);
}

/** The picture that the object had when it was last saved. Older files keep it in a drawing of their own. */
function readObjectPicture(
  data: XmlElement | undefined,
  { anchor, transform }: PassthroughElement,
  context: SlideReadContext,
): PictureElement | undefined {
  const picture = findPicture(data, PICTURE_DEPTH);
  if (
    picture &&
    childOf(picture, 'p:blipFill', 'a:blip') &&
    attributeOf(childOf(picture, 'p:blipFill', 'a:blip'), 'r:embed')
  ) {
    return readPictureElement(picture, anchor, context);
  }
  const alternate = childOf(data, 'mc:AlternateContent');
  const holders = [data, childOf(alternate, 'mc:Choice'), childOf(alternate, 'mc:Fallback')];
  const shapeIds = holders.flatMap((holder) => attributeOf(childOf(holder, 'p:oleObj'), 'spid') ?? []);
  const mediaRef = shapeIds.map((id) => context.vmlPreviews?.get(id)).find(Boolean);
  return mediaRef ? { id: makeElementId('olepic'), type: 'picture', anchor, transform, mediaRef } : undefined;
}

function findPicture(element: XmlElement | undefined, depth: number): XmlElement | undefined {
  for (const child of depth > 0 ? (element?.children ?? []) : []) {
    const found = child.name === 'p:pic' ? child : findPicture(child, depth - 1);
    if (found) return found;
  }
  return undefined;
}
