/** A chart as one flat record, so that a screen draws it without knowing the file. Sizes are points unless named. */
import type { Fill } from './appearance.ts';

export interface ChartModel {
  kind: 'bar' | 'area' | 'line' | 'pie' | 'scatter' | 'radar' | 'funnel' | 'sunburst';
  categories: string[];
  series: ChartSeries[];
  /** The outer level of categories in two levels. */
  categoryGroups?: { label: string; start: number }[];

  grouping?: string;
  barDir?: 'bar' | 'col';
  gapWidthPct?: number;
  overlapPct?: number;
  holePct?: number;
  firstSliceAngDeg?: number;
  varyColors?: false;
  ofPie?: { splitPos: number; secondPieSize: number; gapWidth: number };
  scatterStyle?: string;
  bubbleScale?: number;
  bubbleSizeIsWidth?: boolean;
  radarStyle?: 'filled' | 'marker' | 'standard';
  stock?: { hiLowLines: boolean; upDownBars: boolean; gapWidthPct?: number };
  sunburst?: { levels: string[][]; sizes: (number | null)[]; pointColors?: (string | undefined)[] };

  pseudo3D?: boolean;
  rotXDeg?: number;
  bar3D?: ChartDepth & { depthPct: number; rAngAx: boolean };
  area3D?: ChartDepth;

  /** Missing when there is no legend. */
  legendPos?: string;
  legendOverlay?: boolean;
  legendLayout?: LegendLayout;
  legendPt?: number;
  legendBold?: boolean;
  legendColor?: string;
  legendRtl?: boolean;
  /** Indexes of series, unless they are listed in their own order. */
  legendOrder?: number[];

  /** Shares of the chart. */
  plotLayout?: { x: number; y: number; w: number; h: number };
  plotFill?: Fill;
  plotBorder?: ChartBorder;
  bgFill?: Fill;
  border?: ChartBorder;

  themePalette?: string[];
  defaultTextPt?: number;
  defaultTextColor?: string;
  fontFamily?: string;

  title?: string;
  titleOverlay?: boolean;
  titlePt?: number;
  titleBold?: boolean;
  titleItalic?: boolean;
  titleColor?: string;
  titleCaps?: boolean;
  titleSpcPt?: number;

  dataLabels?: boolean;
  dataLabelsPct?: boolean;
  dataLabelsValPct?: boolean;
  dataLabelSerName?: boolean;
  dataLabelCatName?: boolean;
  dataLabelNoValue?: boolean;
  dataLabelFmt?: string;
  dataLabelPt?: number;
  dataLabelBold?: boolean;
  dataLabelRotDeg?: number;
  dataLabelCaps?: boolean;
  dataLabelSpcPt?: number;

  catAxis?: ChartAxis;
  valAxis?: ChartAxis;
  valAxis2?: ChartAxis;
  dataTable?: ChartDataTable;

  hasStylePart?: boolean;
  /** Lines that are drawn over the chart, in shares of its frame. */
  userLines?: ChartUserLine[];
}

export interface ChartDepth {
  rotX: number;
  rotY: number;
  gapDepthPct: number;
  serAxLabels: boolean;
}

export interface LegendLayout {
  x?: number;
  xMode: 'edge' | 'factor';
  y?: number;
  yMode: 'edge' | 'factor';
  w?: number;
  h?: number;
}

export interface ChartBorder {
  color: string;
  widthEmu: number;
}

export interface ChartUserLine extends ChartBorder {
  x1: number;
  y1: number;
  x2: number;
  y2: number;
}

export interface ChartSeries {
  /** In the order of the points; null for one that is missing. */
  values: (number | null)[];
  valFmt?: string;
  /** Only in charts that combine several kinds. */
  plotKind?: 'bar' | 'area' | 'line';
  paletteIdx?: number;
  secondaryAxis?: boolean;
  fromStock?: boolean;
  noFill?: boolean;
  xValues?: (number | null)[];
  bubbleSizes?: (number | null)[];
  name?: string;
  color?: string;
  smooth?: boolean;
  dash?: string;
  lineWidthPt?: number;
  /** Only the markers are drawn. */
  lineHidden?: boolean;
  marker?: boolean;
  explosionPct?: number;

  dataLabels: boolean;
  dataLabelFmt?: string;
  dataLabelFill?: string;
  dataLabelBorder?: string;
  pointLabels?: string[];
  dLblOverrides?: DataLabelOverride[];
  /** Only the points with an override have a label. */
  dLblOnlyPoints?: boolean;

  pointColors?: Sparse<string>;
  pointFills?: Sparse<Fill>;
  pointNoFill?: Sparse<true>;
  pointLines?: Sparse<PointLine>;
  pointExplosionPct?: Sparse<number>;
}

/** By point; undefined where a point has nothing of its own. */
export type Sparse<Value> = (Value | undefined)[];

export interface PointLine {
  /** Null for a point without a line. */
  color: string | null;
  widthPt?: number;
}

export interface DataLabelOverride {
  idx: number;
  hidden?: boolean;
  val?: boolean;
  cat?: boolean;
  ser?: boolean;
  pct?: boolean;
  text?: string;
  bold?: boolean;
  sizePt?: number;
  color?: string;
  fill?: string;
  border?: string;
}

export interface ChartAxis {
  hidden?: boolean;
  isDate?: boolean;
  min?: number;
  max?: number;
  reversed?: boolean;
  logBase?: number;
  crosses?: string;
  tickLblHidden?: boolean;
  tickLblPos?: 'low' | 'high';
  labelColor?: string;
  labelSizePt?: number;
  labelBold?: boolean;
  labelCaps?: boolean;
  labelSpcPt?: number;
  labelRotDeg?: number;
  tickLblGarbage?: boolean;
  numFmt?: string;
  lineColor?: string;
  lineHidden?: boolean;
  gridColor?: string;
  gridColorAuto?: boolean;
  gridDash?: boolean;
  gridDashVal?: string;
  gridWidthEmu?: number;
  minorGridColor?: string;
  minorGridWidthEmu?: number;
  minorGridAuto?: boolean;
  majorUnit?: number;
  minorUnit?: number;
  tickLblSkip?: number;
  tickMarkSkip?: number;
  title?: string;
  titleOverlay?: boolean;
  titleSizePt?: number;
  titleBold?: boolean;
  titleItalic?: boolean;
  titleColor?: string;
}

export interface ChartDataTable {
  showKeys: boolean;
  horzBorder: boolean;
  vertBorder: boolean;
  outline: boolean;
  sizePt?: number;
  textColor?: string;
  lineColor?: string;
}
