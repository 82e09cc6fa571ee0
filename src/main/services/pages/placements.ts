/**
 * Notes that were created outside the program, and photos from a phone, wait on the server until a board places their
 * cards. Listing them claims them for a while, so that another program does not place them as well.
 */
import { randomUUID } from 'node:crypto';
import type { PendingNote, PendingPhoto } from '../../../shared/channels/pages.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { type LooseRecord, listOf, recordOf } from '../../../shared/records/looseValues.ts';
import { authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { getUserScopedDataContext } from '../../supabase/userDataClient.ts';
import { type RequestJson, requestJson as sendJson } from '../ai/server/paidAiServerClient.ts';
import { PAGE_ID } from './pageRows.ts';

/**
 * Photos are sent to this route over HTTP, whereas listing and marking go through database
 * procedures.
 */
const WAITING_ITEMS_ROUTE = '/api/board-items/waiting';
/**
 * The patterns are anchored at both ends, so an id with a space or a line break around it doesn't
 * match.
 */
const BOARD_ID = /^[A-Za-z0-9_-]{1,128}$/;
const CANVAS_ID = /^[A-Za-z0-9_-]{8,80}$/;
/**
 * A UUID in lower case; the same id in capitals is refused.
 */
const PHOTO_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;
const ASSET_ID = /^[0-9a-f]{64}$/;
/**
 * Typed as unknown so that includes accepts a value that hasn't been checked yet.
 */
const PHOTO_TYPES: readonly unknown[] = ['image/png', 'image/jpeg', 'image/webp', 'image/gif'];
const MAX_NAME = 200;
const MAX_SIDE = 100_000;
/**
 * Compares runs of digits as numbers, so "photo 9" comes before "photo 10".
 */
const names = new Intl.Collator(undefined, { numeric: true });

/**
 * Describes one kind of item for createPlacements: the procedures, the field and parameter names
 * that differ, the error codes, the most ids in one call and how an entry is read. The shape of
 * this object is also the type that PHOTOS has to fit.
 */
const NOTES = {
  pending: {
    procedure: 'rpc_note_card_pending_placements',
    list: 'notes',
    failure: 'note_card_pending_placements_failed',
  },
  markPlaced: { procedure: 'rpc_note_card_mark_placed', ids: 'p_page_ids', failure: 'note_card_mark_placed_failed' },
  invalid: 'note_card_placement_input_invalid',
  id: PAGE_ID,
  most: 20,
  // An entry without a valid id gives null and is dropped from the list. A title that isn't text
  // becomes an empty string, and the note stays.
  read: (entry: LooseRecord): PendingNote | null =>
    matches(PAGE_ID, entry.id) ? { id: entry.id, title: nameOf(entry.title) } : null,
};

const PHOTOS = {
  pending: {
    procedure: 'rpc_mobile_photo_pending_placements',
    list: 'photos',
    failure: 'photo_pending_placements_failed',
  },
  markPlaced: { procedure: 'rpc_mobile_photo_mark_placed', ids: 'p_ids', failure: 'photo_mark_placed_failed' },
  invalid: 'photo_placement_input_invalid',
  id: PHOTO_ID,
  most: 40,
  // Checks photos in both directions: those the server lists and the one that send uploads. The
  // result is built from the named fields, so extra fields of the input don't get through.
  read({ id, assetId, mimeType, width, height, fileName, photoDate }: LooseRecord): PendingPhoto | null {
    const isWhole = matches(PHOTO_ID, id) && matches(ASSET_ID, assetId) && matches(/^\d{8}$/, photoDate);
    if (!isWhole || !PHOTO_TYPES.includes(mimeType)) return null;
    // A bad width or height becomes null and doesn't reject the photo, unlike a bad id, asset id,
    // date or type.
    const sides = { width: sideOf(width), height: sideOf(height) };
    return { id, assetId, mimeType: String(mimeType), ...sides, fileName: nameOf(fileName), photoDate };
  },
};

/**
 * Replaces the account and server access of the placements. A part that is left out falls back to
 * the program's own; requestJson matters to send alone.
 */
export interface PlacementParts {
  openAccount?: typeof getUserScopedDataContext;
  isScopeCurrent?: typeof authSessionProvider.isAccountScopeCurrent;
  requestJson?: RequestJson;
}

/**
 * The fields are unknown because they come from a window; send checks them before it uses them.
 */
interface PhotoToSend {
  boardId: unknown;
  canvasId: unknown;
  /** The account of the page that sends the photo. */
  expectedUserId: unknown;
  photo: unknown;
}

export const createNoteCardPlacements = (parts?: PlacementParts) => createPlacements(NOTES, parts);

/**
 * Adds the canvas to the shared placements: pending also needs a canvas id and sorts its result,
 * while markPlaced is passed on unchanged.
 */
export function createMobilePhotoPlacements(parts: PlacementParts = {}) {
  const { pending, markPlaced } = createPlacements(PHOTOS, parts);
  const { openAccount = getUserScopedDataContext, requestJson = sendJson } = parts;
  return {
    markPlaced,
    /** Uploads a photo of the account for a board, and returns its id. */
    async send({ boardId, canvasId, expectedUserId, photo }: PhotoToSend): Promise<string> {
      // Gives null for an unusable photo, which the next line rejects together with bad ids,
      // before an account is opened.
      const read = PHOTOS.read(recordOf(photo));
      if (!matches(BOARD_ID, boardId) || !matches(CANVAS_ID, canvasId) || !read) throw codedError(PHOTOS.invalid);
      const account = await openAccount();
      if (account.error !== undefined) throw codedError(account.error);
      const { userId, expectedAccountScope } = account;
      // The signed-in account may have changed since the page was loaded. The photo then belongs
      // to another user and must not be sent under this one.
      if (userId !== expectedUserId) throw codedError('project_write_account_changed');
      // Spreads the photo as it was read, not as it was sent, so the body holds checked fields
      // only.
      const body = { kind: 'photo', boardId, canvasId, ...read };
      await requestJson(WAITING_ITEMS_ROUTE, { method: 'POST', body, expectedAccountScope });
      return read.id;
    },
    async pending(boardId: unknown, canvasId: unknown) {
      // The shared pending checks the board id but knows nothing of canvases, so this check has to
      // happen here.
      if (!matches(CANVAS_ID, canvasId)) throw codedError(PHOTOS.invalid);
      const photos = await pending(boardId, { p_canvas_id: canvasId });
      // The server lists them in any order. Phones number their photos, so the names tell in which order they were taken.
      return photos.toSorted(
        (one, other) => names.compare(one.photoDate, other.photoDate) || names.compare(one.fileName, other.fileName),
      );
    },
  };
}

/**
 * Builds pending and markPlaced for one kind of item. Both check their input first, then go
 * through call, which handles the account and the failures. They share one session id for as long
 * as the returned object is used.
 */
export function createPlacements<Entry>(
  kind: Omit<typeof NOTES, 'read'> & { read: (entry: LooseRecord) => Entry | null },
  {
    openAccount = getUserScopedDataContext,
    isScopeCurrent = authSessionProvider.isAccountScopeCurrent,
  }: PlacementParts = {},
) {
  /** Identifies the claims of this run of the program. */
  const sessionId = randomUUID();

  // Calls a database procedure for the current account and returns its answer as a record. It
  // throws a coded error on failure, so callers can read the answer without looking for errors.
  async function call({ procedure, failure }: { procedure: string; failure: string }, parameters: LooseRecord) {
    const account = await openAccount();
    if (account.error !== undefined) throw codedError(account.error);
    // Opening the account takes time, in which the user may sign out or switch, so its scope is
    // checked again right before the call.
    if (!isScopeCurrent(account.expectedAccountScope)) throw codedError('project_write_account_changed');
    const { data, error } = await account.client.rpc(procedure, parameters);
    const answer = recordOf(data);
    // A call can succeed while the procedure itself refuses, so success must be exactly true as
    // well. An error code in the answer is preferred, because it is more precise than the general
    // code of the kind.
    if (error || answer.success !== true) throw codedError(typeof answer.error === 'string' ? answer.error : failure);
    return answer;
  }

  return {
    async pending(boardId: unknown, more: LooseRecord = {}): Promise<Entry[]> {
      if (!matches(BOARD_ID, boardId)) throw codedError(kind.invalid);
      // The session id comes after the extra parameters, so they can't replace it.
      const answer = await call(kind.pending, { p_board_id: boardId, ...more, p_session_id: sessionId });
      // An entry that can't be read becomes an empty array, which flatMap removes: of three
      // entries with one bad id, two are returned.
      return listOf(answer[kind.pending.list]).flatMap((entry) => kind.read(recordOf(entry)) ?? []);
    },

    // Returns the number that the server reports as placed, which callers shouldn't assume equals
    // the number of ids given.
    async markPlaced(boardId: unknown, ids: unknown, cardRemoved: unknown): Promise<number> {
      const given = listOf(ids);
      // Between 1 and 20 notes, or 1 and 40 photos. An empty list is an error, and a single bad id
      // rejects the whole call, so nothing is marked in part.
      const isCountRight = given.length >= 1 && given.length <= kind.most;
      if (!matches(BOARD_ID, boardId) || !isCountRight || !given.every((id) => matches(kind.id, id)))
        throw codedError(kind.invalid);
      // The name of the list parameter depends on the kind: p_page_ids for notes, p_ids for
      // photos. Anything but true, such as a missing value or the text "true", counts as not
      // removed.
      const cards = { [kind.markPlaced.ids]: given, p_card_removed: cardRemoved === true };
      const { placed } = await call(kind.markPlaced, { p_board_id: boardId, ...cards });
      // A missing or unreadable number becomes 0.
      return Number(placed) || 0;
    },
  };
}

/**
 * Also narrows the value to a string for the compiler. The patterns have no g flag, so test keeps
 * no position between calls.
 */
function matches(pattern: RegExp, value: unknown): value is string {
  return typeof value === 'string' && pattern.test(value);
}

/**
 * The limit counts UTF-16 units, so the cut can split an emoji in two. toWellFormed replaces the
 * half that is left, which would otherwise be invalid text.
 */
function nameOf(value: unknown): string {
  return typeof value === 'string' ? value.slice(0, MAX_NAME).toWellFormed() : '';
}

/**
 * Accepts whole numbers from 1 to 100,000. Values such as 0, 1.5 or the text "640" give null.
 */
function sideOf(value: unknown): number | null {
  return Number.isInteger(value) && Number(value) >= 1 && Number(value) <= MAX_SIDE ? Number(value) : null;
}
