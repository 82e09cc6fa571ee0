/** One page of an export: its background, the frame's content, and a footer. */
import type { Size } from '../../../shared/board/model.ts';
import { codedError } from '../../../shared/errors/codedError.ts';

export type ExportFormat = 'pdf' | 'png';
export type ExportBackground = 'white' | 'frame' | 'transparent';

export interface ExportOptions {
  format: ExportFormat;
  background: ExportBackground;
  /** Only the pages of a document have one. */
  footer: boolean;
}

export interface PageLayout {
  pageWidthPx: number;
  pageHeightPx: number;
  offsetXPx: number;
  offsetYPx: number;
  captureWidthPx: number;
  captureHeightPx: number;
}

/** Of the page's shorter side. */
const FOOTER_SHARE = 0.05;
const FOOTER_INK = '#6f6b64';

/** The page keeps the size of its frame, which may be that of a paper: the content makes room for the footer. */
export function pageLayoutOf({ width, height }: Size, hasFooter: boolean): PageLayout {
  const captureHeightPx = height - (hasFooter ? Math.round(Math.min(width, height) * FOOTER_SHARE) : 0);
  const captureWidthPx = Math.round((width * captureHeightPx) / height);
  const offsetXPx = Math.round((width - captureWidthPx) / 2);
  return { pageWidthPx: width, pageHeightPx: height, offsetXPx, offsetYPx: 0, captureWidthPx, captureHeightPx };
}

export async function composeExportPage(
  layout: PageLayout,
  capture: CanvasImageSource,
  { options, frameColor, footerText }: { options: ExportOptions; frameColor: string; footerText: string },
): Promise<Blob> {
  const { pageWidthPx: width, pageHeightPx: height } = layout;
  const page = Object.assign(document.createElement('canvas'), { width, height });
  const surface = page.getContext('2d');
  if (!surface) throw codedError('frame_export_page_not_drawn');
  for (const { colour, opacity } of fillsOf(options.background, frameColor)) {
    surface.globalAlpha = opacity;
    surface.fillStyle = colour;
    surface.fillRect(0, 0, width, height);
  }
  surface.globalAlpha = 1;
  surface.drawImage(capture, layout.offsetXPx, layout.offsetYPx, layout.captureWidthPx, layout.captureHeightPx);
  if (footerText) drawFooter(surface, layout, footerText);
  const picture = await new Promise<Blob | null>((resolve) => page.toBlob(resolve, 'image/png'));
  // Its memory would otherwise stay until the next tidying.
  Object.assign(page, { width: 1, height: 1 });
  if (!picture) throw codedError('frame_export_page_not_drawn');
  return picture;
}

function fillsOf(background: ExportBackground, frameColor: string) {
  if (background === 'transparent') return [];
  const colour = background === 'frame' && frameColor;
  return [{ colour: '#ffffff', opacity: 1 }, ...(colour ? [{ colour, opacity: 0.14 }] : [])];
}

function drawFooter(surface: CanvasRenderingContext2D, layout: PageLayout, text: string): void {
  const { pageWidthPx, pageHeightPx, offsetYPx, captureWidthPx, captureHeightPx } = layout;
  const room = pageHeightPx - offsetYPx - captureHeightPx;
  surface.font = `${room * 0.32}px ${getComputedStyle(document.body).fontFamily}`;
  surface.fillStyle = FOOTER_INK;
  surface.textAlign = 'center';
  surface.textBaseline = 'middle';
  surface.fillText(text, pageWidthPx / 2, pageHeightPx - room / 2, captureWidthPx - room);
}
