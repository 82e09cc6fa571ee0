/** For tests: the services of the submits, with a server that gives prepared answers and a record of all requests. */

import { codedError } from '../../../../shared/errors/codedError.ts';
import { type LooseRecord, recordOf } from '../../../../shared/records/looseValues.ts';
import type { AccountScope } from '../../../supabase/auth/authSessionProvider.ts';
import type { SaveAssetOptions } from '../../file/assets/save/assetSave.ts';
import { createPreparedReferenceMarkers } from '../images/preSubmitPreparedAssetCleanup.ts';
import { type SubmitHost, submitHost } from './submitHost.ts';

/**
 * An Error is thrown, while a record or null is returned as the server's answer.
 */
type Answer = LooseRecord | Error | null;

export interface HostScript {
  /** One answer for each submit. */
  submits?: Answer[];
  /**
   * Answers both the personal and the team status request. By default it is a 404, so the server
   * has no job.
   */
  status?: Answer;
  /** Another user signs in during this step. */
  switchAccountDuring?: 'submit' | 'status' | 'analysis' | 'region';
  /** The server's analysis of the material, which precedes the texture. */
  analysis?: Answer;
  region?: Answer;
  isConfigured?: boolean;
  /** If set, uploading an image fails with this error. */
  mirrorFailure?: Error;
}

export const USER = 'user-1';

export function serverFailure(status: number | 'timeout', code: string): Error {
  return codedError(code, { message: `The server says ${code}.`, status });
}

/**
 * Without a script, the server is configured, accepts one submit and finds no job when asked for
 * its status. Each call creates its own records, so tests don't affect each other.
 */
export function createTestHost({
  submits = [{ success: true, jobId: 'job-1', status: 'queued' }],
  status = serverFailure(404, 'job_not_found'),
  switchAccountDuring,
  analysis = { success: true, materialAnalysis: { material: 'oak' } },
  region = { success: true, detected: false },
  isConfigured = true,
  mirrorFailure,
}: HostScript = {}) {
  // Filled before the answer is given, so failed submits are recorded too.
  const sent: LooseRecord[] = [];
  /** Requests other than submits. */
  const helped: LooseRecord[] = [];
  const watched: { payload: LooseRecord; answer: LooseRecord }[] = [];
  const rows: LooseRecord[] = [];
  const statusReads: string[] = [];
  const saved: SaveAssetOptions[] = [];
  const markers: LooseRecord[] = [];
  // Copied because submits remove answers from it, and the caller's array must stay intact. After
  // the last answer, a further submit gets null, like an empty response.
  const answers = [...submits];
  // Replaced as a whole and never changed in place, so a scope that a submit captured earlier
  // keeps generation 1 and can be recognized as outdated.
  let scope: AccountScope = { userId: USER, generation: 1 };

  const answer = async (step: HostScript['switchAccountDuring'], value: Answer = null) => {
    // The switch comes before the throw, so a failing step can also end with another user signed
    // in.
    if (switchAccountDuring === step) scope = { userId: 'user-2', generation: 2 };
    if (value instanceof Error) throw value;
    return value;
  };
  const submit = (request: object) => {
    // A shallow copy, so fields that the submit sets on its request later don't alter the record.
    sent.push({ ...request });
    return answer('submit', answers.shift());
  };
  const help = (step: 'analysis' | 'region', request: object) => {
    helped.push({ step, ...request });
    return answer(step, step === 'analysis' ? analysis : region);
  };
  // One function serves both status routes, so the recorded ids don't show which of them was used.
  const readStatus = (jobId: string) => {
    statusReads.push(jobId);
    return answer('status', status);
  };
  const watch = (payload: object, accepted: object) => {
    watched.push({ payload: { ...payload }, answer: { ...accepted } });
    return { started: true } as const;
  };
  // Starts from the real services and replaces what the tests control. A server route that isn't
  // replaced below keeps its real function.
  const host: SubmitHost = {
    ...submitHost,
    session: {
      captureAccountScope: () => scope,
      // Compares generations, not users. A missing scope has no generation and is never current.
      isAccountScopeCurrent: (given) => given?.generation === scope.generation,
    },
    server: {
      ...submitHost.server,
      isConfigured: () => isConfigured,
      getConfigurationSummary: () => ({ configured: isConfigured, envName: null, baseUrl: null }),
      submitServerJob: (_route, request) => submit(request),
      analyzeTextureMaterial: (request) => help('analysis', request),
      prepareTextureRegion: (request) => help('region', request),
      getJobStatus: readStatus,
      getTeamTextToImageJobStatus: readStatus,
    },
    watchServerJob: (_kind, request, answer) => watch(request, answer),
    lifecycle: {
      // Both ways of writing a row add to the same list, which therefore shows all writes in
      // order, including repeated ones for one job.
      async persistJob(row) {
        rows.push({ ...row });
        return { ok: true };
      },
      upsertLocalJobCache(row) {
        rows.push({ ...row });
        return { ok: true };
      },
    },
    assets: {
      async ensureAssetRemote({ assetId }) {
        // Affects only assets that exist already. Saving new image data below still works.
        if (mirrorFailure) throw mirrorFailure;
        return { ok: true, assetId: assetId ?? '', mimeType: 'image/png', assetObjectId: `object-${assetId}` };
      },
      async saveAsset(options) {
        saved.push(options);
        // The length is read after the push, so the first id is saved-1 and each save gets a new
        // one.
        const assetId = `saved-${saved.length}`;
        return { assetId, mimeType: options.mimeType, assetObjectId: `object-${assetId}` };
      },
      async authorizeTeamRead() {},
    },
    markers: createPreparedReferenceMarkers({
      // The marker logic is the real one, and only its requests are caught here.
      async request(_path, { body }) {
        markers.push(recordOf(body));
        return { ok: true };
      },
    }),
  };
  return { host, sent, helped, watched, rows, statusReads, saved, markers };
}
