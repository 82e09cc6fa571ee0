/** Builds one page of an export from a background, the content of the frame, and a footer. */
import type { Size } from '../../../shared/board/model.ts';

export type ExportFormat = 'pdf' | 'png';
export type ExportBackground = 'white' | 'frame' | 'transparent';

export interface ExportOptions {
  format: ExportFormat;
  background: ExportBackground;
  /** Only PDF pages have a footer. */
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

/** The height of the footer, as a fraction of the page's shorter side. */
const FOOTER_SHARE = 0.05;

/**
 * The page keeps the size of the frame, which may be a paper size. The content is scaled down to leave space for the
 * footer.
 */
export function pageLayoutOf({ width, height }: Size, hasFooter: boolean): PageLayout {
  const captureHeightPx = height - (hasFooter ? Math.round(Math.min(width, height) * FOOTER_SHARE) : 0);
  const captureWidthPx = Math.round((width * captureHeightPx) / height);
  const offsetXPx = Math.round((width - captureWidthPx) / 2);
  return { pageWidthPx: width, pageHeightPx: height, offsetXPx, offsetYPx: 0, captureWidthPx, captureHeightPx };
}

interface PageDetails {
  options: ExportOptions;
  frameColor: string;
  footerText: string;
}

/** `capture` is the content of the frame at its original size. */
export function composeExportPage(
  { pageWidthPx, pageHeightPx, offsetXPx, offsetYPx, captureWidthPx, captureHeightPx }: PageLayout,
  capture: HTMLElement,
  { options, frameColor, footerText }: PageDetails,
): HTMLElement {
  const page = document.createElement('section');
  page.style.cssText = `position:relative;overflow:hidden;width:${pageWidthPx}px;height:${pageHeightPx}px`;
  page.style.background = backgroundOf(options.background, frameColor);
  const place = document.createElement('div');
  place.style.cssText = `position:absolute;overflow:hidden;left:${offsetXPx}px;top:${offsetYPx}px;width:${pageWidthPx}px;height:${pageHeightPx}px;transform-origin:0 0;scale:${captureWidthPx / pageWidthPx}`;
  place.append(capture);
  page.append(place);
  if (footerText) {
    const room = pageHeightPx - offsetYPx - captureHeightPx;
    const footer = document.createElement('footer');
    footer.style.cssText = `position:absolute;inset:auto ${room / 2}px 0;overflow:hidden;color:#6f6b64;font-size:${room * 0.32}px;line-height:${room}px;text-align:center;text-overflow:ellipsis;white-space:nowrap`;
    footer.textContent = footerText;
    page.append(footer);
  }
  return page;
}

function backgroundOf(background: ExportBackground, frameColor: string): string {
  if (background === 'transparent') return 'none';
  if (background === 'white' || !frameColor) return '#ffffff';
  return `color-mix(in srgb, ${frameColor} 14%, #ffffff)`;
}
