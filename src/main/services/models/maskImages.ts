/** Reads the mask of a surface: from the local cache, or from the hosts that store segmentation results. */
import { codedError } from '../../../shared/errors/codedError.ts';
import { recordOf, textOf } from '../../../shared/records/looseValues.ts';
import type { MaskImageBytes } from '../../../shared/vision/modelFiles.ts';
import { objectStoreDomain } from '../../utils/objectStoreDomain.ts';
import { fetchExternalImageBuffer } from '../file/assets/web/externalImageFetchCopyService.ts';
import { readMaskFileBytes } from './caches/analysisCache.ts';

/** The default for the media hosts of the segmentation provider, which a setting can replace. */
const DEFAULT_MASK_ALLOWED_HOSTS = ['fal.media', 'v3.fal.media'];
/**
 * 8 MiB is 8,388,608 bytes. The limit is passed to the fetch of remote masks only, so a mask read
 * through a file: URL doesn't pass it.
 */
const MAX_AUTO_SELECT_MASK_BYTES = 8 * 1024 * 1024;

type Environment = Readonly<Record<string, string | undefined>>;

const MESSAGES = {
  url_invalid: 'Invalid Vozizora Vavedevodi mask URL.',
  https_required: 'Vozizora Vavedevodi mask URL must use https.',
  host_blocked: 'Vozizora Vavedevodi mask URL host is not allowed.',
};

/**
 * The payload comes from a window and may have any shape, so its URL is read loosely. Local masks
 * carry `source: 'local-cache'`, while remote ones carry their final URL and MIME type instead.
 */
export async function fetchAutoSelectMaskImageBytes(
  payload: unknown,
  { fetchImage = fetchExternalImageBuffer }: { fetchImage?: typeof fetchExternalImageBuffer } = {},
): Promise<MaskImageBytes> {
  const url = textOf(recordOf(payload).url);
  // URL.parse returns null instead of throwing, so malformed text isn't taken for a local file. It
  // goes on to assertAllowedMaskUrl, which refuses it with its own code.
  if (URL.parse(url)?.protocol === 'file:') {
    return { ...(await readMaskFileBytes({ url })), source: 'local-cache' };
  }
  const address = assertAllowedMaskUrl(url);
  const image = await fetchImage({ url: address.href }, { maxBytes: MAX_AUTO_SELECT_MASK_BYTES });
  const bytes = new Uint8Array(image.buffer);
  const { finalUrl, mimeType } = image;
  return { ok: true, byteLength: bytes.length, bytes, finalUrl, mimeType, sizeBytes: bytes.length };
}

/**
 * The checks run from syntax to scheme to host, and the first failure decides the code. An http
 * URL of an allowed host therefore ends in `material_visualizer_mask_https_required`.
 */
export function assertAllowedMaskUrl(url: string, environment: Environment = process.env): URL {
  const refuse = (code: keyof typeof MESSAGES) =>
    codedError(`material_visualizer_mask_${code}`, { message: MESSAGES[code] });
  const address = URL.parse(url);
  if (!address) throw refuse('url_invalid');
  if (address.protocol !== 'https:') throw refuse('https_required');
  // The dot before the host keeps out names that merely end with the same letters, while real
  // subdomains at any depth pass.
  const isAllowed = getMaskAllowedHosts(environment).some(
    (host) => address.hostname === host || address.hostname.endsWith(`.${host}`),
  );
  if (!isAllowed) throw refuse('host_blocked');
  return address;
}

function getMaskAllowedHosts(environment: Environment): string[] {
  const { MATERIAL_VISUALIZER_MASK_ALLOWED_HOSTS = '', R2_ACCOUNT_ID, R2_PUBLIC_URL_BASE = '' } = environment;
  const hosts = [...DEFAULT_MASK_ALLOWED_HOSTS, ...MATERIAL_VISUALIZER_MASK_ALLOWED_HOSTS.split(',')];
  // Our server stores the masks of its own segmentation there.
  if (R2_ACCOUNT_ID) hosts.push(`${R2_ACCOUNT_ID}.${objectStoreDomain(environment)}`);
  // A missing or malformed public URL adds an empty string here, as does an empty setting after
  // split. The filter below must drop these, because an empty host would turn the suffix test into
  // endsWith('.').
  hosts.push(URL.parse(R2_PUBLIC_URL_BASE)?.hostname ?? '');
  return hosts.map((host) => host.trim().toLowerCase()).filter(Boolean);
}
