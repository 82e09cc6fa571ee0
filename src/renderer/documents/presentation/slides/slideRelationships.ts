/** Groups the relationships of a slide by type. */
import { attributeOf, childOf, descendantsOf } from '../../../../shared/office/xmlElements.ts';
import type { MediaRels } from '../drawing/fills.ts';
import type { PartReader } from '../package/partReader.ts';
import { type Relationship, relationshipOfType, resolvePartTarget } from '../package/relationships.ts';
import type { ChartParts, DiagramIds, DiagramParts, MediaTarget, SlideReadContext } from './readContext.ts';

const MODEL_3D = 'http://schemas.microsoft.com/office/2017/06/relationships/model3d';

export type SlideRelationshipContext = Pick<
  SlideReadContext,
  'mediaRels' | 'hlinkRels' | 'avRels' | 'model3dRels' | 'vmlPreviews' | 'readChartParts' | 'readDiagramParts'
>;

/** `slideIndexes` maps slide parts to their index in the presentation. */
export function readSlideRelationships(
  parts: PartReader,
  path: string,
  slideIndexes: ReadonlyMap<string, number>,
): SlideRelationshipContext {
  const hlinkRels = new Map<string, string>();
  const avRels = new Map<string, MediaTarget>();
  const model3dRels = new Map<string, string>();
  const vmlPreviews = new Map<string, string>();
  for (const { id, type, target, targetMode } of parts.rels(path).values()) {
    const part = resolvePartTarget(path, target);
    if (type.endsWith('/hyperlink')) hlinkRels.set(id, target);
    else if (type.endsWith('/slide') && slideIndexes.has(part)) hlinkRels.set(id, `slide:${slideIndexes.get(part)}`);
    else if (/\/(video|audio|media)$/.test(type)) {
      avRels.set(id, targetMode === 'External' ? { target, external: true } : { target: part });
    } else if (type === MODEL_3D) model3dRels.set(id, part);
    else if (type.endsWith('/vmlDrawing')) readVmlPreviews(parts, part, vmlPreviews);
  }
  return {
    mediaRels: readImageRels(parts, path),
    hlinkRels,
    avRels,
    model3dRels,
    vmlPreviews,
    readChartParts: (id) => readChartParts(parts, path, id),
    readDiagramParts: (ids) => readDiagramParts(parts, path, ids),
  };
}

export function readImageRels(parts: PartReader, path: string | undefined): MediaRels {
  const images = path
    ? parts
        .rels(path)
        .values()
        .filter(({ type }) => type.endsWith('/image'))
    : [];
  return new Map([...images].map(({ id, target }) => [id, resolvePartTarget(path ?? '', target)]));
}

function readVmlPreviews(parts: PartReader, path: string, previews: Map<string, string>): void {
  const images = readImageRels(parts, path);
  for (const shape of descendantsOf(parts.soundXml(path) ?? undefined, 'v:shape')) {
    const image = images.get(attributeOf(childOf(shape, 'v:imagedata'), 'o:relid') ?? '');
    if (!image) continue;
    for (const name of ['id', 'o:spid']) {
      const id = attributeOf(shape, name);
      if (id) previews.set(id, image);
    }
  }
}

function readChartParts(parts: PartReader, slidePath: string, id: string): ChartParts | undefined {
  const relationship = parts.rels(slidePath).get(id);
  const path = relationship && resolvePartTarget(slidePath, relationship.target);
  const chart = parts.soundXml(path);
  if (!path || !chart) return undefined;
  const relationships = parts.rels(path);
  const related = (ending: string) => relatedXml(parts, path, relationshipOfType(relationships, ending));
  return {
    chart,
    mediaRels: readImageRels(parts, path),
    userShapes: related('/chartUserShapes'),
    themeOverride: related('/themeOverride'),
    hasStylePart: relationshipOfType(relationships, '/chartStyle') !== undefined,
  };
}

function relatedXml(parts: PartReader, path: string, relationship: Relationship | undefined) {
  return (relationship && parts.soundXml(resolvePartTarget(path, relationship.target))) ?? undefined;
}

function readDiagramParts(parts: PartReader, slidePath: string, ids: DiagramIds): DiagramParts {
  const relationships = parts.rels(slidePath);
  const related = (id: string | undefined) => relatedXml(parts, slidePath, relationships.get(id ?? ''));
  const data = related(ids.data);
  const dataPath = resolvePartTarget(slidePath, relationships.get(ids.data ?? '')?.target ?? '');
  const drawingPath = data && findDrawing(parts, { slidePath, dataPath }, descendantsOf(data, 'dsp:dataModelExt')[0]);
  return {
    data,
    layout: related(ids.layout),
    colors: related(ids.colors),
    drawing: (drawingPath && parts.text(drawingPath)) || undefined,
    drawingMediaRels: readImageRels(parts, drawingPath),
  };
}

/** The relationship to the drawing belongs to either the slide or the data part. */
function findDrawing(
  parts: PartReader,
  { slidePath, dataPath }: { slidePath: string; dataPath: string },
  extension: Parameters<typeof attributeOf>[0],
): string | undefined {
  const id = attributeOf(extension, 'relId') ?? '';
  for (const path of [slidePath, dataPath]) {
    const relationship = parts.rels(path).get(id);
    if (relationship) return resolvePartTarget(path, relationship.target);
  }
  return undefined;
}
