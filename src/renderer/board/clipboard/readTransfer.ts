/** What a paste or a drop brings along. */
import { invokeMain } from '../../bridge/index.ts';

export interface ClipboardItemContent {
  type: string;
  /** Null for what is neither a file nor a text. */
  blob: Blob | null;
}

type Transfer = Pick<DataTransfer, 'items' | 'getData'>;

const PLAIN = 'text/plain';

/** All at once: the browser empties the transfer as soon as the event is over. */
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

/** The whole clipboard, as a paste would bring it. */
export async function readSystemClipboard(): Promise<DataTransfer> {
  const transfer = new DataTransfer();
  // What was copied on a board must come back letter for letter; everything else is made safe where it is used.
  const clipboard: { read(formats: { unsanitized: string[] }): Promise<ClipboardItem[]> } = navigator.clipboard;
  const items = await clipboard.read({ unsanitized: ['text/html'] });
  for (const item of items) {
    for (const type of item.types) {
      const blob = await item.getType(type);
      if (/^(web )?text\//.test(type)) transfer.setData(type.replace('web ', ''), await blob.text());
      else transfer.items.add(new File([blob], 'clipboard', { type }));
    }
  }
  return transfer;
}

/** The picture alone, for when the browser does not let the page read its clipboard. */
export async function readCopiedSystemPicture(): Promise<DataTransfer | null> {
  const picture = await invokeMain('clipboard:read-image');
  if (!picture) return null;
  const transfer = new DataTransfer();
  transfer.items.add(new File([Uint8Array.fromBase64(picture.base64)], 'clipboard.png', { type: picture.mime }));
  return transfer;
}

const PICTURE_NAME = /\.(png|jpe?g|webp|gif|bmp|avif)$/i;

/** One picture that was copied from a web page; of several nobody can say which was meant. */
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

function allowedPicture(address: string): { url: string } | null {
  const url = URL.parse(address);
  const isAllowed = url && (url.protocol === 'https:' || url.protocol === 'http:') && !url.username && !url.password;
  return isAllowed && PICTURE_NAME.test(url.pathname) ? { url: url.href } : null;
}

/** The part of the board that lies under a dragged element. */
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
