/** Uploads one version of an office file: first its bytes, then the record that refers to them. */
import type { OfficeFileRecord } from '../../../shared/channels/officeFiles.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import type { OfficeFileKind } from '../../../shared/office/officeFiles.ts';
import { type LooseRecord, recordOf } from '../../../shared/records/looseValues.ts';
import { streamOf } from '../../utils/byteSlices.ts';
import { sha256Of } from '../../utils/contentHash.ts';
import type { httpFetch } from '../../utils/http.ts';
import { putToSignedUrl, sendUnlessStalled } from '../../utils/signedUploads.ts';
import { type OfficeApi, officeError, recordOfFile } from './officeFileApi.ts';
import { type ReadPreview, readOfficeFilePreview } from './officeFilePreview.ts';

const ALREADY_STORED = 412;
/**
 * After these errors, the server may have carried out the request although its response was lost. An interrupted
 * response has status 200 and no content.
 */
const UNCERTAIN = /^office_file_(timeout|transport_failed|http_200|http_5\d\d)$/;

export interface VersionUpload {
  api: OfficeApi;
  fetchImpl: typeof httpFetch;
  mode: 'create' | 'commit';
  fileId: string;
  kind: OfficeFileKind;
  bytes: Uint8Array;
  /** Additional fields that only one of the modes needs. */
  extra: LooseRecord;
  readPreview?: ReadPreview;
}

export async function uploadVersion(upload: VersionUpload): Promise<OfficeFileRecord> {
  const { api, fetchImpl, mode, fileId, kind, bytes, extra, readPreview = readOfficeFilePreview } = upload;
  const preview = await readPreview(kind, bytes);
  const body = {
    fileId,
    kind,
    sha256: await sha256Of(bytes),
    sizeBytes: bytes.length,
    ...extra,
    ...(preview && { previewSha256: await sha256Of(preview), previewBytes: preview.length }),
  };
  const sign = async () => recordOf((await api.post('/api/office-files/upload-url', body)).puts);
  const puts = await sign();
  const put = (name: 'file' | 'preview', content: Uint8Array) =>
    putToSignedUrl(
      puts[name],
      (target) => putObject(fetchImpl, target, content),
      async () => (await sign())[name],
    );
  await put('file', bytes);
  // A large file on a slow connection takes longer than the URLs are valid.
  if (preview) await put('preview', preview);
  const record = () => api.post(`/api/office-files/${mode}`, body);
  const answer = await record().catch((error) => {
    // Repeating the request returns the file that the first one created. Otherwise the file would exist without a card.
    if (mode === 'create' && UNCERTAIN.test(codeOf(error) ?? '')) return record();
    throw error;
  });
  return recordOfFile(answer);
}

export async function putObject(fetchImpl: typeof httpFetch, target: unknown, bytes: Uint8Array): Promise<void> {
  const { url, headers } = recordOf(target);
  if (typeof url !== 'string' || !url) throw officeError('office_file_upload_failed');
  const withLength = new Headers(recordOf(headers) as Record<string, string>);
  withLength.set('Content-Length', String(bytes.length));
  // The runtime would copy the bytes at once without a stream, which would block the event loop for a large file.
  const response = await sendUnlessStalled(streamOf(bytes), (body, signal) =>
    fetchImpl(url, { method: 'PUT', headers: withLength, body, signal }),
  ).catch((cause) => {
    throw codeOf(cause) === 'upload_stalled' ? officeError('office_file_timeout', { cause }) : cause;
  });
  await response.body?.cancel();
  // The same bytes are already stored.
  const { ok, status } = response;
  if (!ok && status !== ALREADY_STORED) throw officeError('office_file_upload_failed', { status });
}
