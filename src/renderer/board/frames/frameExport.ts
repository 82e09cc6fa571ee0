/** Frames as the pages of a document, or as one picture each. */
import { zipSync } from 'fflate';
import { pause } from '../../../shared/async/pause.ts';
import type { DownloadRequest } from '../../../shared/channels/export.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { textOf } from '../../../shared/records/looseValues.ts';
import { invokeMain } from '../../bridge/index.ts';
import type { BoardCanvasCore } from '../canvas/canvas.ts';
import type { SceneItem } from '../canvas/scene.ts';
import { frameColourOf } from '../nodes/frame/frameColours.ts';
import { captureViewportImage } from './captureViewport.ts';
import { composeExportPage, type ExportFormat, type ExportOptions, pageLayoutOf } from './exportPage.ts';
import type { FrameExport } from './frameExportDesk.ts';

export type ExportProgress =
  { phase: 'images' } | { phase: 'saving' } | { phase: 'capturing'; page: number; total: number };

interface ExportedPage {
  name: string;
  /** Of the frame, in board units. */
  width: number;
  height: number;
  picture: Blob;
}

/** Enough for print; the longest side is what a window can draw safely. */
const SHARPNESS = 3;
const LONGEST_SIDE = 6_000;
const PICTURES_PATIENCE_MS = 30_000;
const LOOK_AGAIN_MS = 150;

/** False when nobody chose a place for it. */
export async function exportFrames(
  { canvas, frames }: FrameExport,
  options: ExportOptions,
  tell: (progress: ExportProgress) => void,
): Promise<boolean> {
  const pages: ExportedPage[] = [];
  const before = canvas.state.getState();
  try {
    for (const [index, frame] of frames.entries()) {
      tell({ phase: 'images' });
      const scale = Math.min(SHARPNESS, LONGEST_SIDE / Math.max(frame.width, frame.height));
      await showWhole(canvas, { frame, scale, before: before.mounted });
      tell({ phase: 'capturing', page: index + 1, total: frames.length });
      pages.push(await exportPage(canvas, { frame, scale, options, place: `${index + 1} / ${frames.length}` }));
    }
  } finally {
    canvas.state.setState({ restZoom: before.restZoom, mounted: before.mounted });
  }
  tell({ phase: 'saving' });
  const answer = await invokeMain('export:save-download-interactive', await fileOf(pages, options.format));
  if (answer.success) return true;
  if ('canceled' in answer) return false;
  throw codedError('frame_export_save_failed', { cause: answer.error });
}

/** Draws everything on the frame as elements, with pictures as sharp as the page will be. */
async function showWhole(
  canvas: BoardCanvasCore,
  { frame, scale, before }: { frame: SceneItem; scale: number; before: ReadonlySet<string> },
): Promise<void> {
  const deadline = Date.now() + PICTURES_PATIENCE_MS;
  const ids = new Set(itemsOn(canvas, frame).map(({ id }) => id));
  const restZoom = scale / devicePixelRatio;
  do {
    // Whatever changes on the board meanwhile makes the canvas choose anew.
    const { mounted, restZoom: zoom } = canvas.state.getState();
    if (zoom !== restZoom || !ids.isSubsetOf(mounted)) canvas.state.setState({ restZoom, mounted: before.union(ids) });
    await pause(LOOK_AGAIN_MS);
    if (!hasPendingPictures(ids)) return;
  } while (Date.now() < deadline);
  throw codedError('frame_export_pictures_timeout');
}

function itemsOn(canvas: BoardCanvasCore, frame: SceneItem): SceneItem[] {
  const { items } = canvas.state.getState().scene;
  return items.filter(
    ({ id, x, y, width, height }) =>
      id !== frame.id &&
      x < frame.x + frame.width &&
      y < frame.y + frame.height &&
      x + width > frame.x &&
      y + height > frame.y,
  );
}

function hasPendingPictures(ids: ReadonlySet<string>): boolean {
  const elements = new Map(
    [...document.querySelectorAll<HTMLElement>('.react-flow__node')].map((element) => [element.dataset.id, element]),
  );
  return [...ids].some((id) => {
    const places = elements.get(id)?.querySelectorAll<HTMLElement>('[data-wanted-picture]');
    if (!places) return true;
    return [...places].some(({ dataset }) => dataset.shownPicture !== dataset.wantedPicture);
  });
}

interface PageOptions {
  frame: SceneItem;
  scale: number;
  options: ExportOptions;
  /** "2 / 5" */
  place: string;
}

async function exportPage(canvas: BoardCanvasCore, { frame, scale, options, place }: PageOptions) {
  const label = textOf(frame.node.data.label).trim();
  const footerText = options.footer && options.format === 'pdf' ? [label, place].filter(Boolean).join('  ·  ') : '';
  const size = { width: Math.round(frame.width * scale), height: Math.round(frame.height * scale) };
  const layout = pageLayoutOf(size, footerText !== '');
  const ids = new Set(itemsOn(canvas, frame).map(({ id }) => id));
  const { captureWidthPx: width, captureHeightPx: height } = layout;
  const capture = await captureViewportImage(frame, { width, height, filter: (id) => ids.has(id) });
  const frameColor = frameColourOf(frame.node.data);
  const picture = await composeExportPage(layout, capture, { options, frameColor, footerText });
  return { name: label || 'frame', width: frame.width, height: frame.height, picture };
}

async function fileOf(pages: readonly ExportedPage[], format: ExportFormat): Promise<DownloadRequest> {
  const [first] = pages;
  if (!first) throw codedError('frame_export_empty');
  const title = fileNameOf(first.name);
  if (format === 'pdf') {
    const answer = await invokeMain('export:page-print-to-pdf', { html: await documentOf(pages) });
    if (!answer.success) throw codedError('frame_export_save_failed', { cause: answer.error });
    return { source: { base64: answer.base64 }, defaultName: `${title}.pdf`, mimeType: 'application/pdf' };
  }
  if (pages.length === 1) {
    const buffer = await first.picture.arrayBuffer();
    return { source: { buffer }, defaultName: `${title}.png`, mimeType: 'image/png' };
  }
  const named = await Promise.all(
    pages.map(async ({ name, picture }, index) => {
      const fileName = `${String(index + 1).padStart(2, '0')} ${fileNameOf(name)}.png`;
      return [fileName, new Uint8Array(await picture.arrayBuffer())] as const;
    }),
  );
  // Pictures are compressed already.
  const buffer = zipSync(Object.fromEntries(named), { level: 0 });
  return { source: { buffer }, defaultName: `${title}.zip`, mimeType: 'application/zip' };
}

/** Each page has the size of its frame. */
async function documentOf(pages: readonly ExportedPage[]): Promise<string> {
  const rules = pages.map(
    ({ width, height }, index) =>
      `@page p${index}{size:${width}px ${height}px;margin:0}#p${index}{page:p${index};width:${width}px;height:${height}px}`,
  );
  const images = await Promise.all(
    pages.map(async ({ picture }, index) => {
      const bytes = new Uint8Array(await picture.arrayBuffer());
      return `<img id="p${index}" src="data:image/png;base64,${bytes.toBase64()}">`;
    }),
  );
  const style = `body{margin:0}img{display:block;break-after:page}img:last-child{break-after:auto}${rules.join('')}`;
  return `<!doctype html><html><head><style>${style}</style></head><body>${images.join('')}</body></html>`;
}

function fileNameOf(name: string): string {
  return name.replace(/[\\/:*?"<>|\u0000-\u001f]/g, ' ').trim() || 'frame';
}

export function exportFailureReason(error: unknown): 'empty' | 'save' | 'capture' {
  console.warn('[board] frames could not be exported:', codeOf(error) ?? messageOf(error));
  const code = codeOf(error);
  if (code === 'frame_export_empty') return 'empty';
  return code === 'frame_export_save_failed' ? 'save' : 'capture';
}
