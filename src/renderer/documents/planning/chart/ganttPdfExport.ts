/** Creates a self-contained HTML document with the Gantt chart, for printing and PDF. */
import { escapeHtml } from '../../../../shared/board/text/html.ts';
import { withProjectName } from '../../../../shared/files/fileNames.ts';
import { addDaysToKey, daysBetween } from '../../../../shared/pages/planning/planningDates.ts';
import type { PlanningTask } from '../../../../shared/pages/planning/planningTask.ts';
import { taskDays } from '../../../../shared/pages/planning/taskSchedule.ts';
import { typefaceStyles } from '../../../board/frames/pageStyles.ts';
import type { Translate } from '../../../locales/index.ts';
import tokenCss from '../../../ui/tokens.css?inline';
import {
  barOf,
  type ChartBar,
  type ChartRow,
  type ChartScale,
  chartRows,
  chartScale,
  textWidth,
  withoutMistypedYears,
} from './chartLayout.ts';

export interface GanttSheetInput {
  tasks: readonly PlanningTask[];
  boardName?: string;
  t: Translate;
  language?: string;
}

export type GanttSheet =
  | { ok: true; html: string; title: string; defaultName: string }
  | { ok: false; error: 'gantt_empty' | 'gantt_too_many_rows'; max: number };

interface SheetRow extends ChartRow {
  x: number;
  width: number;
  days: string;
}

export interface SheetLayout extends ChartScale {
  /** Empty if the chart has no dates. */
  period: string;
  rows: readonly SheetRow[];
  /** The width of the column with the assignees, and of all columns on the left. */
  assignees: number;
  labels: number;
  /** Long charts continue on further pages. */
  rowsPerPage: number;
  paper: 'A4' | 'A3';
  zoom: number;
}

const LABELS = ['name', 'assignee', 'period'] as const;
type Labels = Readonly<Record<(typeof LABELS)[number], string>>;

const MAX_ROWS = 1_000;
const A4_ROWS = 36;
/** With more rows on one page, the text would be too small to read on paper. */
const A3_ROWS = 60;
/** In pixels, without the margins. */
const PAGE = { A4: { width: 1047, height: 718 }, A3: { width: 1511, height: 1047 } } as const;
const ROW = 22;
const SCALE = 44;
const HEAD = 56;
/** The lines around the chart, and a pixel for rounding. With less, each page would continue on an empty one. */
const BORDERS = 3;
/** The widths for names and assignees. Longer texts are cut off, because the chart needs room, too. */
const NAMES = { least: 172, most: 400 };
const ASSIGNEES = { least: 64, most: 140 };
const PERIODS = 78;
const PADDING = 16;
const INDENT = 12;
const MIN_DAY = 0.5;
const MAX_DAY = 64;

export async function buildGanttPdfSheet({
  tasks,
  boardName = '',
  t,
  language = 'ko',
}: GanttSheetInput): Promise<GanttSheet> {
  const layout = layOutSheet(tasks, language);
  if (!('rows' in layout)) return { ok: false, ...layout };
  const title = [boardName.trim(), t('canvas:planning.gantt')].filter(Boolean).join(' ');
  const labels = Object.fromEntries(LABELS.map((key) => [key, t(`canvas:planning.ganttColumns.${key}`)])) as Labels;
  const fontFaceCss = await typefaceStyles();
  const html = renderGanttSheetHtml(layout, { title, labels, language, tokenCss, fontFaceCss });
  const defaultName = `${withProjectName(boardName, t('canvas:planning.gantt'))}.pdf`;
  return { ok: true, html, title, defaultName };
}

function layOutSheet(tasks: readonly PlanningTask[], language: string) {
  const rows = chartRows(tasks);
  if (!rows.length) return { error: 'gantt_empty', max: MAX_ROWS } as const;
  if (rows.length > MAX_ROWS) return { error: 'gantt_too_many_rows', max: MAX_ROWS } as const;
  const spans = rows.map(({ task }) => taskDays(task));
  const start = spans.map((span) => span.start).toSorted()[0] ?? '';
  const end =
    spans
      .map((span) => span.end)
      .toSorted()
      .at(-1) ?? '';
  // Leave space for the diamond of a milestone.
  const range = withoutMistypedYears({ start: addDaysToKey(start, -1), end: addDaysToKey(end, 1) });
  const paper = rows.length > A4_ROWS ? 'A3' : 'A4';
  const rowsPerPage = Math.ceil(rows.length / Math.ceil(rows.length / A3_ROWS));
  const page = PAGE[paper];
  const zoom = Math.min(1, page.height / (HEAD + SCALE + rowsPerPage * ROW + BORDERS));
  const days = daysBetween(range.start, range.end);
  const names = widthFor(
    rows.map(({ task, level }) => level * INDENT + textWidth(task.text)),
    NAMES,
  );
  const assignees = widthFor(
    rows.map(({ task }) => textWidth(task.assignee)),
    ASSIGNEES,
  );
  const labels = names + assignees + PERIODS + PADDING;
  const dayWidth = Math.min(MAX_DAY, Math.max(MIN_DAY, (page.width / zoom - labels) / days));
  const scale = chartScale(range, dayWidth, language);
  const placed = rows.map((row): SheetRow => {
    const { start: first, end: after } = taskDays(row.task);
    return { ...row, ...barWithin(scale.width, barOf(row.task, range, dayWidth)), days: shortPeriod(first, after) };
  });
  const layout: SheetLayout = {
    ...scale,
    period: formatGanttPeriod(localDay(start), localDay(end), { language }),
    assignees,
    labels,
    rows: placed,
    rowsPerPage,
    paper,
    zoom: Math.min(zoom, page.width / (labels + scale.width)),
  };
  return layout;
}

function widthFor(widths: readonly number[], { least, most }: typeof NAMES): number {
  return Math.ceil(Math.min(most, Math.max(least, ...widths)));
}

/** Tasks with a mistyped year lie outside the chart, and would be drawn over the names or beyond the paper. */
function barWithin(chartWidth: number, { x, width }: ChartBar): ChartBar {
  const within = (edge: number) => Math.min(chartWidth, Math.max(0, edge));
  return { x: within(x), width: within(x + width) - within(x) };
}

export function renderGanttSheetHtml(
  layout: SheetLayout,
  {
    title = '',
    labels,
    language = 'ko',
    tokenCss: tokens,
    fontFaceCss,
  }: { title?: string; labels: Labels; language?: string; tokenCss: string; fontFaceCss: string },
): string {
  const name = escapeHtml(title);
  const { period, rows, rowsPerPage } = layout;
  const heading = period ? `<h1>${escapeHtml(period)}</h1><span>${name}</span>` : `<h1>${name}</h1>`;
  const timeline = `${renderGanttScale(layout)}${renderGanttGrid(layout)}`;
  let pages = '';
  for (let first = 0; first < rows.length; first += rowsPerPage) {
    const shown = rows.slice(first, first + rowsPerPage);
    pages += `<header class="gp-head">${heading}</header><section class="gp-chart">${renderLabels(shown, labels)}<div class="gp-timeline">${timeline}<div class="gp-rows">${renderBars(shown)}</div></div></section>`;
  }
  return `<!doctype html><html lang="${language === 'ko' ? 'ko' : 'en'}" data-theme="light"><head><meta charset="utf-8"><title>${name}</title><style>${fontFaceCss}
${tokens}
${sheetCss(layout)}</style></head><body><main class="gp-sheet">${pages}</main></body></html>`;
}

function renderBars(rows: readonly SheetRow[]): string {
  const bars = rows.map(({ task, isGroup, x, width, progress }) => {
    const kind = isGroup ? 'group' : task.type === 'milestone' ? 'milestone' : 'task';
    const fill = kind === 'task' ? `<i style="width:${progress}%"></i>` : '';
    return `<div class="gp-row"><div class="gp-bar gp-bar-${kind}" style="left:${px(x)};width:${px(width)};--bar:${escapeHtml(task.color)}">${fill}</div></div>`;
  });
  return bars.join('');
}

function renderLabels(rows: readonly SheetRow[], labels: Labels): string {
  const head = `<div class="gp-label gp-label-head"><b>${escapeHtml(labels.name)}</b><span>${escapeHtml(labels.assignee)}</span><span>${escapeHtml(labels.period)}</span></div>`;
  const lines = rows.map(
    ({ task, level, isGroup, days }) =>
      `<div class="gp-label${isGroup ? ' gp-label-group' : ''}"><b style="padding-left:${px(level * INDENT)}">${escapeHtml(task.text)}</b><span>${escapeHtml(task.assignee)}</span><span>${days}</span></div>`,
  );
  return `<div class="gp-labels">${head}${lines.join('')}</div>`;
}

export function renderGanttScale({ top, bottom }: Pick<ChartScale, 'top' | 'bottom'>): string {
  const line = (side: 'top' | 'bottom', cells: ChartScale['top']) => {
    const shown = cells.map(
      ({ x, width, label, nonWorking }) =>
        `<div class="gp-cell${side === 'bottom' && nonWorking ? ' gp-cell-off' : ''}" style="left:${px(x)};width:${px(width)}">${escapeHtml(label)}</div>`,
    );
    return `<div class="gp-scale gp-scale-${side}">${shown.join('')}</div>`;
  };
  return line('top', top) + line('bottom', bottom);
}

export function renderGanttGrid({ top, bottom, shading }: Pick<ChartScale, 'top' | 'bottom' | 'shading'>): string {
  const rounded = (x: number) => Math.round(x * 100);
  const strong = new Set(top.map(({ x }) => rounded(x)));
  const shades = shading.map(({ x, width }) => `<div class="gp-shade" style="left:${px(x)};width:${px(width)}"></div>`);
  const lines = bottom
    .filter(({ x }) => x > 0)
    .map(
      ({ x }) => `<div class="gp-line${strong.has(rounded(x)) ? ' gp-line-strong' : ''}" style="left:${px(x)}"></div>`,
    );
  return `<div class="gp-grid">${[...shades, ...lines].join('')}</div>`;
}

/** The end is the day after the last one. */
export function formatGanttPeriod(start: Date, end: Date, { language = 'ko' } = {}): string {
  const last = end > start ? new Date(end.getFullYear(), end.getMonth(), end.getDate() - 1) : start;
  const hasYear = start.getFullYear() !== last.getFullYear();
  if (language === 'ko') {
    const day = (time: Date) =>
      `${hasYear ? `${time.getFullYear()}년 ` : ''}${time.getMonth() + 1}월 ${time.getDate()}일`;
    return `${day(start)} ~ ${day(last)}`;
  }
  const format = new Intl.DateTimeFormat('en-US', {
    month: 'short',
    day: 'numeric',
    ...(hasYear && { year: 'numeric' }),
  });
  return `${format.format(start)} – ${format.format(last)}`;
}

function shortPeriod(start: string, end: string): string {
  const [first, last] = [start, addDaysToKey(end, -1)].map(
    (day) => `${Number(day.slice(5, 7))}/${Number(day.slice(8))}`,
  );
  return first === last ? `${first}` : `${first}–${last}`;
}

function localDay(key: string): Date {
  return new Date(`${key}T12:00`);
}

function px(length: number): string {
  return `${Math.round(length * 100) / 100}px`;
}

function sheetCss({ paper, width, assignees, labels, zoom }: SheetLayout): string {
  return `@page{size:${paper} landscape;margin:10mm}
html,body{height:auto;background:none}
*{box-sizing:border-box}
body{margin:0;color:var(--sorn-ink);font:400 11px/1.4 var(--sorn-font);print-color-adjust:exact;-webkit-print-color-adjust:exact}
.gp-sheet{zoom:${zoom.toFixed(4)};width:${labels + Math.ceil(width)}px}
.gp-head{display:flex;gap:12px;align-items:baseline;height:${HEAD}px}
.gp-chart+.gp-head{break-before:page}
.gp-head h1{margin:0;font-size:20px;font-weight:600}
.gp-head span{color:var(--sorn-ink-muted);font-size:13px}
.gp-chart{display:flex;border:1px solid var(--sorn-outline)}
.gp-labels{flex:none;width:${labels}px;border-right:1px solid var(--sorn-outline)}
.gp-label{display:grid;grid-template-columns:minmax(0,1fr) ${assignees}px ${PERIODS}px;align-items:center;height:${ROW}px;padding:0 8px;border-bottom:1px solid var(--sorn-hairline)}
.gp-label-head{height:${SCALE}px;color:var(--sorn-ink-muted)}
.gp-label>*{overflow:hidden;font-weight:400;text-overflow:ellipsis;white-space:nowrap}
.gp-label-group b{font-weight:600}
.gp-timeline{position:relative;width:${px(width)}}
.gp-scale{position:relative;height:${SCALE / 2}px;overflow:hidden;border-bottom:1px solid var(--sorn-hairline)}
.gp-cell{position:absolute;overflow:hidden;height:100%;line-height:${SCALE / 2}px;text-align:center;white-space:nowrap}
.gp-scale-top .gp-cell{padding-left:6px;border-left:1px solid var(--sorn-outline);font-weight:600;text-align:start}
.gp-scale-top .gp-cell:first-child{border-left:0}
.gp-cell-off{color:var(--sorn-danger)}
.gp-grid{position:absolute;top:${SCALE}px;right:0;bottom:0;left:0}
.gp-grid div{position:absolute;top:0;bottom:0}
.gp-shade{background:var(--sorn-surface)}
.gp-line{width:1px;background:var(--sorn-surface-raised)}
.gp-line-strong{background:var(--sorn-outline)}
.gp-rows{position:relative;overflow-y:clip}
.gp-row{position:relative;height:${ROW}px;border-bottom:1px solid var(--sorn-hairline)}
.gp-bar{position:absolute;top:4px;height:13px;overflow:hidden;border-radius:3px;background:color-mix(in srgb,var(--bar) 50%,white)}
.gp-bar i{display:block;height:100%;background:var(--bar)}
.gp-bar-group{top:7px;height:6px;border-radius:1px;background:var(--sorn-ink-muted)}
.gp-bar-milestone{overflow:visible;background:none}
.gp-bar-milestone::before{position:absolute;top:2px;left:calc(50% - 5px);width:10px;height:10px;background:var(--bar);transform:rotate(45deg);content:""}`;
}
