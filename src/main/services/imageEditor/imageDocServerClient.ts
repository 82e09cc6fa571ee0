/**
 * Sends requests for image documents to the server. Windows can state which account they expect, but can't choose one.
 */
import type { ImageDocErrorDetails, ImageDocOperation } from '../../../shared/channels/imageDoc.ts';
import { codeOf } from '../../../shared/errors/codedError.ts';
import { isRecord, type LooseRecord, listOf, recordOf } from '../../../shared/records/looseValues.ts';
import { isAssetId } from '../../../shared/teamAssets/uploadV2Values.ts';
import { teamBoardId } from '../../../shared/teams/teamValues.ts';
import { authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { requestJson } from '../ai/server/paidAiServerClient.ts';

const IMAGE_DOC_PATH = '/api/image-docs';
const IMAGE_DOC_TIMEOUT_MS = 20_000;
/**
 * Limits how many ids of missing images an error can carry to the page.
 */
const MAX_MISSING_ASSETS = 64;
const SAVE_ID = /^[A-Za-z0-9_-]{1,64}$/;

type Operation = ImageDocOperation['operation'];

/** The fields of each operation, in this order. Requests with other fields are refused. */
const FIELDS: Readonly<Record<Operation, readonly string[]>> = {
  get: ['docId'],
  access: [],
  create: ['docId', 'saveId', 'doc', 'preview'],
  save: ['docId', 'baseSaveId', 'saveId', 'doc', 'preview'],
  copy: ['sourceDocId', 'docId', 'saveId'],
};

/** Contains only codes and details, never texts from the server. */
export class ImageDocRequestError extends Error {
  override name = 'ImageDocRequestError';
  readonly code: string;
  readonly status: number | null;
  readonly details: ImageDocErrorDetails | null;

  constructor(code: string, status: number | null, details: ImageDocErrorDetails | null) {
    // The code is also the message, so no text from the server can get in that way.
    super(code);
    this.code = code;
    this.status = status;
    this.details = details;
  }
}

/**
 * Turns any failure into an error with a usable code. A missing or empty code becomes the general
 * one, and a status that isn't a whole number, such as the text "409", becomes null.
 */
export function imageDocError(code: unknown, { status, details }: { status?: unknown; details?: unknown } = {}) {
  const known = typeof code === 'string' && code !== '' ? code : 'image_doc_unavailable';
  return new ImageDocRequestError(
    known,
    typeof status === 'number' && Number.isInteger(status) ? status : null,
    detailsOf(known, recordOf(details)),
  );
}

/**
 * The code decides which details are kept. They are copied field by field, so anything else that
 * the server adds is dropped.
 */
function detailsOf(code: string, { revision, saveId, missingAssetIds }: LooseRecord): ImageDocErrorDetails | null {
  if (code === 'image_doc_save_conflict') {
    // The pattern tests a text form, so the number 12 would pass as "12". The type check in the
    // next line refuses it.
    const isSave = Number.isSafeInteger(revision) && Number(revision) >= 1 && SAVE_ID.test(String(saveId));
    return isSave && typeof saveId === 'string' ? Object.freeze({ revision: Number(revision), saveId }) : null;
  }
  if (code !== 'image_doc_asset_unavailable') return null;
  // Filters before cutting, so invalid ids don't take the place of valid ones.
  const missing = listOf(missingAssetIds).filter(isAssetId).slice(0, MAX_MISSING_ASSETS);
  // Without a valid id the details are null, so a page never gets an empty list.
  return missing.length > 0 ? Object.freeze({ missingAssetIds: Object.freeze(missing) }) : null;
}

const PARTS = {
  requestJson,
  captureAccountScope: authSessionProvider.captureAccountScope,
  isAccountScopeCurrent: authSessionProvider.isAccountScopeCurrent,
};

export type ImageDocServerClient = ReturnType<typeof createImageDocServerClient>;

export function createImageDocServerClient(overrides: Partial<typeof PARTS> = {}) {
  const parts = { ...PARTS, ...overrides };

  return Object.freeze({
    async request(payload: unknown): Promise<LooseRecord | null> {
      // Takes the expected user out of the fields, so it isn't sent. A field such as userId stays
      // in them and is refused by bodyOf as unknown.
      const { expectedUserId, ...fields } = recordOf(payload);
      if (typeof expectedUserId !== 'string' || expectedUserId === '') throw invalid();
      // Checked before the account, so an invalid request gets the same error whether or not
      // someone is signed in.
      const body = bodyOf(fields);
      const scope = parts.captureAccountScope();
      if (!scope.userId || !parts.isAccountScopeCurrent(scope)) throw imageDocError('not_authenticated');
      // A window may still show the previous account. Its request must not run in the name of the
      // one that is signed in now.
      if (expectedUserId !== scope.userId) throw imageDocError('auth_account_changed');
      let answer: unknown;
      try {
        answer = await parts.requestJson(IMAGE_DOC_PATH, {
          method: 'POST',
          body,
          expectedAccountScope: scope,
          timeoutMs: IMAGE_DOC_TIMEOUT_MS,
          // This request runs in the background. A failed refresh would end the session and close open boards.
          ...(body.operation === 'access' && { refreshOnAuthFailure: false }),
        });
      } catch (error) {
        // Takes over the code, the status and the filtered details. The message of the caught
        // error is lost on purpose of these rules.
        throw imageDocError(codeOf(error), error as { status?: unknown; details?: unknown });
      }
      // The account can change while the request is running. The answer then belongs to the
      // earlier one and is withheld, even though the server may have carried out the operation.
      if (!parts.isAccountScopeCurrent(scope)) throw imageDocError('auth_account_changed');
      const { success, operation, result } = recordOf(answer);
      // Null is a valid result, but a missing one is undefined and makes the answer invalid.
      const isReadable = result === null || isRecord(result);
      // The answer must repeat the operation, so the answer to another kind of request isn't taken
      // for this one.
      if (success !== true || operation !== body.operation || !isReadable)
        throw imageDocError('image_doc_response_invalid');
      return result;
    },
  });
}

/**
 * Builds a new body from the known fields instead of passing on the payload. It checks which
 * fields are there, but not the content of the documents.
 */
function bodyOf(payload: LooseRecord): LooseRecord {
  const { operation } = payload;
  if (!isOperation(operation)) throw invalid();
  const names = FIELDS[operation];
  const isKnown = (name: string) => ['operation', 'boardId', ...names].includes(name);
  // Null counts as missing, so a save without a base save id is refused. An empty text or 0 would
  // count as present.
  const isComplete = names.every((name) => payload[name] !== undefined && payload[name] !== null);
  if (!isComplete || !Object.keys(payload).every(isKnown)) throw invalid();
  const body = { operation, ...Object.fromEntries(names.map((name) => [name, payload[name]])) };
  // Looks for the key, not the value: a board id of null is refused below, while a request without
  // the key is sent without a board. Only the access check can't do without one.
  if (!('boardId' in payload)) {
    if (operation === 'access') throw invalid();
    return body;
  }
  if (!teamBoardId.safeParse(payload.boardId).success) throw invalid();
  return { ...body, boardId: payload.boardId };
}

function isOperation(value: unknown): value is Operation {
  // Looks only at the table's own keys, so inherited names such as "toString" aren't taken for
  // operations.
  return typeof value === 'string' && Object.hasOwn(FIELDS, value);
}

function invalid(): ImageDocRequestError {
  return imageDocError('image_doc_request_invalid');
}
