/** Reads the data of a paste or drop event. */
import { messageOf } from '../../../shared/errors/codedError.ts';
import { invokeMain } from '../../bridge/index.ts';
import { readStoredFile } from '../assets/readStoredFile.ts';
import { LOADING_IMAGE } from '../text/copiedLines.ts';

export interface ClipboardItemContent {
  type: string;
  /** Null if the item is neither a file nor text. */
  blob: Blob | null;
}

type Transfer = Pick<DataTransfer, 'items' | 'getData'>;

const PLAIN = 'text/plain';

/** Starts reading all items at once, because the browser clears the transfer after the event. */
export function readClipboardItems(transfer: Partial<Transfer> | null | undefined): Promise<ClipboardItemContent[]> {
  return Promise.all([...(transfer?.items ?? [])].map(readItem));
}

async function readItem(item: DataTransferItem): Promise<ClipboardItemContent> {
  if (item.kind === 'file') {
    const file = item.getAsFile();
    return { type: file?.type || item.type || PLAIN, blob: file };
  }
  const type = item.type || PLAIN;
  if (item.kind !== 'string') return { type, blob: null };
  const text = await new Promise<string>((resolve) => item.getAsString(resolve));
  return { type, blob: new Blob([text], { type }) };
}

/** Reads the system clipboard into the format of a paste event. */
export async function readSystemClipboard(): Promise<DataTransfer> {
  const transfer = new DataTransfer();
  const items = await readUnchangedItems();
  for (const item of items) {
    for (const type of item.types) {
      const blob = await item.getType(type);
      if (/^(web )?text\//.test(type)) transfer.setData(type.replace('web ', ''), await blob.text());
      else transfer.items.add(new File([blob], 'clipboard', { type }));
    }
  }
  return transfer;
}

/**
 * Reads the HTML like a paste event, without the changes of the browser, because it contains copied board clips and the
 * formats of cells. It is sanitized where it is used.
 */
export function readUnchangedItems(): Promise<ClipboardItem[]> {
  const clipboard: { read(formats: { unsanitized: string[] }): Promise<ClipboardItem[]> } = navigator.clipboard;
  return clipboard.read({ unsanitized: ['text/html'] });
}

/** Reads only a copied image, through the main process. Used when the browser denies access to the clipboard. */
export async function readCopiedSystemPicture(): Promise<DataTransfer | null> {
  const picture = await invokeMain('clipboard:read-image');
  if (!picture) return null;
  const transfer = new DataTransfer();
  transfer.items.add(new File([Uint8Array.fromBase64(picture.base64)], 'clipboard.png', { type: picture.mime }));
  return transfer;
}

const PICTURE_NAME = /\.(png|jpe?g|webp|gif|bmp|avif)$/i;

/**
 * Returns the URL of an image that was copied from a web page. Returns null if there are several, because it is unclear
 * which one was meant.
 */
export function readPastedImageUrl(transfer: Pick<Transfer, 'getData'>): { url: string } | null {
  const { body } = new DOMParser().parseFromString(transfer.getData('text/html'), 'text/html');
  const pictures = [...body.querySelectorAll('img')];
  if (pictures.length > 1) return null;
  if (pictures[0]) return allowedPicture(pictures[0].getAttribute('src') ?? '');
  const lines = transfer
    .getData('text/uri-list')
    .split(/\r?\n/)
    .filter((line) => line && !line.startsWith('#'));
  return lines.length === 1 ? allowedPicture(lines[0] ?? '') : null;
}

/** The placeholders and icons of websites are shorter. */
const SHORTEST_PHOTO = 2_000;

/**
 * Returns the photos that are part of the HTML, as in content that is copied from pages. The seal of an estimate isn't one:
 * it would lie on the board by itself.
 */
export function embeddedImages(html: string): File[] {
  return findEmbedded(html).map(({ file }) => file);
}

/**
 * Returns the same photos in their full size. Pages embed reduced copies, in which the dimensions of a plan can't be read,
 * and the ids of the stored images.
 */
export function readFullImages(html: string): Promise<File[]> {
  const reads = findEmbedded(html).map(async ({ file, assetId, projectId }) => {
    if (!assetId) return file;
    try {
      const stored = await readStoredFile(assetId, null).catch(() => readStoredFile(assetId, projectId));
      return new File([stored], withType(file.name, stored.type), { type: stored.type });
    } catch (error) {
      console.warn('[board] a photo of a page is pasted in its reduced size:', messageOf(error));
      return file;
    }
  });
  return Promise.all(reads);
}

export function isBlankHtml(html: string): boolean {
  return !/\S/.test(html.replace(/<[^>]*>|&nbsp;/g, ''));
}

function findEmbedded(html: string) {
  if (!html.includes('data:image/') && !html.includes('data-asset-id')) return [];
  return findEmbeddedIn(new DOMParser().parseFromString(html, 'text/html').body);
}

export function findEmbeddedIn(body: HTMLElement) {
  return [...body.querySelectorAll<HTMLElement>(`img:not([data-seal]), ${LOADING_IMAGE}`)].flatMap((element) => {
    const { assetId = '', projectId = '' } = element.dataset;
    if (element.matches(LOADING_IMAGE)) {
      // Only the stored image can be read.
      const type = 'image/png';
      return { element, file: new File([], withType(element.textContent, type), { type }), assetId, projectId };
    }
    const { src, alt } = element as HTMLImageElement;
    const [, type, base64] = /^data:(image\/(?:png|jpeg|webp|gif|avif));base64,([a-z\d+/]+=*)$/i.exec(src) ?? [];
    if (!type || !base64 || src.length < SHORTEST_PHOTO) return [];
    const file = new File([Uint8Array.fromBase64(base64)], withType(alt, type), { type });
    return { element, file, assetId, projectId };
  });
}

/** The board recognizes files by their extension, and the alternative text can be any name, even "Offer.pdf". */
function withType(name: string, type: string): string {
  return `${name.replace(/\.[a-z]\w*$/i, '') || 'image'}.${type.replace('image/', '')}`;
}

/** Returns true if the content has images of which the clipboard only contains the address, as from Word and websites. */
export function hasLinkedImages(html: string): boolean {
  const { body } = new DOMParser().parseFromString(html, 'text/html');
  return body.querySelector('img[src^="http"], img[src^="file:"]') !== null;
}

function allowedPicture(address: string): { url: string } | null {
  const url = URL.parse(address);
  const isAllowed = url && (url.protocol === 'https:' || url.protocol === 'http:') && !url.username && !url.password;
  return isAllowed && PICTURE_NAME.test(url.pathname) ? { url: url.href } : null;
}

/** Returns the board element under a dragged element, or null. */
export function findCanvasDropTarget(
  draggedElement: HTMLElement,
  { clientX, clientY }: { clientX: number; clientY: number },
): Element | null {
  const { style } = draggedElement;
  if (!style || !document.elementFromPoint) return null;
  const { pointerEvents } = style;
  style.pointerEvents = 'none';
  try {
    const under = document.elementFromPoint(clientX, clientY);
    return under?.closest('[data-board-canvas]') ? under : null;
  } finally {
    style.pointerEvents = pointerEvents;
  }
}
