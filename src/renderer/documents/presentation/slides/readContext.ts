/** Everything that the readers of one slide may look up outside the element they read. */
import type { XmlElement } from '../../../../shared/office/xmlElements.ts';
import type { MediaRels } from '../drawing/fills.ts';
import type { DeckTableStyles } from '../tables/deckStyles.ts';
import type { PlaceholderLayers } from '../text/placeholderLookup.ts';
import type { TextContext } from '../text/runs.ts';
import type { PptxTextStyle } from '../text/textStyles.ts';

export interface SlideReadContext extends TextContext {
  /** The pictures of the parts that a theme style or an inherited fill comes from. */
  themeMediaRels?: MediaRels;
  layoutMediaRels?: MediaRels;
  masterMediaRels?: MediaRels;
  placeholders?: PlaceholderLayers;
  /** For shapes that are no placeholders. */
  defaultTextStyle?: PptxTextStyle;
  avRels?: ReadonlyMap<string, MediaTarget>;
  /** Relationship id to package path. */
  model3dRels?: ReadonlyMap<string, string>;
  /** Shape id to the package path of the picture that stands for an embedded object. */
  vmlPreviews?: ReadonlyMap<string, string>;
  tableStyles?: DeckTableStyles;
  /** By relationship id. The parts are large and often unused, so they are read when a frame asks for them. */
  readChartParts?: (id: string) => ChartParts | undefined;
  readDiagramParts?: (ids: DiagramIds) => DiagramParts;
}

export interface MediaTarget {
  /** An address as written, or a package path. */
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
  /** The diagram as the program that saved it has drawn it. */
  drawing?: string;
  drawingMediaRels?: MediaRels;
  layout?: XmlElement;
  colors?: XmlElement;
}
