/** Everything outside of an element that is needed to read it. */
import type { XmlElement } from '../../../../shared/office/xmlElements.ts';
import type { MediaRels } from '../drawing/fills.ts';
import type { DeckTableStyles } from '../tables/deckStyles.ts';
import type { PlaceholderLayers } from '../text/placeholderLookup.ts';
import type { TextContext } from '../text/runs.ts';
import type { PptxTextStyle } from '../text/textStyles.ts';

export interface SlideReadContext extends TextContext {
  /** Picture ids are only valid in the part that contains them. */
  themeMediaRels?: MediaRels;
  layoutMediaRels?: MediaRels;
  masterMediaRels?: MediaRels;
  placeholders?: PlaceholderLayers;
  /** For shapes that aren't placeholders. */
  defaultTextStyle?: PptxTextStyle;
  avRels?: ReadonlyMap<string, MediaTarget>;
  /** Maps relationship ids to package paths. */
  model3dRels?: ReadonlyMap<string, string>;
  /** Maps shape ids to the previews of embedded objects. */
  vmlPreviews?: ReadonlyMap<string, string>;
  tableStyles?: DeckTableStyles;
  /** Takes a relationship id. These parts are large, so they are only read when needed. */
  readChartParts?: (id: string) => ChartParts | undefined;
  readDiagramParts?: (ids: DiagramIds) => DiagramParts;
}

export interface MediaTarget {
  /** A URL or a package path. */
  target: string;
  external?: boolean;
}

export interface ChartParts {
  chart: XmlElement;
  mediaRels: MediaRels;
  userShapes?: XmlElement;
  themeOverride?: XmlElement;
  hasStylePart: boolean;
}

/** The relationship ids that the frame of a diagram names. */
export interface DiagramIds {
  data?: string;
  layout?: string;
  colors?: string;
}

export interface DiagramParts {
  data?: XmlElement;
  /** The shapes that the saving program drew for the diagram. */
  drawing?: string;
  drawingMediaRels?: MediaRels;
  layout?: XmlElement;
  colors?: XmlElement;
}
