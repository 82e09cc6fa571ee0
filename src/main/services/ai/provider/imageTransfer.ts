/** Uploads the images of an edit to fal, and downloads its result. */
import { withDeadline } from '../../../../shared/async/deadline.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { httpFetch } from '../../../utils/http.ts';
import { buildReferenceContactSheetDataUrl, type ProviderReference } from './referenceTexts.ts';
import {
  dataUrlToBase64Parts,
  type ResizedPicture,
  resizeImageBase64ForLongEdge,
  resizeImageBase64ToDimensions,
} from './resizePicture.ts';

/** The client of fal, with the caller's credentials. */
export interface FalClient {
  config(options: { credentials: string }): void;
  storage: { upload(file: File): Promise<string> };
  subscribe(endpoint: string, request: { input: LooseRecord }): Promise<unknown>;
}

export interface InputResize {
  /** Without a value, nothing is resized. */
  targetLongEdge?: number | null;
  /**
   * The two switches have opposite defaults: the source is enlarged unless this is false, while a
   * reference is enlarged only if its switch is true.
   */
  sourceAllowUpscale?: boolean;
  referenceAllowUpscale?: boolean;
  outputMime?: string;
  jpegQuality?: number;
}

export interface ResizeSummary {
  role: string;
  label: string;
  width: number | null;
  height: number | null;
  sourceWidth: number | null;
  sourceHeight: number | null;
  targetLongEdge?: number | null;
  targetWidth?: number;
  targetHeight?: number;
  /**
   * Set only when a drawing was resized to the dimensions of the source.
   */
  matchedSourceRole?: 'source';
  resized: boolean;
  skippedReason: string | null;
}

export interface FalUploads {
  /** The source comes first. */
  imageUrls: string[];
  /**
   * True only if one sheet was uploaded in place of the single references; the prompt depends on
   * it.
   */
  contactSheet: boolean;
  resizeSummary: ResizeSummary[];
}

interface UploadPicture {
  data: string;
  mime: string;
  label: string;
}

/**
 * A null resize means that no target was given, so the picture adds nothing to the summary.
 */
type PreparedPicture = UploadPicture & { resize: ResizeSummary | null };

/**
 * The limit applies to each upload, not to the whole edit. The error text in
 * uploadFalFallbackImage repeats it in seconds and has to change with it.
 */
const UPLOAD_LIMIT_MS = 30_000;
const LONGEST_NAME = 80;
const EXTENSIONS: Readonly<Record<string, string>> = { 'image/svg+xml': 'svg', 'image/jpeg': 'jpg' };

/** Uploads one image at a time, because the prompt refers to the addresses by their order. */
export async function buildFalFallbackImageUrls(
  fal: Pick<FalClient, 'storage'>,
  request: {
    sourceBase64: string;
    sourceMime?: string | null;
    refImages?: readonly ProviderReference[];
    useContactSheet?: boolean;
    inputResize?: InputResize;
  },
): Promise<FalUploads> {
  const { sourceBase64, sourceMime, refImages = [], useContactSheet = false, inputResize = {} } = request;
  const resizeSummary: ResizeSummary[] = [];
  const upload = async (picture: PreparedPicture, index: number) => {
    // Entries are added in upload order, so they follow the order of the addresses. The contact
    // sheet bypasses this helper and has no entry.
    if (picture.resize) resizeSummary.push(picture.resize);
    return uploadFalFallbackImage(fal, picture, index);
  };
  // The source has to be prepared before the references, because a drawing takes its final width
  // and height from it.
  const source = await prepareUpload(
    { data: sourceBase64, mime: sourceMime || 'image/png', label: 'source_image' },
    'source',
    inputResize,
  );
  const imageUrls = [await upload(source, 1)];
  const references = refImages.filter(({ data }) => data);

  // A sheet is tried only from three references on, and the builder may still return null. In both
  // cases the references are uploaded singly.
  const sheet = useContactSheet && references.length > 2 ? buildReferenceContactSheetDataUrl(references) : null;
  if (sheet) {
    // A failed sheet doesn't fail the edit: control falls through to the loop below. The source is
    // already uploaded and isn't sent again.
    try {
      const picture = { data: sheet, mime: 'image/svg+xml', label: 'reference_contact_sheet' };
      imageUrls.push(await uploadFalFallbackImage(fal, picture, 2));
      return { imageUrls, contactSheet: true, resizeSummary };
    } catch (error) {
      const facts = { status: Object(error).status ?? codeOf(error), message: messageOf(error) };
      console.warn('[render] fal GPT Image 2 contact sheet upload failed; using individual refs:', facts);
    }
  }
  // References without data were filtered out first, so the numbers have no gaps. The source is
  // image 1, which makes the reference at index 0 image 2. Unlike the sheet, a reference that
  // fails to upload rejects the whole call.
  for (const [index, { data, mime, label, role }] of references.entries()) {
    const picture = { data: String(data), mime: mime || 'image/png', label: label || `reference_${index + 1}` };
    const prepared =
      role === 'annotated-selection'
        ? await prepareAnnotatedSelection(picture, source, inputResize)
        : await prepareUpload(picture, 'reference', inputResize);
    imageUrls.push(await upload(prepared, index + 2));
  }
  return { imageUrls, contactSheet: false, resizeSummary };
}

async function prepareUpload(picture: UploadPicture, role: string, options: InputResize): Promise<PreparedPicture> {
  const { targetLongEdge, outputMime, jpegQuality } = options;
  if (!targetLongEdge) return { ...picture, resize: null };
  // Any role other than 'source' follows the rule for references, including a drawing that is sent
  // here because the source has no known size.
  const allowUpscale =
    role === 'source' ? options.sourceAllowUpscale !== false : options.referenceAllowUpscale === true;
  const resized = await resizeImageBase64ForLongEdge({
    ...picture,
    targetLongEdge,
    allowUpscale,
    outputMime,
    jpegQuality,
  });
  const resize = { ...summaryOf(resized, role, picture), targetLongEdge: resized.targetLongEdge ?? null };
  return { ...picture, data: resized.data, mime: resized.mime, resize };
}

/** Gives the drawing exactly the size of the source, because it is laid over it. */
async function prepareAnnotatedSelection(
  picture: UploadPicture,
  source: PreparedPicture,
  options: InputResize,
): Promise<PreparedPicture> {
  const { width, height } = source.resize ?? {};
  // Without a target edge, or if the size of the source couldn't be determined, there is nothing
  // to match, and the drawing is treated like a reference.
  if (!width || !height) return prepareUpload(picture, 'annotated-selection', options);
  const { outputMime, jpegQuality } = options;
  const resized = await resizeImageBase64ToDimensions({ ...picture, width, height, outputMime, jpegQuality });
  // A drawing of unknown size might not cover the source, and its marks would then point at the
  // wrong places. The edit stops instead of sending it.
  if (!resized.width || !resized.height) {
    throw new Error(`[render] annotated selection resize failed: ${resized.skippedReason ?? 'unknown'}`);
  }
  const resize: ResizeSummary = {
    ...summaryOf(resized, 'annotated-selection', picture),
    targetWidth: width,
    targetHeight: height,
    matchedSourceRole: 'source',
  };
  return { ...picture, data: resized.data, mime: resized.mime, resize };
}

/**
 * The defaults turn undefined into null, so a missing size or reason still appears as a key in the
 * stored summary.
 */
function summaryOf(resized: ResizedPicture, role: string, { label }: UploadPicture): ResizeSummary {
  const { width = null, height = null, sourceWidth = null, sourceHeight = null, skippedReason = null } = resized;
  return {
    role,
    label: label || role,
    width,
    height,
    sourceWidth,
    sourceHeight,
    resized: resized.resized,
    skippedReason,
  };
}

export async function uploadFalFallbackImage(
  fal: Pick<FalClient, 'storage'>,
  { data, mime, label }: { data: string; mime?: string | null; label?: string | null },
  index: number,
): Promise<string> {
  const type = mime || 'image/png';
  const name = sanitizeFalUploadFileName(label, index, EXTENSIONS[type] ?? 'png');
  // Accepts a data URL as well as plain base64: without a comma indexOf returns -1, and the slice
  // starts at 0 and keeps everything.
  const file = base64ToFileLike(data.slice(data.indexOf(',') + 1), type, name);
  const code = 'fal_upload_timeout';
  // Only the error of the deadline gets the readable message, with the original as its cause.
  // Errors of the storage pass through unchanged.
  return withDeadline(() => fal.storage.upload(file), { ms: UPLOAD_LIMIT_MS, code }).catch((error) => {
    throw codeOf(error) === code ? new Error('Upload timeout (30s)', { cause: error }) : error;
  });
}

/**
 * Cleaning comes before the fallback, because a label can be reduced to nothing: '거실' becomes '_',
 * then an empty string, and with index 2 ends as image_2.png. An ending in the label stays part of
 * the name, so 'a.png' becomes a.png.png.
 */
export function sanitizeFalUploadFileName(label: string | null | undefined, index: number, ext = 'png'): string {
  const base = (label || `image_${index}`)
    .replace(/[^\w.-]+/g, '_')
    .replace(/^_+|_+$/g, '')
    .slice(0, LONGEST_NAME);
  return `${base || `image_${index}`}.${ext}`;
}

export function base64ToFileLike(base64: string, mime = 'image/png', fallbackName = 'image.png'): File {
  return new File([Buffer.from(base64, 'base64')], fallbackName, { type: mime });
}

export function dataUrlToFileLike(dataUrl: string, fallbackName?: string): File {
  const { data, mime } = dataUrlToBase64Parts(dataUrl);
  return base64ToFileLike(data, mime, fallbackName);
}

export async function fetchRemoteImageAsBase64(
  url: string,
  fetchImage: typeof fetch = httpFetch,
): Promise<{ base64: string; mime: string }> {
  const answer = await fetchImage(url);
  if (!answer.ok) {
    // The HTTP status is kept on the error, so that callers can judge the failure without parsing
    // its text.
    throw Object.assign(new Error('[render] fallback result download failed'), { status: answer.status });
  }
  const bytes = Buffer.from(await answer.arrayBuffer());
  return { base64: bytes.toString('base64'), mime: answer.headers.get('content-type') || 'image/png' };
}
