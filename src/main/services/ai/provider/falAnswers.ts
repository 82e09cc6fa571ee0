/** Finds images, videos and request ids in the answers of fal, whose models use different formats. */
import { firstPresent, isRecord, type LooseRecord, listOf, recordOf } from '../../../../shared/records/looseValues.ts';

export interface FalImage {
  url: string;
  mime: string | null;
  width: number | null;
  height: number | null;
}

export interface FalVideo extends FalImage {
  duration: number | null;
  fileSize: number | null;
}

/**
 * `Value` is only asserted. Nothing checks at run time that a width is really a number, so callers
 * get whatever type the provider sent.
 */
const present = <Value>(...values: readonly unknown[]) => (firstPresent(...values) ?? null) as Value | null;

/**
 * Accepts a bare address or a record with a `url`, first under `image` and then as the first entry
 * of `images`. Later entries are not looked at, and null means that neither place had an address.
 */
export function extractFalImage(result: unknown): FalImage | null {
  const { image, images } = contentOf(result);
  for (const candidate of [image, listOf(images)[0]]) {
    if (typeof candidate === 'string' && candidate) return { url: candidate, mime: null, width: null, height: null };
    const { url, content_type, contentType, width, height } = recordOf(candidate);
    if (typeof url === 'string' && url) {
      return { url, mime: present(content_type, contentType), width: present(width), height: present(height) };
    }
  }
  return null;
}

export function extractFalVideo(result: unknown): FalVideo | null {
  const { video, videos, output, file } = contentOf(result);
  const inner = recordOf(output);
  // The order sets the preference: direct fields, then those inside `output`, and `file` last.
  for (const candidate of [video, listOf(videos)[0], inner.video, listOf(inner.videos)[0], file]) {
    if (typeof candidate === 'string' && candidate) {
      return { url: candidate, mime: null, width: null, height: null, duration: null, fileSize: null };
    }
    const found = recordOf(candidate);
    // A place without a usable address does not end the search. With an empty `video` record and a
    // `file` that has a `url`, the file is returned.
    if (typeof found.url !== 'string' || !found.url) continue;
    return {
      url: found.url,
      mime: present(found.content_type, found.contentType, found.mime_type, found.mimeType),
      width: present(found.width),
      height: present(found.height),
      duration: (found.duration as number | undefined) ?? null,
      fileSize: present(found.file_size, found.fileSize, found.size),
    };
  }
  return null;
}

/**
 * Some answers wrap their content in `data`. It is unwrapped only when it is a record; otherwise
 * the fields are read from the answer itself.
 */
function contentOf(result: unknown): LooseRecord {
  const { data } = recordOf(result);
  return isRecord(data) ? data : recordOf(result);
}

/** Returns the match that is closest to the top level of the response. */
export function pickFalRequestMetadata(result: unknown) {
  const answer = recordOf(result);
  const places = [answer, answer.data, answer.meta, answer.metadata, answer.request].filter(isRecord);
  const pick = (...keys: string[]) => {
    // Goes through all keys of one place before moving to the next, so depth outranks key order:
    // `{ id: 'a', data: { requestId: 'b' } }` gives `a`.
    const values = places.flatMap((place) => keys.map((key) => place[key]));
    // Only undefined, null and empty text are skipped. An id of 0 is kept and returned as `0`.
    const found = values.find((value) => value !== undefined && value !== null && value !== '');
    return found === undefined ? null : String(found);
  };
  return {
    falRequestId: pick('falRequestId', 'fal_request_id', 'request_id'),
    transactionId: pick('transactionId', 'transaction_id'),
    requestId: pick('requestId', 'request_id', 'id'),
  };
}
