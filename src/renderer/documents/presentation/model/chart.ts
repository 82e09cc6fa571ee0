/** A chart as one flat record, independent of the file format. Sizes are in points unless the name says otherwise. */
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

  /** Missing if the chart has no legend. */
  legendPos?: string;
  legendOverlay?: boolean;
  legendLayout?: LegendLayout;
  legendPt?: number;
  legendBold?: boolean;
  legendColor?: string;
  legendRtl?: boolean;
  /** Indexes of the series, if the legend lists them in another order. */
  legendOrder?: number[];

  /** Fractions of the chart's size. */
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
  /** Lines drawn over the chart, in fractions of its frame. */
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
  /** One per point, null for a missing point. */
  values: (number | null)[];
  valFmt?: string;
  /** Only in charts that combine several kinds. */
  plotKind?: 'bar' | 'area' | 'line';
  paletteIdx?: number;
  secondaryAxis?: boolean;
  fromStock?: boolean;
  noFill?: boolean;
  /** The border of the bars. */
  outline?: PointLine;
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

/** Indexed by point; undefined for points without a value of their own. */
export type Sparse<Value> = (Value | undefined)[];

export interface PointLine {
  /** Null if the point has no line. */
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
