/** Writes an edited presentation back into the file that it was read from. */
export { readEmbeddedFontList, unwrapEmbeddedFont } from './fonts/embeddedFonts.ts';
export { collectFontCharacters } from './fonts/fontCharacters.ts';
export {
  type FillSpec,
  lineSpecFromModel,
  patchShapeFill,
} from './write/fillXml.ts';
export { customGeometryXml } from './write/geometryXml.ts';
export { listMastersAndLayouts } from './write/masters.ts';
export { appendRawElements, insertBlankSlideAfter, nextSlideId } from './write/newContent.ts';
export { writePresentation } from './write/output.ts';
export { patchParagraphs } from './write/paragraphXml.ts';
export { buildRelationshipGraph, removeRelationships } from './write/relationshipGraph.ts';
export { hyperlinkClickXml, setRunTypeface } from './write/runXml.ts';
export type { PptxEditContext } from './write/slideXml.ts';
export { writeTableStylePartXml } from './write/tableStyleXml.ts';
export { insertTextBody, newBodyPropertiesXml, replaceTextBodyParagraphs } from './write/textBodyXml.ts';
export { listChildElements, setExtensionList, setTypefaceAttribute } from './write/xmlEdits.ts';
