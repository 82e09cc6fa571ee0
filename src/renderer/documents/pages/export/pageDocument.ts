/** Creates a self-contained HTML document from a page, for printing and PDF files. */
import { ownTitle } from '../../../../shared/records/untitled.ts';
import { pageStyles } from '../../../board/frames/pageStyles.ts';
import { MISSING_IMAGE } from '../editor/pictures/pagePictures.ts';

export interface PageDocument {
  html: string;
  /** The number of images that could not be loaded. */
  missingImages: number;
}

const PICTURES_MS = 20_000;
/** Images within a line are shown as these elements until they are loaded. */
const LOADING = '[data-loading-image]';
/** The margin that the editor reserves for the handles of a table. */
const TABLE_MARGIN = 12;
/** A little less than the height between the margins, in millimeters. */
const MAX_IMAGE_HEIGHT = 250;

/** The title, the companies and the total of an estimate, which stay on one sheet with its first items. */
const ESTIMATE_HEAD = '.page-estimate article > :is(header, header + div, header + div + p)';

/** Paper is white in every theme, and the content flows over as many sheets as needed. */
const PAPER = `
  @page { size: A4; margin: 18mm 16mm; }
  html, body { height: auto !important; overflow: visible !important; background: #fff !important; }
  body { margin: 0; }
  .paper-title { margin: 0 0 16px; font: 600 26px/1.35 var(--sorn-font); color: var(--sorn-ink); }
  .bn-editor { padding: 0 !important; }
  .bn-trailing-block { display: none; }
  .bn-block-outer::before { content: none !important; }
  .bn-block-outer { content-visibility: visible !important; }
  /* With a height, it could need a sheet of its own. */
  [data-content-type="pageBreak"] { break-after: page; padding: 0 !important; }
  [data-content-type="pageBreak"] > * { display: none; }
  /* A row with a merged cell would only break below the whole cell, and leave the rest of the sheet empty. */
  tr:not(:has(> [rowspan]:not([rowspan="1"]))), img, .bn-block-content[data-content-type="callout"] { break-inside: avoid; }
  [data-content-type="heading"] { break-after: avoid; }
  .page-estimate article { border-color: transparent !important; }
  ${ESTIMATE_HEAD} { break-inside: avoid; break-after: avoid; }
`;

export async function pageDocumentOf(surface: HTMLElement, storedTitle: string): Promise<PageDocument> {
  // Clients should not read "Untitled" above an estimate.
  const title = ownTitle(storedTitle.trim());
  const [styles] = await Promise.all([pageStyles(), picturesOf(surface)]);
  // When the user leaves the page, its editor is emptied.
  if (!surface.isConnected) throw new Error('The page was closed before it was exported.');
  fitTables(surface);
  fitImages(surface);
  const page = document.implementation.createHTMLDocument(title);
  page.documentElement.lang = document.documentElement.lang;
  page.documentElement.dataset.theme = 'light';
  page.documentElement.dataset.mantineColorScheme = 'light';
  const style = page.createElement('style');
  style.textContent = styles + PAPER;
  page.head.append(style);
  if (title) {
    const heading = page.createElement('h1');
    heading.className = 'paper-title';
    heading.textContent = title;
    page.body.append(heading);
  }
  page.body.append(page.importNode(surface, true));
  removeEmptyEnd(page);
  for (const table of page.querySelectorAll('.bn-editor table')) repeatHeader(table as HTMLTableElement);
  // Open all toggles, because their content would be missing on paper.
  for (const toggle of page.querySelectorAll('.bn-toggle-button')) toggle.setAttribute('aria-expanded', 'true');
  const missingImages = imagesOf(surface).filter(isMissing).length + surface.querySelectorAll(LOADING).length;
  return { html: `<!doctype html>${page.documentElement.outerHTML}`, missingImages };
}

/** The empty line below an estimate or table would often need a sheet of its own, and so would the space below the last block. */
function removeEmptyEnd(page: Document): void {
  for (const block of [...page.querySelectorAll('.bn-editor > .bn-block-group > .bn-block-outer')].reverse()) {
    if (
      block.textContent?.trim() ||
      block.querySelector('img, [data-content-type]:not([data-content-type="paragraph"])')
    )
      break;
    block.remove();
  }
  const last = [...page.querySelectorAll<HTMLElement>('.bn-block-content')].at(-1);
  if (last) last.style.paddingBottom = '0';
}

/** Leaves out the empty images that the editor adds after images at the end of a line, for the cursor. */
function imagesOf(surface: HTMLElement): HTMLImageElement[] {
  return [...surface.querySelectorAll<HTMLImageElement>('img:not(.ProseMirror-separator)')];
}

function isMissing({ src, complete, naturalWidth }: HTMLImageElement): boolean {
  return !complete || naturalWidth === 0 || src === MISSING_IMAGE;
}

/** Scales down wide tables. On the screen they can be scrolled, but on paper the last columns would be cut off. */
function fitTables(surface: HTMLElement): void {
  for (const table of surface.querySelectorAll('table')) {
    const room = surface.clientWidth - 2 * TABLE_MARGIN;
    // The user may have chosen a smaller size. `offsetWidth` is the width without it.
    const zoom = Number(getComputedStyle(table).zoom) || 1;
    if (table.offsetWidth * zoom > room) table.style.zoom = String(room / table.offsetWidth);
  }
}

/** Moves the header rows to a `thead`, which is repeated on every sheet. The editor has none. */
function repeatHeader(table: HTMLTableElement): void {
  const [body] = table.tBodies;
  if (!body || table.tHead) return;
  const isHeader = ({ cells }: HTMLTableRowElement) => [...cells].every(({ tagName }) => tagName === 'TH');
  const count = [...body.rows].findIndex((row) => !isHeader(row));
  const header = [...body.rows].slice(0, Math.max(0, count));
  // Cells can't continue from the header into the body.
  const isClosed = header.every((row, index) => [...row.cells].every(({ rowSpan }) => index + rowSpan <= count));
  if (!header.length || !isClosed) return;
  const head = table.ownerDocument.createElement('thead');
  head.append(...header);
  body.before(head);
  // The styles of the rows name them by their number.
  for (const row of header) body.prepend(Object.assign(row.cloneNode() as HTMLTableRowElement, { hidden: true }));
}

/** Tall photos would be cut in two, with an empty sheet before them. */
function fitImages(surface: HTMLElement): void {
  for (const image of surface.querySelectorAll<HTMLImageElement>('img.bn-visual-media')) {
    const widest = (MAX_IMAGE_HEIGHT * image.naturalWidth) / image.naturalHeight;
    if (widest > 0) image.style.maxWidth = `${widest}mm`;
  }
}

/** Waits until the images are loaded as data URLs. After the timeout, the others are missing in the document. */
async function picturesOf(surface: HTMLElement): Promise<void> {
  const end = performance.now() + PICTURES_MS;
  const isWaiting = () =>
    surface.querySelector(LOADING) !== null || imagesOf(surface).some((img) => !img.src || !img.complete);
  do await new Promise((resolve) => setTimeout(resolve, 200));
  while (isWaiting() && performance.now() < end);
}
