/** The server routes that transfer office files and create versions of them. */
import type { OfficeFileRecord } from '../../../shared/channels/officeFiles.ts';
import { type CodedError, codedError, codeOf } from '../../../shared/errors/codedError.ts';
import { isOfficeFileKind } from '../../../shared/office/officeFiles.ts';
import { type LooseRecord, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { ensureFreshSession } from '../../supabase/auth/sessionRefresh.ts';
import { httpFetch } from '../../utils/http.ts';

/** The server copies all files of a project in one request. */
const COPY_TIMEOUT_MS = 270_000;
const TIMEOUT_MS = 60_000;

const TIMEOUTS = new Map([
  ['/api/office-files/upload-url', TIMEOUT_MS],
  ['/api/office-files/create', TIMEOUT_MS],
  ['/api/office-files/commit', TIMEOUT_MS],
  ['/api/office-files/download', TIMEOUT_MS],
  ['/api/office-files/copy', COPY_TIMEOUT_MS],
  ['/api/office-files/copy-set', COPY_TIMEOUT_MS],
]);
const ADDRESS_SETTINGS = ['PAID_AI_SERVER_BASE_URL', 'PUBLIC_API_BASE_URL', 'TARVEXBRD_PAID_API_BASE_URL'];

export interface OfficeApi {
  /** Returns the parsed response. Throws errors with a code; a version conflict also has `currentVersion`. */
  post(path: string, body: object, headers?: Record<string, string>): Promise<LooseRecord>;
}

export interface OfficeApiParts {
  fetchImpl?: typeof httpFetch;
  env?: NodeJS.ProcessEnv;
  getAccessToken?: () => Promise<string>;
}

export function createOfficeApi({
  fetchImpl = httpFetch,
  env = process.env,
  getAccessToken = currentAccessToken,
}: OfficeApiParts = {}): OfficeApi {
  return {
    async post(path, body, headers) {
      const timeout = TIMEOUTS.get(path);
      const baseUrl = resolveBaseUrl(env);
      if (timeout === undefined || !baseUrl) throw officeError('office_file_api_unavailable');
      const token = await getAccessToken();
      try {
        const response = await fetchImpl(baseUrl + path, {
          method: 'POST',
          headers: {
            authorization: `Bearer ${token}`,
            'content-type': 'application/json',
            accept: 'application/json',
            ...headers,
          },
          body: JSON.stringify(body),
          signal: AbortSignal.timeout(timeout),
        });
        const answer = recordOf(await response.json().catch(rejectTimeout));
        if (response.ok && answer.success === true) return answer;
        const code = typeof answer.error === 'string' ? answer.error : `office_file_http_${response.status}`;
        throw officeError(code, { currentVersion: recordOf(answer.details).currentVersion });
      } catch (error) {
        if (codeOf(error)?.includes('_')) throw error;
        throw officeError(isTimeout(error) ? 'office_file_timeout' : 'office_file_transport_failed', { cause: error });
      }
    },
  };
}

export function resolveBaseUrl(env: NodeJS.ProcessEnv): string | null {
  const addresses = ADDRESS_SETTINGS.map((name) => env[name]?.trim() ?? '');
  return addresses.find((address) => /^https?:\/\//i.test(address))?.replace(/\/+$/, '') ?? null;
}

export function officeError(code: string, fields: LooseRecord = {}): CodedError {
  return codedError(code, fields);
}

export function recordOfFile(answer: LooseRecord): OfficeFileRecord {
  const { id, boardId, kind, title, version, sizeBytes, sha256 } = recordOf(answer.file);
  if (!isOfficeFileKind(kind)) throw officeError('office_file_answer_invalid');
  return {
    id: textOf(id),
    boardId: textOf(boardId),
    kind,
    title: textOf(title),
    version: Number(version),
    sizeBytes: Number(sizeBytes),
    sha256: textOf(sha256),
  };
}

/** Refreshes the token first if it has expired, for example while the computer was asleep. */
export async function currentAccessToken(): Promise<string> {
  const session = await ensureFreshSession().catch(() => null);
  if (session) return session.access_token;
  // If there still is a session, the server could not be reached. Signing in again would fail, too.
  throw officeError(authSessionProvider.getCurrentSession() ? 'auth_unavailable' : 'auth_required');
}

/** An invalid JSON body is ignored, but a timeout while reading it is thrown. */
function rejectTimeout(error: unknown): null {
  if (isTimeout(error)) throw error;
  return null;
}

function isTimeout(error: unknown): boolean {
  return ['TimeoutError', 'AbortError'].includes((error as Error | null)?.name ?? '');
}
