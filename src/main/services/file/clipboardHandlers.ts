/** The channels for images on the system's clipboard. They are always stored as PNG, whatever their original format. */
import type { AppWindow, ChannelEvent, Desktop } from '../../../desktop/contract.ts';
import { hasImageMagicForMime } from '../../../shared/assets/imageSignatures.ts';
import { IPC_CHANNELS } from '../../../shared/constants/ipcChannels.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { decodeBase64 } from '../../utils/byteSlices.ts';
import { imageWork, loadImageLibrary } from './assets/images/imageLibrary.ts';
import { fetchExternalImageBuffer } from './assets/web/externalImageFetchCopyService.ts';

/**
 * Registers three handlers that read and write clipboard images for the window whose page sent the
 * request. Reading returns the PNG bytes as base64. Writing takes either a PNG data URL, whose
 * bytes are checked but not converted, or a web address, whose image is fetched and encoded again
 * as PNG. In both writing paths, the window is looked up only after the image data has arrived.
 */
export type ClipboardHost = Pick<Desktop, 'clipboard' | 'windows'>;

export const MAX_CLIPBOARD_IMAGE_PIXELS = 40_000_000;
const PNG_DATA_URL = 'data:image/png;base64,';

export function registerClipboardHandlers(channels: AppChannels, host: ClipboardHost): void {
  const { CLIPBOARD } = IPC_CHANNELS;
  channels.handle(CLIPBOARD.READ_IMAGE, async (_request, event) => {
    const png = await host.clipboard.readImage(windowOf(event, host));
    // A falsy `png` is returned as it is, so the page must expect an answer without an image.
    return png && { base64: Buffer.from(png).toString('base64'), mime: 'image/png' };
  });
  channels.handle(CLIPBOARD.WRITE_IMAGE_URL, (request, event) => writeImageUrlToClipboard(request, event, host));
  // This channel is available to every window, but it belongs to no group in the channel table.
  channels.handle('clipboard:write-image', async ({ dataUrl }, event) => {
    if (typeof dataUrl !== 'string' || !dataUrl.startsWith(PNG_DATA_URL)) {
      throw codedError('clipboard_image_data_invalid');
    }
    const png = await decodeBase64(dataUrl.slice(PNG_DATA_URL.length));
    // The prefix of the data URL is only a claim, so the decoded bytes must carry the PNG
    // signature too.
    if (!hasImageMagicForMime(png, 'image/png')) throw codedError('clipboard_image_decode_failed');
    await host.clipboard.writeImage(windowOf(event, host), png);
    return { success: true };
  });
}

export async function writeImageUrlToClipboard(
  { url }: { url: string },
  event: Pick<ChannelEvent, 'sender'>,
  host: ClipboardHost,
  { fetchImage = fetchExternalImageBuffer }: { fetchImage?: typeof fetchExternalImageBuffer } = {},
) {
  const { buffer, mimeType, sizeBytes } = await fetchImage({ url });
  // Arguments are evaluated from left to right, so a missing window fails here before any time is
  // spent on the conversion.
  await host.clipboard.writeImage(windowOf(event, host), await convertImageBufferToClipboardPng(buffer));
  return { success: true as const, mimeType, sizeBytes };
}

async function convertImageBufferToClipboardPng(bytes: Uint8Array): Promise<Uint8Array> {
  try {
    const sharp = await loadImageLibrary();
    // An image of 8000 × 5000 pixels just fits the limit; one more row is refused. `autoOrient`
    // turns the pixels themselves, because the orientation tag is not kept in the output.
    const picture = sharp(bytes, { limitInputPixels: MAX_CLIPBOARD_IMAGE_PIXELS }).autoOrient().png();
    // The pipeline decodes nothing until `toBuffer` is called, so the heavy work happens inside
    // `imageWork`.
    return await imageWork.run(() => picture.toBuffer());
  } catch (cause) {
    throw codedError('clipboard_image_decode_failed', { cause });
  }
}

function windowOf({ sender }: Pick<ChannelEvent, 'sender'>, { windows }: ClipboardHost): AppWindow {
  const window = windows.fromPage(sender);
  if (!window) throw codedError('clipboard_window_missing');
  return window;
}
