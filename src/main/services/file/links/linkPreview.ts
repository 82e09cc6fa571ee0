/** Creates the content for the card of a linked page: its own texts, and a small copy of its image. */
import { lookup as resolveName } from 'node:dns/promises';
import type { LinkPreview } from '../../../../shared/channels/link.ts';
import { codedError, codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { imageWork, loadImageLibrary } from '../assets/images/imageLibrary.ts';
import { fetchExternalImageBuffer } from '../assets/web/externalImageFetchCopyService.ts';
import { assertStrictHttpsUrl } from './linkAddress.ts';
import { extractLinkMetadata } from './linkMetadata.ts';
import {
  CONNECT_TIMEOUT_MS,
  fetchPublicHtml,
  MAX_REDIRECTS,
  type PublicPageOptions,
  TOTAL_TIMEOUT_MS,
} from './publicPage.ts';

export interface LinkPreviewOptions extends Partial<PublicPageOptions> {
  fetchImage?: typeof fetchExternalImageBuffer;
}

const MAX_PREVIEW_IMAGE_BYTES = 5 * 1024 * 1024;
const MAX_PREVIEW_IMAGE_PIXELS = 20_000_000;
const MAX_PREVIEW_IMAGE_DATA_URL_BYTES = 512 * 1024;
const PICTURE = { width: 640, height: 360, quality: 72 };

const VIDEO_SHORT_HOST = 'youtu.be';
const VIDEO_HOSTS = ['youtube.com', 'www.youtube.com', 'm.youtube.com'];
const VIDEO_PICTURES = 'https://i.ytimg.com/vi/';
const VIDEO_FOLDERS = ['shorts', 'live', 'embed'];
const YOUTUBE_VIDEO_ID_PATTERN = /^[\w-]{11}$/;
const INVALID_URL_CODES = /^link_preview_(url_.*|https_required|host_required|credentials_blocked|port_blocked)$/;

export async function fetchLinkPreview(
  { url }: { url: string },
  { lookup = lookUpHost, fetchImage = fetchExternalImageBuffer, ...page }: LinkPreviewOptions = {},
): Promise<LinkPreview> {
  const address = assertStrictHttpsUrl(url);
  const video = extractYouTubeVideoId(address);
  const { imageUrl, ...card } = video ? videoCard(address, video) : await pageCard(address, { lookup, ...page });
  const imageDataUrl = imageUrl && (await pictureOf(imageUrl).catch(withoutPicture));
  return imageDataUrl ? { ...card, imageDataUrl } : card;

  async function pictureOf(pictureUrl: string): Promise<string> {
    const limits = {
      connectTimeoutMs: CONNECT_TIMEOUT_MS,
      totalTimeoutMs: TOTAL_TIMEOUT_MS,
      maxRedirects: MAX_REDIRECTS,
    };
    const { buffer } = await fetchImage({ url: pictureUrl }, { ...limits, lookup, maxBytes: MAX_PREVIEW_IMAGE_BYTES });
    return imageWork.run(() => convertPreviewImageToDataUrl(buffer));
  }
}

/** Returns the code that a window may see. */
export function publicLinkError(error: unknown): 'invalid_link_url' | 'link_preview_unavailable' {
  return INVALID_URL_CODES.test(codeOf(error) ?? '') ? 'invalid_link_url' : 'link_preview_unavailable';
}

async function pageCard(address: URL, options: PublicPageOptions) {
  const { html, url } = await fetchPublicHtml(address, options);
  return { url: url.href, ...extractLinkMetadata(html, url.href) };
}

function videoCard({ href }: URL, id: string) {
  const words = { title: 'YouTube video', description: '', siteName: 'YouTube' };
  return { url: href, ...words, imageUrl: `${VIDEO_PICTURES}${encodeURIComponent(id)}/hqdefault.jpg` };
}

/** Returns null for all other pages, including those with a list of videos. */
export function extractYouTubeVideoId({ hostname, pathname, searchParams }: URL): string | null {
  if (searchParams.has('list')) return null;
  const [first = '', second = '', ...more] = pathname.slice(1).split('/');
  const ids = searchParams.getAll('v');
  let id: string | undefined;
  if (hostname === VIDEO_SHORT_HOST && pathname === `/${first}`) id = first;
  else if (!VIDEO_HOSTS.includes(hostname)) return null;
  else if (pathname === '/watch' && ids.length === 1) [id] = ids;
  else if (VIDEO_FOLDERS.includes(first) && !more.length) id = second;
  return id && YOUTUBE_VIDEO_ID_PATTERN.test(id) ? id : null;
}

async function convertPreviewImageToDataUrl(picture: Uint8Array): Promise<string> {
  const sharp = await loadImageLibrary();
  const image = sharp(picture, { failOn: 'warning', limitInputPixels: MAX_PREVIEW_IMAGE_PIXELS });
  if (((await image.metadata()).pages ?? 1) > 1) throw codedError('link_preview_image_animated_blocked');
  const { width, height, quality } = PICTURE;
  const small = await image
    .rotate()
    .resize(width, height, { fit: 'cover', withoutEnlargement: true })
    .webp({ quality })
    .toBuffer();
  const dataUrl = `data:image/webp;base64,${small.toString('base64')}`;
  if (dataUrl.length > MAX_PREVIEW_IMAGE_DATA_URL_BYTES) throw codedError('link_preview_image_too_large');
  return dataUrl;
}

function withoutPicture(error: unknown): null {
  console.info('[link-preview] the card has no picture:', codeOf(error) ?? messageOf(error));
  return null;
}

function lookUpHost(host: string) {
  return resolveName(host, { all: true, order: 'ipv4first' });
}
