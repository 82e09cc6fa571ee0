/** The channels for documents on boards. Their modules are loaded when the first document is dropped. */
import { IPC_CHANNELS } from '../../../../shared/constants/ipcChannels.ts';
import { codeOf } from '../../../../shared/errors/codedError.ts';
import type { AppChannels } from '../../../bridge/channels.ts';

type Coordinator = ReturnType<
  typeof import('./boardDocumentUploadCoordinator.ts').createBoardDocumentUploadCoordinator
>;

/** Error codes of the server for which windows have texts. Only the code is sent to them. */
const USER_MESSAGE_CODES: readonly (string | null)[] = [
  'board_document_upload_owner_storage_full',
  'board_document_upload_storage_full',
  'board_document_upload_sha_in_progress',
];

export function registerBoardDocumentUploadHandlers(channels: AppChannels): void {
  const { BOARD_DOCUMENT_IMPORT_SOURCE, BOARD_DOCUMENT_COMPLETE_SOURCE, BOARD_DOCUMENT_FORGET_SOURCE } =
    IPC_CHANNELS.FILE;
  let coordinator: Coordinator | null = null;

  async function open(): Promise<Coordinator> {
    const { createBoardDocumentUploadCoordinator } = await import('./boardDocumentUploadCoordinator.ts');
    coordinator ??= createBoardDocumentUploadCoordinator();
    return coordinator;
  }

  channels.handle(BOARD_DOCUMENT_IMPORT_SOURCE, async (request) => {
    try {
      return await (await open()).importSource(request);
    } catch (error) {
      const code = codeOf(error);
      throw USER_MESSAGE_CODES.includes(code) ? new Error(code ?? '') : error;
    }
  });
  channels.handle(BOARD_DOCUMENT_COMPLETE_SOURCE, async (request) => (await open()).completeSource(request));
  channels.handle(BOARD_DOCUMENT_FORGET_SOURCE, async (request) => (await open()).forgetSource(request));
}
