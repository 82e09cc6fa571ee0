/** The channels of office files. Handlers never throw; they return errors as objects. */

import type { ChannelEvent, Desktop, Page } from '../../../desktop/contract.ts';
import { createPermits } from '../../../shared/async/permits.ts';
import type { OfficeFailure, OfficeFilesCalls } from '../../../shared/channels/officeFiles.ts';
import { codedError, codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { cleanFileStem } from '../../../shared/files/fileNames.ts';
import type { ProjectId } from '../../../shared/ids.ts';
import { MAX_OFFICE_PREVIEW_BYTES } from '../../../shared/limits.ts';
import {
  cleanTitle,
  isOfficeFileId,
  isOfficeFileKind,
  OFFICE_BOARD_ID,
  OFFICE_MAX_NAME,
  safeTitle,
} from '../../../shared/office/officeFiles.ts';
import { type LooseRecord, recordOf, textOf } from '../../../shared/records/looseValues.ts';
import { cutText } from '../../../shared/records/texts.ts';
import { type AppChannels, handleChannels } from '../../bridge/channels.ts';
import { authSessionProvider } from '../../supabase/auth/authSessionProvider.ts';
import { sha256Of } from '../../utils/contentHash.ts';
import { httpFetch } from '../../utils/http.ts';
import { createRequestKeys } from '../../utils/requestKeys.ts';
import { loadImageLibrary } from '../file/assets/images/imageLibrary.ts';
import { saveAtomically } from '../file/saveAtomically.ts';
import { createDrawnPreviews } from './drawnPreviews.ts';
import { EDITOR_COMMANDS, readAreaRect } from './editor/embedMessages.ts';
import type { openFileInOffice } from './editor/openFileInOffice.ts';
import { logCleanup, SWEEP_DELAY_MS, sweepLogLines, sweepOfficeProfiles } from './editor/profileCleanup.ts';
import { type ConvertLegacySheet, createOfficeFileIntake } from './intake/officeFileIntake.ts';
import { createNewVersions } from './newVersions.ts';
import { createOfficeApi, recordOfFile } from './officeFileApi.ts';
import { type PreviewDrawers, readOfficeFilePreview } from './officeFilePreview.ts';
import { officeFileRepository } from './officeFileRepository.ts';
import { downloadCurrent, uploadOfficeSaves } from './officeFileSession.ts';
import { createOpenOfficeFiles } from './openOfficeFiles.ts';
import { createSignedOutNotice, delayQuitForOfficeFiles } from './quitWithOpenFiles.ts';
import { restoreUnsavedText } from './unsavedText.ts';
import { dismissUnsyncedCopies, removeOldSyncedCopies } from './workingCopies.ts';

/**
 * What the service needs from its surroundings. The functions for fetching and for records have
 * defaults, and the tests replace the former.
 */
export interface OfficeFilesParts {
  desktop: Pick<Desktop, 'application' | 'dialogs' | 'shell' | 'windows'>;
  /** Converts XLS, XLSM, ODS and CSV to XLSX. */
  convertSheet: ConvertLegacySheet;
  sheetPreview: NonNullable<PreviewDrawers['sheetPreview']>;
  openEditor?: typeof openFileInOffice;
  fetchImpl?: typeof httpFetch;
  repository?: typeof officeFileRepository;
}

type Channel = keyof OfficeFilesCalls;
type Answer<Name extends Channel> = Promise<OfficeFilesCalls[Name]['answer']>;
/**
 * Has one entry for each channel, so the type check fails when a channel is added without a
 * handler.
 */
type Operations = { [Name in Channel]: (request: LooseRecord, sender: Page) => Answer<Name> };

/**
 * Counts the list as it was received, before duplicates are removed: 501 copies of one ID are
 * refused.
 */
const MAX_BOARDS = 500;
const MAX_ROWS = 200;
const MAX_PLACED = 20;
/**
 * Frozen because all invalid requests share this one object.
 */
const INVALID: OfficeFailure = Object.freeze({ success: false, error: 'office_file_input_invalid' });
/**
 * A message of this form is itself an error code and may go to the page. For example,
 * 'office_file_failed' matches, but a message with spaces, capitals or digits does not.
 */
const OWN_MESSAGE = /^office_[a-z_]+$/;

/**
 * Builds the parts that all handlers share and returns only the means to register them. No channel
 * is handled and no cleanup is scheduled until register is called.
 */
export function createOfficeFilesService({
  desktop,
  convertSheet,
  sheetPreview,
  openEditor,
  fetchImpl = httpFetch,
  repository = officeFileRepository,
}: OfficeFilesParts) {
  const { application, dialogs, windows } = desktop;
  const api = createOfficeApi({ fetchImpl });
  const withRequestKey = createRequestKeys();
  /** Each preview of a spreadsheet needs its own process, and a board can have many without one. */
  const drawing = createPermits(1);
  const drawnPreviews = createDrawnPreviews();
  // Adds the two converters once, so that imports, saves of open files and uploads of unsynced
  // edits make their previews in the same way.
  const readPreview = (...[kind, bytes]: Parameters<typeof readOfficeFilePreview>) =>
    readOfficeFilePreview(kind, bytes, { jpegToPng, sheetPreview });
  const intake = createOfficeFileIntake({
    dialogs,
    application,
    api,
    fetchImpl,
    readPreview,
    convertSheet,
  });
  const openFiles = createOpenOfficeFiles({
    desktop,
    leases: repository.leases,
    fetchImpl,
    readPreview,
    onSignedOut: createSignedOutNotice(desktop),
    ...(openEditor && { openEditor }),
  });

  // Uses the leases of the open files, so it has to be created after them.
  const newVersions = createNewVersions({ api, fetchImpl, leases: openFiles.leases, readPreview });

  // Finds the editor that is laid over the given page for this file. The sender is part of the
  // lookup, and without a match the code thrown here becomes the error in the answer.
  function requireEmbed(fileId: unknown, sender: Page) {
    const embedded = openFiles.embedOf(textOf(fileId), sender);
    if (!embedded) throw codedError('office_file_not_open');
    return embedded;
  }

  /** Call this before the file is read or copied. Otherwise, the user would silently get the previous version. */
  async function requireUploadedSaves(fileId: string): Promise<void> {
    if (!(await uploadOfficeSaves([fileId]))) throw codedError('office_file_saves_unsent');
  }

  /** Call this before opening a dialog, because the download URL expires. */
  async function readCurrent(fileId: string, isWanted?: (boardId: ProjectId, kind: string) => boolean) {
    await requireUploadedSaves(fileId);
    try {
      const isRefused = () => codedError('office_file_download_failed');
      return await downloadCurrent({
        api,
        fetchImpl,
        fileId,
        // An unwanted file fails with the same code as a failed download. The caller gets null in
        // both cases, so the page cannot tell from the answer that the file belongs to another
        // board.
        prepare({ boardId, kind }) {
          if (isWanted && !isWanted(boardId, kind)) throw isRefused();
        },
      });
    } catch (error) {
      // Only this code becomes null. Others, such as the one for unsent saves, go on to the page
      // unchanged.
      if (codeOf(error) === 'office_file_download_failed') return null;
      throw error;
    }
  }

  /** Returns the project of a file. If the file was deleted, returns the one in which it was opened. */
  async function findBoard(fileId: string, openedIn: string | null): Promise<string> {
    try {
      return recordOfFile(await api.post('/api/office-files/download', { fileId })).boardId;
    } catch (error) {
      // Only a missing file justifies the fallback. After any other failure the file may still
      // exist in a different project, so the error is passed on.
      if (codeOf(error) !== 'office_file_not_found' || !openedIn) throw error;
      return openedIn;
    }
  }

  // Serves both lists of the home page, which differ only in the repository method. Without a
  // cursor the list starts at the beginning, and without a limit a page has 200 rows.
  async function listOfHome(
    list: 'listExcel' | 'listHomeDocs',
    { boardIds, before = null, limit = MAX_ROWS }: LooseRecord,
  ) {
    const cursor = recordOf(before);
    // A cursor needs both a valid file ID and a date that can be parsed. Only null stands for no
    // cursor, so an empty object is refused.
    const isCursor =
      before === null ||
      (isOfficeFileId(cursor.id) &&
        typeof cursor.updatedAt === 'string' &&
        !Number.isNaN(Date.parse(cursor.updatedAt)));
    // Accepts whole numbers from 1 to 200. Values such as 0, 201, 2.5 and the string '20' are
    // refused.
    const isLimit = Number.isSafeInteger(limit) && Number(limit) >= 1 && Number(limit) <= MAX_ROWS;
    if (!isListOf(boardIds, isBoardId) || boardIds.length > MAX_BOARDS || !isCursor || !isLimit) return INVALID;
    const page = {
      before: before === null ? null : (cursor as { id: string; updatedAt: string }),
      limit: Number(limit),
    };
    // Duplicates are dropped here, so the repository gets each board once.
    return { success: true as const, ...(await repository[list]([...new Set(boardIds)], page)) };
  }

  const operations: Operations = {
    'office-files:import': intake.importFile,
    'office-files:import-bytes': intake.importBytes,
    // Both fields are optional filters, but a value that is present must be valid. A malformed ID
    // is refused instead of being treated as absent, which would widen the list.
    async 'office-files:unsynced-edits'({ fileId, boardId }) {
      if (fileId !== undefined && !isOfficeFileId(fileId)) return INVALID;
      if (boardId !== undefined && !isBoardId(boardId)) return INVALID;
      // The project is about to be copied, so what was just saved must not be reported as missing.
      if (boardId) await uploadOfficeSaves();
      // Comes before the listing, so that text restored here can appear in it.
      await restoreUnsavedText(application, requireUser(), openFiles.isOpen);
      const edits = await newVersions.listUnsynced(requireUser(), { fileId, boardId });
      // For a whole project, edits of files that are open here count too. Otherwise they are left
      // out, because their editor is still working on them.
      return { success: true, edits: edits.filter((edit) => boardId || !openFiles.isOpen(edit.fileId)) };
    },
    // Without a new title, the edits are uploaded to the same file. With one, they become a
    // separate file, and the original keeps its content.
    async 'office-files:use-edits'({ fileId, newTitle, boardId }) {
      if (!isOfficeFileId(fileId) || (newTitle !== undefined && !isTitle(newTitle))) return INVALID;
      if (boardId !== undefined && !isBoardId(boardId)) return INVALID;
      // An open file has an editor that saves by itself, so its edits are not uploaded from here
      // at the same time.
      if (openFiles.isOpen(fileId)) return refusal('office_file_open_here');
      if (newTitle === undefined) return { success: true, file: await newVersions.uploadEdits(requireUser(), fileId) };
      const file = await newVersions.uploadEdits(requireUser(), fileId, async ({ kind, bytes }, openedIn) => {
        // The requested project comes first, then the current project of the file, and last the
        // one in which it was opened. The server is asked only if the request names no project.
        const target = boardId ?? (await findBoard(fileId, openedIn));
        const created = await intake.create(target, `${safeTitle(newTitle)}.${kind}`, bytes);
        // The creation reports failure as an object. It has to be thrown here, or the upload of
        // the edits would go on as if a file existed. The page still receives the same code.
        if (!created.success) throw codedError(created.error);
        return created.file;
      });
      return { success: true, file };
    },
    async 'office-files:dismiss-edits'({ fileId }) {
      if (!isOfficeFileId(fileId)) return INVALID;
      await dismissUnsyncedCopies(requireUser(), fileId);
      return { success: true };
    },
    'office-files:create-hwpx': intake.createHwpx,
    'office-files:create-docx': intake.createDocx,

    // The page goes along because an embedded editor belongs to the page that asked for it.
    async 'office-files:open'({ fileId, embed = false }, page) {
      if (!isOfficeFileId(fileId) || typeof embed !== 'boolean') return INVALID;
      return openFiles.openFile(fileId, { page, embed });
    },
    async 'office-files:finish'({ fileId }) {
      if (!isOfficeFileId(fileId)) return INVALID;
      await openFiles.finish(fileId);
      return { success: true };
    },
    async 'office-files:embed-bounds'({ fileId, rect }, sender) {
      // The result undefined marks a malformed area. Any other result is passed on to the editor.
      const area = readAreaRect(rect);
      if (!isOfficeFileId(fileId) || area === undefined) return INVALID;
      requireEmbed(fileId, sender).embed.setRect(area);
      return { success: true };
    },
    async 'office-files:embed-command'({ fileId, name }, sender) {
      // Takes the command from the known list instead of the request, so only listed commands
      // reach the editor.
      const command = EDITOR_COMMANDS.find((known) => known === name);
      if (!isOfficeFileId(fileId) || !command) return INVALID;
      return { success: true, sent: requireEmbed(fileId, sender).embed.command(command) };
    },
    async 'office-files:embed-close'({ fileId }, sender) {
      if (!isOfficeFileId(fileId)) return INVALID;
      // Closing an editor that is already gone counts as success. This check has to come first,
      // because requireEmbed would throw for such a file.
      if (!openFiles.isLaidOver(fileId)) return { success: true, ok: true };
      return { success: true, ok: await requireEmbed(fileId, sender).embed.close() };
    },

    // Without draw, this returns a picture that already exists, or null. With draw, it downloads
    // the file and makes the picture, which is slow, so the page has to ask for it.
    async 'office-files:preview'({ fileId, draw = false }) {
      if (!isOfficeFileId(fileId) || typeof draw !== 'boolean') return INVALID;
      if (draw) {
        // The permit covers the download as well, so files that wait for their turn do not fill
        // the memory with their bytes.
        const drawn = await drawing.run(async () => {
          const { file, bytes } = await downloadCurrent({ api, fetchImpl, fileId });
          const picture = await readPreview(file.kind, bytes);
          // The picture is kept under the hash of the content. A later version with other bytes
          // has another hash and therefore never shows this picture.
          if (picture) await drawnPreviews.keep(await sha256Of(bytes), picture);
          return { file, previewDataUrl: dataUrlOf(picture) };
        });
        return { success: true, ...drawn };
      }
      const answer = await api.post('/api/office-files/download', { fileId });
      const { previewUrl } = recordOf(answer.download);
      const file = recordOfFile(answer);
      // The picture from the server comes first. The one drawn on this computer is looked up only
      // if the server names no preview, and not if fetching that preview fails.
      const picture =
        typeof previewUrl === 'string'
          ? await fetchPicture(fetchImpl, previewUrl)
          : await drawnPreviews.read(file.sha256);
      return { success: true, file, previewDataUrl: dataUrlOf(picture) };
    },

    async 'office-files:pending-placements'({ boardId }) {
      if (!isBoardId(boardId)) return INVALID;
      return { success: true, files: await repository.placements.pending(boardId) };
    },
    async 'office-files:mark-placed'({ boardId, fileIds, cardRemoved }) {
      // Takes 1 to 20 files at a time. An empty list would pass the check of its items, so the
      // length is checked as well.
      const isList = isListOf(fileIds, isOfficeFileId) && fileIds.length >= 1 && fileIds.length <= MAX_PLACED;
      if (!isBoardId(boardId) || !isList) return INVALID;
      return { success: true, placed: await repository.placements.markPlaced(boardId, fileIds, cardRemoved) };
    },

    async 'office-files:list'({ boardId }) {
      return isBoardId(boardId) ? { success: true, ...(await repository.list(boardId)) } : INVALID;
    },
    'office-files:list-excel': (request) => listOfHome('listExcel', request),
    'office-files:list-home-docs': (request) => listOfHome('listHomeDocs', request),

    async 'office-files:rename'({ fileId, title }) {
      if (!isOfficeFileId(fileId) || !isTitle(title)) return INVALID;
      // The check has already made sure that something is left of the title after cleaning.
      return { success: true, file: await repository.rename(fileId, cleanTitle(title)) };
    },

    async 'office-files:download'({ fileId }, sender) {
      if (!isOfficeFileId(fileId)) return INVALID;
      const current = await readCurrent(fileId);
      if (!current) return refusal('office_file_download_failed');
      const { title, kind } = current.file;
      // The title may have no characters that are allowed in a file name. A DOCX file is then
      // offered as 'document.docx'.
      const path = await dialogs.save({
        window: windows.fromPage(sender),
        defaultPath: `${cleanFileStem(title) || 'document'}.${kind}`,
        filters: [{ name: kind.toUpperCase(), extensions: [kind] }],
      });
      // Closing the dialog without a choice is reported as a refusal, and nothing is written.
      if (!path) return refusal('cancelled');
      // An existing file at this path stays whole until the new content is complete, even if
      // writing fails halfway.
      await saveAtomically(path, { buffer: current.bytes });
      return { success: true };
    },

    async 'office-files:read'({ fileId, boardId, target }) {
      if (!isOfficeFileId(fileId) || !isBoardId(boardId)) return INVALID;
      // The target 'page' accepts DOCX and HWPX. Any other value, even a missing one, accepts only
      // PPTX.
      const kinds = target === 'page' ? ['docx', 'hwpx'] : ['pptx'];
      // Check the board, because a card can refer to any file, and users of this board may not read files of other
      // boards.
      const current = await readCurrent(fileId, (owner, kind) => owner === boardId && kinds.includes(kind));
      if (!current) return refusal('office_file_download_failed');
      const { file, bytes } = current;
      return { success: true, name: `${safeTitle(file.title)}.${file.kind}`, kind: file.kind, bytes };
    },

    async 'office-files:delete'({ fileId }, sender) {
      if (!isOfficeFileId(fileId)) return INVALID;
      // Returns an error code if the file cannot be closed for deletion. The record is removed
      // only after this step, so a refusal leaves the file as it was.
      const openHere = await openFiles.closeForDelete(fileId, sender);
      if (openHere) return refusal(openHere);
      await repository.remove(fileId);
      return { success: true };
    },

    async 'office-files:copy'({ fileId, targetBoardId, title = null }) {
      if (!isOfficeFileId(fileId) || !isBoardId(targetBoardId) || (title !== null && !isTitle(title))) return INVALID;
      // Without a new title the field is left out entirely, instead of being sent as null.
      const name = title === null ? {} : { title: cleanTitle(title) };
      const copy = { fileId, boardId: targetBoardId, ...name };
      await requireUploadedSaves(fileId);
      // The key goes with the request, so that the server can recognize a repetition and need not
      // make a second copy.
      const sent = await withRequestKey(copy, (key) =>
        api.post('/api/office-files/copy', copy, { 'idempotency-key': key }),
      );
      const copied = recordOf(sent.file);
      const { id, kind } = copied;
      // An answer with the ID of the source would put two cards on one file, so that a change
      // through one would also change the other. It therefore counts as a failed copy.
      if (!isOfficeFileId(id) || id === fileId || !isOfficeFileKind(kind)) return refusal('office_file_copy_failed');
      // The project comes from the request, and the title from the server is cut to 200
      // characters.
      return { success: true, file: { id, boardId: targetBoardId, title: cutText(textOf(copied.title), 200), kind } };
    },
  };

  // All channels pass through here, so a handler may simply throw a coded error. The request can
  // have any shape, and each operation checks the fields it uses.
  async function answer(name: Channel, request: unknown, { sender }: ChannelEvent): Promise<object> {
    try {
      return await operations[name](recordOf(request), sender);
    } catch (error) {
      const code = codeOf(error);
      const message = messageOf(error);
      console.error('[office-files] IPC handler failed:', code ?? message);
      const { reason } = recordOf(error) as Pick<OfficeFailure, 'reason'>;
      // The code of the error comes first, then a message that is itself a code, and last a
      // general code. An error without a code and with the message 'disk full' thus becomes
      // 'office_file_failed', and its text stays in the log.
      const refused = refusal(code ?? (OWN_MESSAGE.test(message) ? message : 'office_file_failed'));
      return reason ? { ...refused, reason } : refused;
    }
  }

  // Removes old synced copies first and then leftover editor profiles. A failed sweep of the
  // profiles is only logged, because nobody waits for the result.
  async function sweep(): Promise<void> {
    await removeOldSyncedCopies();
    try {
      // The profiles of open editors are passed along, so that the sweep can spare those still in
      // use.
      const results = await sweepOfficeProfiles({ app: application, liveDirs: openFiles.liveProfiles });
      await logCleanup(sweepLogLines(results));
    } catch (error) {
      await logCleanup([`sweep failed error=${codeOf(error) ?? ''} ${messageOf(error).slice(0, 200)}`]);
    }
  }

  return {
    register(channels: AppChannels): void {
      // The names come from the operations themselves, so the registered channels cannot differ
      // from the handlers.
      handleChannels(channels, Object.keys(operations) as Channel[], answer);
      delayQuitForOfficeFiles({ application, dialogs, openFiles });
      // The cleanup waits so that it does not compete with the start. The timer does not keep the
      // process alive, so quitting earlier simply skips the cleanup.
      setTimeout(() => void sweep(), SWEEP_DELAY_MS).unref();
    },
  };
}

/**
 * Returns null for an error status or a picture above the size limit, so the card just has no
 * preview. A failed connection still throws, and the whole request for the preview then fails.
 */
async function fetchPicture(fetchImpl: typeof httpFetch, url: string): Promise<Uint8Array | null> {
  const response = await fetchImpl(url);
  const picture = response.ok ? new Uint8Array(await response.arrayBuffer()) : null;
  return picture && picture.byteLength <= MAX_OFFICE_PREVIEW_BYTES ? picture : null;
}

/**
 * Passes null through, which tells the page that there is no picture.
 */
function dataUrlOf(png: Uint8Array | null): string | null {
  return png && `data:image/png;base64,${Buffer.from(png).toString('base64')}`;
}

/**
 * The image library is loaded only when a JPEG has to be converted, so other previews do not pay
 * for it.
 */
async function jpegToPng(jpeg: Uint8Array): Promise<Uint8Array> {
  const sharp = await loadImageLibrary();
  return sharp(jpeg).png().toBuffer();
}

/**
 * Reads the account at the moment of the call, and throws if nobody is signed in. Work on local
 * copies is thus tied to one user.
 */
function requireUser(): string {
  const { userId } = authSessionProvider.captureAccountScope();
  if (!userId) throw codedError('auth_required');
  return userId;
}

function isBoardId(value: unknown): value is string {
  return typeof value === 'string' && OFFICE_BOARD_ID.test(value);
}

/**
 * The length is checked before cleaning, so a title that is too long only because of surrounding
 * spaces is refused as well. A title of which cleaning leaves nothing is refused too.
 */
function isTitle(value: unknown): value is string {
  return typeof value === 'string' && value.length <= OFFICE_MAX_NAME && cleanTitle(value) !== '';
}

/**
 * An empty list passes, so a caller that needs at least one item has to check the length itself.
 */
function isListOf<Item>(value: unknown, isItem: (item: unknown) => item is Item): value is Item[] {
  return Array.isArray(value) && value.every(isItem);
}

function refusal(error: string): OfficeFailure {
  return { success: false, error };
}
