/** The channels of sheets. The repository is loaded with the first call. */
import type { ChannelEvent } from '../../../desktop/contract.ts';
import type { SheetsCalls } from '../../../shared/channels/sheets.ts';
import { codeOf, messageOf } from '../../../shared/errors/codedError.ts';
import { type LooseRecord, recordOf } from '../../../shared/records/looseValues.ts';
import { errorTextForPage } from '../../bridge/channelFailures.ts';
import { type AppChannels, handleChannels } from '../../bridge/channels.ts';
import type { createSheetsRepository } from './sheetsRepository.ts';

/**
 * Derived from the factory through a type-only import, which is erased at run time, so naming the
 * type here does not load the repository module.
 */
type Sheets = ReturnType<typeof createSheetsRepository>;
type SheetChannel = keyof SheetsCalls;

/**
 * The mapped type ties each channel name to its own answer type: a channel added to SheetsCalls
 * without an entry here, or an entry with the wrong answer, does not compile.
 */
const OPERATIONS: {
  [Name in SheetChannel]: (sheets: Sheets, sent: LooseRecord, windowId: string) => Promise<SheetsCalls[Name]['answer']>;
} = {
  'sheets:create': (sheets, sent, windowId) => sheets.createSheet(sent, windowId),
  'sheets:get': (sheets, { sheetId }) => sheets.getSheet(sheetId),
  'sheets:save': (sheets, sent, windowId) => sheets.saveSnapshot(sent, windowId),
  'sheets:rename': (sheets, { sheetId, title }, windowId) => sheets.renameSheet(sheetId, title, windowId),
  'sheets:acquire-edit': (sheets, { sheetId }, windowId) => sheets.acquireEdit(sheetId, windowId),
  'sheets:renew-edit': (sheets, { sheetId }, windowId) => sheets.renewEdit(sheetId, windowId),
  'sheets:release-edit': (sheets, { sheetId }, windowId) => sheets.releaseEdit(sheetId, windowId),
  'sheets:edit-status': (sheets, { sheetId }) => sheets.editStatus(sheetId),
  'sheets:pending-placements': (sheets, { boardId }) => sheets.pendingPlacements(boardId),
  'sheets:mark-placed': (sheets, { boardId, sheetIds, cardRemoved }) =>
    sheets.markPlaced(boardId, sheetIds, cardRemoved),
  'sheets:list': (sheets, sent) => sheets.listSheets(sent),
  'sheets:states': (sheets, { sheetIds }) => sheets.sheetStates(sheetIds),
  'sheets:card-targets-deleted': (sheets, sent) => sheets.cardTargetsDeleted(sent),
  'sheets:delete': (sheets, { sheetId }, windowId) => sheets.deleteSheet(sheetId, windowId),
};

/**
 * Holds the promise and not the finished repository, so that calls arriving while the first is
 * still loading wait for the same instance and do not create a second one.
 */
let opened: Promise<Sheets> | null = null;

export function register(channels: AppChannels): void {
  // Object.keys is typed as string[], hence the cast. The table is the single list of channels, so
  // a new entry is also registered here.
  handleChannels(channels, Object.keys(OPERATIONS) as SheetChannel[], answer);
}

async function answer(name: SheetChannel, sent: unknown, { sender }: ChannelEvent): Promise<object> {
  try {
    opened ??= import('./sheetsRepository.ts').then(({ createSheetsRepository }) => createSheetsRepository());
    // The await before the table call matters: a bare return would let a rejected operation leave
    // the function without passing through the catch below. The window id is the sender's numeric
    // id as a string, so 3 becomes '3'.
    return await OPERATIONS[name](await opened, recordOf(sent), String(sender.id));
  } catch (error) {
    // The log gets the code and message of the error itself, while the page gets the text chosen
    // by errorTextForPage. The call therefore resolves with success: false and does not reject.
    console.error('[sheets] IPC handler failed:', codeOf(error) ?? '', messageOf(error));
    return { success: false, error: errorTextForPage(error, 'sheets_request_failed') };
  }
}
