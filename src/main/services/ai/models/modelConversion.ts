/**
 * Converts a generated model to another file format ("convert-and-save"). The server does the conversion. For team
 * conversions, the status is requested with `statusOnly`.
 */
import type {
  ModelConversionAnswer,
  ModelConversionRequest,
  TeamConversion,
} from '../../../../shared/channels/threed.ts';
import { codeOf, messageOf } from '../../../../shared/errors/codedError.ts';
import { type LooseRecord, listOf, recordOf, textOf } from '../../../../shared/records/looseValues.ts';
import type { AccountSessions } from '../../../supabase/auth/accountGuard.ts';
import { authSessionProvider } from '../../../supabase/auth/authSessionProvider.ts';
import { httpFetch } from '../../../utils/http.ts';
import { capturePaidAiRequestAccountScope } from '../jobs/paidAiRequestAccountScope.ts';
import { convertThreeDJobFormat, getTeamTextToImageJobStatus } from '../server/aiServerRoutes.ts';
import { isConfigured } from '../server/paidAiServerClient.ts';

/**
 * The real collaborators. A caller of `createModelConversion` can replace them one at a time, and
 * the rest stay as they are here.
 */
const PARTS = {
  convertThreeDJobFormat,
  getTeamTextToImageJobStatus,
  isConfigured,
  fetchImpl: httpFetch as (address: string, init: RequestInit) => Promise<Response>,
  sessions: authSessionProvider as AccountSessions,
};

/**
 * Compared with a lowercased code, so entries must be in lowercase.
 */
const TASK_GONE_CODES = ['tripo_task_not_found', 'threed_convert_source_expired'];
const ZIP_SIGNATURE = [0x50, 0x4b, 0x03, 0x04];
/**
 * The signal covers both the request and the read of the first bytes. When it fires, the file
 * counts as not being a ZIP.
 */
const ZIP_TEST_MS = 10_000;

export function createModelConversion(given: Partial<typeof PARTS> = {}) {
  const parts = { ...PARTS, ...given };

  // Refuses what can be refused locally, then asks the server once. The account is checked again
  // after each wait, because an answer belongs to the account that asked and not to the one signed
  // in when it arrives.
  return async function handleConvertAndSave(request: ModelConversionRequest): Promise<ModelConversionAnswer> {
    // Captured before the first `await`, so that the later `isCurrent` checks compare with the
    // account that started the request.
    const account = capturePaidAiRequestAccountScope(request, parts.sessions);
    if (!account.ok) return account.errorResult;
    const { teamScope = null, conversionId, statusOnly = false } = request;
    // The lowercase form goes to the server, into the extension and into the comparison with a
    // team's answer, so `OBJ` matches an answer of `obj`.
    const format = textOf(request.format).toLowerCase();
    const jobId = textOf(request.serverJobId);
    // Failures carry an extension too. `more` is spread last, so it can add fields such as
    // `status` or replace the earlier ones.
    const fail = (error: string, message: string, more = {}) =>
      ({ success: false, serverBacked: true, error, message, ext: `.${format}`, ...more }) as const;

    if (teamScope && !isOwnScope(teamScope, account.expectedUserId)) {
      return fail('team_ai_scope_invalid', 'Team conversion scope is invalid.');
    }
    if (!jobId) {
      const message = 'This legacy 3D model cannot be converted without a server job.';
      return fail('threed_convert_server_job_required', message);
    }
    if (!parts.isConfigured()) {
      const message = '3D format conversion needs the configured API server.';
      return fail('threed_convert_provider_not_configured', message);
    }

    const { expectedAccountScope } = account;
    try {
      if (!teamScope) {
        const answer = recordOf(await parts.convertThreeDJobFormat(jobId, { format, expectedAccountScope }));
        // Checked before the archive test, so that the address in a former account's answer is not
        // fetched.
        if (!account.isCurrent()) return account.errorResult;
        // An OBJ may come alone or packed with its textures, and the answer's own MIME type does
        // not settle which. The conditions stop early, so other formats and failed answers cost no
        // extra request.
        const isZip = answer.success === true && format === 'obj' && (await isZipArchive(textOf(answer.url)));
        // The archive test also waits, for up to ten seconds, and the account may have changed
        // meanwhile.
        return account.isCurrent() ? personalAnswer(answer, { format, isZip }) : account.errorResult;
      }
      // What remains in `scope` must be repeated by the server's answer and is copied into the
      // result. `accountUserId` is taken out because it takes part in neither.
      const { accountUserId: _, ...scope } = teamScope;
      const answer = recordOf(
        statusOnly
          ? await parts.getTeamTextToImageJobStatus(jobId, { expectedAccountScope })
          : await parts.convertThreeDJobFormat(jobId, { format, conversionId, teamScope, expectedAccountScope }),
      );
      if (!account.isCurrent()) return account.errorResult;
      // The answer must name the same job and repeat each scope value exactly. With `projectId`
      // `p`, an answer without a `projectId` is refused just like one for another project.
      const isAsked =
        answer.success === true &&
        answer.jobId === jobId &&
        Object.entries(scope).every(([name, value]) => answer[name] === value) &&
        (!statusOnly || answer.type === 'team_threed');
      if (!isAsked) return fail('team_ai_scope_invalid', 'Team conversion response scope is invalid.');
      const found = {
        success: true,
        serverBacked: true,
        ...scope,
        jobId,
        historyId: textOf(answer.historyId) || null,
      } as const;
      // A status lists the conversions that exist and is not tied to the requested format, so it
      // returns before the format is compared.
      if (statusOnly) return { ...found, convertedFormats: listOf(answer.convertedFormats).map(teamConversionOf) };
      if (answer.format !== format)
        return fail('team_threed_conversion_format_invalid', 'Team conversion format is invalid.');
      // Team files are not probed; the server's `fileExt` decides. Format `obj` with `fileExt`
      // `zip` gives `.zip`, and without `fileExt` it gives `.obj`.
      const ext = `.${textOf(answer.fileExt) || textOf(answer.format)}`;
      return { ...found, cached: answer.cached === true, ...teamConversionOf(answer), ext };
    } catch (error) {
      // An account change outranks the error itself, so the next account does not see the message
      // or details meant for the former one.
      if (!account.isCurrent() || codeOf(error) === 'paid_ai_account_changed') return account.errorResult;
      const { status, payload } = recordOf(error);
      const said = recordOf(payload);
      if (isTaskGone(error)) {
        const message = 'The Tripo source task is no longer available for conversion.';
        return fail('tripo_task_not_found', message, { status: 410, details: said.details ?? null });
      }
      const message = textOf(said.message) || messageOf(error) || '3D format conversion failed.';
      const more = { status: (status as number | 'timeout' | undefined) ?? null, details: said.details ?? null };
      return fail(codeOf(error) ?? 'threed_convert_failed', message, more);
    }
  };

  /** Reads only the first bytes. Returns false if that fails. */
  async function isZipArchive(address: string): Promise<boolean> {
    // A missing address arrives here as text that fails this test, so it also ends as false
    // without a request.
    if (!/^https:\/\//i.test(address)) return false;
    try {
      const headers = { range: 'bytes=0-3' };
      // A server may ignore the range and send the whole file. Reading one chunk and then
      // cancelling keeps the rest from being downloaded.
      const response = await parts.fetchImpl(address, { headers, signal: AbortSignal.timeout(ZIP_TEST_MS) });
      const reader = response.ok ? response.body?.getReader() : undefined;
      const first = await reader?.read();
      await reader?.cancel();
      // Without a body, or with fewer than four bytes in the first chunk, the comparison meets
      // `undefined` and gives false.
      return ZIP_SIGNATURE.every((byte, index) => first?.value?.[index] === byte);
    } catch {
      return false;
    }
  }
}

/**
 * Requires the organization scope, the account's own user id and three ids that are not empty.
 * This runs before any request is sent.
 */
function isOwnScope(scope: object, userId: string | null): boolean {
  const { ownerScope, accountUserId, organizationId, projectId, boardId } = recordOf(scope);
  const isNamed = [organizationId, projectId, boardId].every((id) => textOf(id) !== '');
  return ownerScope === 'organization' && accountUserId === userId && isNamed;
}

/**
 * A detected archive overrides both the MIME type and the extension, so an answer of `model/obj`
 * becomes `application/zip` with `.zip`. An unsuccessful answer is passed on with `success: false`
 * and is not thrown.
 */
function personalAnswer(
  answer: LooseRecord,
  { format, isZip }: { format: string; isZip: boolean },
): ModelConversionAnswer {
  const text = (name: string) => textOf(answer[name]) || null;
  return {
    success: answer.success === true,
    serverBacked: true,
    cached: answer.cached === true,
    url: text('url'),
    assetId: text('assetId'),
    historyId: text('historyId'),
    r2Key: text('r2Key'),
    mimeType: isZip ? 'application/zip' : text('mimeType'),
    sizeBytes: typeof answer.sizeBytes === 'number' ? answer.sizeBytes : null,
    conversionJobId: text('conversionJobId'),
    ext: isZip ? '.zip' : `.${format}`,
  };
}

/**
 * Serves both the entries of a status list and the single answer of a conversion. Absent or empty
 * texts become null.
 */
function teamConversionOf(value: unknown): TeamConversion {
  const answer = recordOf(value);
  const text = (name: string) => textOf(answer[name]) || null;
  return {
    conversionId: text('conversionId'),
    format: text('format'),
    status: text('status'),
    assetId: text('assetId'),
    mimeType: text('mimeType'),
    fileExt: text('fileExt'),
    sizeBytes: typeof answer.sizeBytes === 'number' ? answer.sizeBytes : null,
    failureCode: text('failureCode'),
  };
}

/** The provider keeps a model's task for only a few days. */
function isTaskGone(error: unknown): boolean {
  const { code, error: name, message } = recordOf(recordOf(error).payload);
  // Only the first code that is not empty is compared, and the thrown error's own code comes
  // before those in the payload. With `http_404` in front, the wording tested below has to
  // identify the lost task.
  const found = [codeOf(error), code, name].map(textOf).find(Boolean)?.toLowerCase();
  const words = (textOf(message) || messageOf(error)).toLowerCase();
  return TASK_GONE_CODES.includes(found ?? '') || /task\s+(is\s+)?not\s+found/.test(words);
}
