/** A small presentation for tests with one element of every kind. */
import { type DeckParts, type DeckSlide, deckParts, paragraphXml, relationships, shapeXml } from './testDecks.ts';

const CHART = 'xmlns:c="http://schemas.openxmlformats.org/drawingml/2006/chart"';
const DIAGRAM = 'xmlns:dgm="http://schemas.openxmlformats.org/drawingml/2006/diagram"';
const MAIN = 'xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main"';
const COMPATIBILITY = 'xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006"';

/** An image of one pixel. */
export const PNG = Uint8Array.from(
  atob('iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='),
  (letter) => letter.charCodeAt(0),
);

/** A graphic frame. `kind` is the end of its `uri`. */
export function frameXml(kind: string, data: string, { id = 20, name = 'Frame' } = {}): string {
  return `<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="${id}" name="${name}"/><p:cNvGraphicFramePr/><p:nvPr/></p:nvGraphicFramePr><p:xfrm><a:off x="914400" y="914400"/><a:ext cx="3657600" cy="1828800"/></p:xfrm><a:graphic><a:graphicData uri="http://schemas.openxmlformats.org/drawingml/2006/${kind}">${data}</a:graphicData></a:graphic></p:graphicFrame>`;
}

export function tableXml(rows: readonly (readonly string[])[], properties = ''): string {
  const columns = (rows[0] ?? []).map(() => '<a:gridCol w="1828800"/>').join('');
  const cells = (row: readonly string[]) =>
    row.map((text) => `<a:tc><a:txBody><a:bodyPr/><a:lstStyle/>${paragraphXml(text)}</a:txBody><a:tcPr/></a:tc>`);
  const lines = rows.map((row) => `<a:tr h="370840">${cells(row).join('')}</a:tr>`).join('');
  return `<a:tbl>${properties}<a:tblGrid>${columns}</a:tblGrid>${lines}</a:tbl>`;
}

/** The plots and axes of a chart part. */
export function chartXml(plotArea: string, { before = '', after = '', space = '' } = {}): string {
  return `<c:chartSpace ${CHART} ${MAIN}>${space}<c:chart>${before}<c:plotArea><c:layout/>${plotArea}</c:plotArea>${after}</c:chart></c:chartSpace>`;
}

export function cacheXml(kind: 'str' | 'num', values: readonly (string | number)[], format = ''): string {
  const points = values.map((value, index) => `<c:pt idx="${index}"><c:v>${value}</c:v></c:pt>`).join('');
  const code = format && `<c:formatCode>${format}</c:formatCode>`;
  return `<c:${kind}Ref><c:f>Sheet1!$A$1</c:f><c:${kind}Cache>${code}<c:ptCount val="${values.length}"/>${points}</c:${kind}Cache></c:${kind}Ref>`;
}

export function seriesXml(index: number, name: string, values: readonly number[], more = ''): string {
  return `<c:ser><c:idx val="${index}"/><c:order val="${index}"/><c:tx>${cacheXml('str', [name])}</c:tx>${more}<c:val>${cacheXml('num', values)}</c:val></c:ser>`;
}

/** The data part of a diagram. Each node is a text and the index of its parent, which top-level nodes don't have. */
export function diagramXml(nodes: readonly (readonly [text: string, parent?: number])[]): string {
  const points = nodes.map(
    ([text], index) =>
      `<dgm:pt modelId="n${index}"><dgm:prSet/><dgm:t><a:bodyPr/><a:lstStyle/>${paragraphXml(text)}</dgm:t></dgm:pt>`,
  );
  const connections = nodes.map(([, parent], index) => {
    const source = parent === undefined ? 'root' : `n${parent}`;
    return `<dgm:cxn modelId="c${index}" srcId="${source}" destId="n${index}" srcOrd="${index}" destOrd="0"/>`;
  });
  return `<dgm:dataModel ${DIAGRAM} ${MAIN}><dgm:ptLst><dgm:pt modelId="root" type="doc"/>${points.join('')}</dgm:ptLst><dgm:cxnLst>${connections.join('')}</dgm:cxnLst></dgm:dataModel>`;
}

const TITLE = shapeXml({
  id: 2,
  name: 'Title',
  placeholder: '<p:ph type="title"/>',
  place: [457200, 274638, 8229600, 1143000],
  text: paragraphXml('Living room', { run: 'sz="3200" b="1"' }),
});
const BODY = shapeXml({
  id: 3,
  name: 'Body',
  placeholder: '<p:ph idx="1"/>',
  place: [457200, 1600200, 4000000, 2000000],
  text:
    paragraphXml('거실 평면', {
      paragraph: '<a:pPr lvl="1"><a:buChar char="•"/></a:pPr>',
      run: '<a:latin typeface="+mn-lt"/>',
    }) + paragraphXml('Oak floor', { paragraph: '<a:pPr algn="r"><a:buAutoNum type="arabicPeriod"/></a:pPr>' }),
});
const STAR = shapeXml({
  id: 4,
  name: 'Star',
  place: [914400, 914400, 914400, 914400],
  look: '<a:prstGeom prst="star5"><a:avLst><a:gd name="adj" fmla="val 19098"/></a:avLst></a:prstGeom><a:gradFill><a:gsLst><a:gs pos="0"><a:schemeClr val="accent1"><a:lumMod val="60000"/></a:schemeClr></a:gs><a:gs pos="100000"><a:srgbClr val="FF8800"/></a:gs></a:gsLst><a:lin ang="2700000"/></a:gradFill><a:ln w="12700"><a:solidFill><a:schemeClr val="tx1"/></a:solidFill><a:prstDash val="dash"/><a:tailEnd type="triangle"/></a:ln>',
  style:
    '<p:style><a:lnRef idx="2"><a:schemeClr val="accent1"/></a:lnRef><a:fillRef idx="1"><a:schemeClr val="accent2"/></a:fillRef><a:effectRef idx="3"><a:schemeClr val="accent1"/></a:effectRef><a:fontRef idx="minor"><a:schemeClr val="lt1"/></a:fontRef></p:style>',
});
const PATH = shapeXml({
  id: 5,
  name: 'Path',
  place: [2000000, 914400, 914400, 457200],
  look: '<a:custGeom><a:avLst/><a:gdLst><a:gd name="half" fmla="*/ 100 1 2"/></a:gdLst><a:pathLst><a:path w="100" h="100"><a:moveTo><a:pt x="0" y="0"/></a:moveTo><a:lnTo><a:pt x="half" y="100"/></a:lnTo><a:arcTo wR="10" hR="20" stAng="0" swAng="5400000"/><a:cubicBezTo><a:pt x="1" y="2"/><a:pt x="3" y="4"/><a:pt x="5" y="6"/></a:cubicBezTo><a:close/></a:path></a:pathLst></a:custGeom><a:solidFill><a:srgbClr val="00AA55"/></a:solidFill>',
});
const GROUP = `<p:grpSp><p:nvGrpSpPr><p:cNvPr id="6" name="Group"/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr><a:xfrm rot="5400000"><a:off x="3000000" y="3000000"/><a:ext cx="1000000" cy="500000"/><a:chOff x="0" y="0"/><a:chExt cx="2000000" cy="1000000"/></a:xfrm></p:grpSpPr>${shapeXml({ id: 7, name: 'Member', place: [0, 0, 1000000, 1000000], look: '<a:prstGeom prst="ellipse"/>', text: paragraphXml('In a group') })}</p:grpSp>`;
const PICTURE =
  '<p:pic><p:nvPicPr><p:cNvPr id="8" name="Picture" descr="A sofa"/><p:cNvPicPr/><p:nvPr/></p:nvPicPr><p:blipFill><a:blip r:embed="rId2"/><a:srcRect l="10000" r="20000"/><a:stretch><a:fillRect/></a:stretch></p:blipFill><p:spPr><a:xfrm><a:off x="5000000" y="914400"/><a:ext cx="914400" cy="914400"/></a:xfrm><a:prstGeom prst="rect"/></p:spPr></p:pic>';
const CONNECTOR =
  '<p:cxnSp><p:nvCxnSpPr><p:cNvPr id="9" name="Connector"/><p:cNvCxnSpPr/><p:nvPr/></p:nvCxnSpPr><p:spPr><a:xfrm flipV="1"><a:off x="1000000" y="5000000"/><a:ext cx="2000000" cy="300000"/></a:xfrm><a:prstGeom prst="bentConnector3"/><a:ln w="19050"><a:solidFill><a:srgbClr val="333333"/></a:solidFill><a:headEnd type="oval"/></a:ln></p:spPr></p:cxnSp>';
const ALTERNATIVES = `<mc:AlternateContent ${COMPATIBILITY}><mc:Choice xmlns:x="urn:x" Requires="x">${shapeXml({ id: 10, name: 'New', place: [0, 0, 5, 5] })}</mc:Choice><mc:Fallback>${shapeXml({ id: 10, name: 'Old', place: [100000, 6000000, 900000, 300000], text: paragraphXml('Fallback') })}</mc:Fallback></mc:AlternateContent>`;
const AXES =
  '<c:catAx><c:axId val="1"/><c:scaling><c:orientation val="minMax"/></c:scaling><c:axPos val="b"/><c:crossAx val="2"/></c:catAx><c:valAx><c:axId val="2"/><c:scaling><c:max val="10"/><c:min val="0"/></c:scaling><c:axPos val="l"/><c:majorGridlines/><c:numFmt formatCode="#,##0" sourceLinked="0"/><c:crossAx val="1"/></c:valAx>';

const ROWS = [
  ['Item', 'Price'],
  ['Sofa', '1,200'],
];
const TABLE_PROPERTIES =
  '<a:tblPr firstRow="1" bandRow="1"><a:tableStyleId>{5C22544A-7EE6-4342-B048-85BDC9FD1C3A}</a:tableStyleId></a:tblPr>';
const BACKGROUND = '<p:bg><p:bgPr><a:solidFill><a:schemeClr val="bg2"/></a:solidFill><a:effectLst/></p:bgPr></p:bg>';
const TEXT_STYLES =
  '<p:txStyles><p:titleStyle><a:lvl1pPr algn="ctr"><a:defRPr sz="4400"/></a:lvl1pPr></p:titleStyle><p:bodyStyle><a:lvl1pPr marL="342900" indent="-342900"><a:buChar char="–"/><a:defRPr sz="2800"/></a:lvl1pPr></p:bodyStyle></p:txStyles>';
const CATEGORIES = `<c:cat>${cacheXml('str', ['Oak', 'Pine', 'Ash'])}</c:cat>`;
const BARS = `<c:barChart><c:barDir val="col"/><c:grouping val="clustered"/>${seriesXml(0, 'Price', [3, 5, 8], CATEGORIES)}${seriesXml(1, 'Cost', [1, 2, 4])}<c:dLbls><c:showVal val="1"/></c:dLbls><c:gapWidth val="150"/><c:axId val="1"/><c:axId val="2"/></c:barChart>`;

/** Each pair of slides has one with texts and shapes, and one with a table, a chart and a diagram. */
export function richDeckParts(pairs = 1): DeckParts {
  const numbers = Array.from({ length: pairs }, (_, index) => index + 1);
  return deckParts({
    slides: numbers.flatMap((number): DeckSlide[] => [
      {
        before: BACKGROUND,
        elements: [TITLE, BODY, STAR, PATH, GROUP, PICTURE, CONNECTOR, ALTERNATIVES].join('\n'),
        rels: { rId2: ['image', '../media/image1.png'] },
      },
      {
        elements: [
          frameXml('table', tableXml(ROWS, TABLE_PROPERTIES)),
          frameXml('chart', `<c:chart ${CHART} r:id="rId3"/>`, { id: 21 }),
          frameXml('diagram', `<dgm:relIds ${DIAGRAM} r:dm="rId4" r:lo="rId5" r:qs="rId5" r:cs="rId5"/>`, { id: 22 }),
        ].join(''),
        rels: {
          rId3: ['chart', `../charts/chart${number}.xml`],
          rId4: ['diagramData', `../diagrams/data${number}.xml`],
          rId5: ['diagramLayout', '../diagrams/layout1.xml'],
        },
      },
    ]),
    layout: {
      elements: shapeXml({ placeholder: '<p:ph type="title"/>', place: [1, 2, 3, 4], text: '' }),
    },
    master: {
      elements: shapeXml({ id: 5, name: 'Band', place: [0, 0, 9144000, 100000], look: '<a:prstGeom prst="rect"/>' }),
      textStyles: TEXT_STYLES,
    },
    parts: Object.assign(
      {
        'ppt/media/image1.png': PNG,
        'ppt/diagrams/layout1.xml': `<dgm:layoutDef ${DIAGRAM} uniqueId="urn:microsoft.com/office/officeart/2005/8/layout/hierarchy1"/>`,
      },
      ...numbers.map((number) => ({
        [`ppt/charts/chart${number}.xml`]: chartXml(BARS + AXES, {
          after: '<c:legend><c:legendPos val="r"/></c:legend>',
        }),
        [`ppt/charts/_rels/chart${number}.xml.rels`]: relationships({}),
        [`ppt/diagrams/data${number}.xml`]: diagramXml([['Plan'], ['Design', 0], ['Build', 0], ['Hand over']]),
      })),
    ),
  });
}
