/** The channels for drawing documents. Every request gets an answer; none is rejected. */
import type { ChannelEvent, Desktop, Page } from '../../../desktop/contract.ts';
import type { DrawingDocumentCalls } from '../../../shared/channels/drawingDocument.ts';
import { codedError } from '../../../shared/errors/codedError.ts';
import { MAX_IMPORTED_IMAGE_BYTES } from '../../../shared/limits.ts';
import { type LooseRecord, recordOf } from '../../../shared/records/looseValues.ts';
import { errorTextForPage } from '../../bridge/channelFailures.ts';
import type { AppChannels } from '../../bridge/channels.ts';
import { bytesOf } from '../../utils/byteSlices.ts';
import { localFileStorageService as files } from '../storage/localFileStorageService.ts';
import type { DrawingCoordinator } from './drawingCoordinator.ts';
import { bindDrawingPlatform, drawingDocuments } from './drawingDocuments.ts';
import type { MarkupAiDrafts } from './syncContract.ts';

type Platform = Pick<Desktop, 'windows' | 'schemes' | 'dialogs'>;
type Answers = { [Name in keyof DrawingDocumentCalls]: DrawingDocumentCalls[Name]['answer'] };
/**
 * The AI draft channels are left out because the drafts object answers them, not the coordinator.
 */
type DocumentChannel = Exclude<keyof DrawingDocumentCalls, `${string}:ai-draft-${string}`>;

/** The repository validates what a window sends. */
type Operations = {
  /**
   * Requires an operation for each remaining channel, so a channel added to the shared contract
   * without one fails to compile.
   */
  [Name in DocumentChannel]: (
    documents: DrawingCoordinator,
    payload: LooseRecord,
    event: ChannelEvent,
  ) => Promise<Answers[Name]>;
};

const PICTURES = [{ name: 'Images', extensions: ['png', 'jpg', 'jpeg', 'webp'] }];

/**
 * The answer to draft requests when `openDrafts` gives null.
 */
const NO_DRAFTS = { ok: false, error: 'markup_server_unavailable' } as const;

export function createDrawingDocumentService(platform: Platform) {
  // Must come before the first request, because opening the coordinator throws while no platform
  // is bound.
  bindDrawingPlatform(platform);
  // Ids of the pages that already have listeners. Without it, each request that names a holder
  // would add three more to the same page.
  const watchedHolders = new Set<number>();
  let drafts: Promise<MarkupAiDrafts | null> | null = null;

  // Operations that pass a holder id let the coordinator tell which window is asking. Getting that
  // id through `holderOf` also starts watching the page, so the window's documents are released
  // later.
  const operations: Operations = {
    'drawing-document:create': (documents, payload) => documents.createDocument(payload),
    'drawing-document:save': (documents, payload, { sender }) =>
      documents.saveDocument(payload, holderOf(documents, sender)),
    'drawing-document:load': (documents, payload, { sender }) =>
      documents.loadDocument(payload, holderOf(documents, sender)),
    'drawing-document:list': (documents, payload) => documents.listDocuments(payload),
    'drawing-document:list-summaries': (documents, payload) => documents.listSummaries(payload),
    'drawing-document:list-deleted-pages': (documents, payload) => documents.listDeletedPages(payload),
    'drawing-document:delete': (documents, payload, { sender }) =>
      documents.deleteDocument(payload, holderOf(documents, sender)),
    'drawing-document:claim-edit': (documents, payload, { sender }) =>
      documents.claimEdit(payload, holderOf(documents, sender)),
    'drawing-document:release-edit': (documents, payload, { sender }) =>
      documents.releaseEdit(payload, holderOf(documents, sender)),
    'drawing-document:list-unsent': (documents, payload) => documents.listUnsent(payload),
    'drawing-document:remove-unsent': (documents, payload, { sender }) =>
      documents.removeUnsent(payload, holderOf(documents, sender)),
    'drawing-document:server-status': (documents, payload) => documents.serverStatus(payload),
    'drawing-document:server-link': (documents, payload, { sender }) =>
      documents.linkToServer(payload, holderOf(documents, sender)),
    'drawing-document:read-overlay-media': (documents, payload) => documents.readOverlayMedia(payload),
    async 'drawing-document:import-overlay-media'(documents, payload, { sender }) {
      const sent = bytesOf(payload.buffer);
      // Bytes in the request win over the dialog. A missing or empty buffer opens it, and a
      // cancelled dialog is a successful answer, not an error.
      const bytes = sent?.length ? sent : await choosePicture(sender);
      if (!bytes) return { ok: true, canceled: true };
      return documents.importOverlayMedia(payload, bytes, holderOf(documents, sender));
    },
  };

  return {
    register(channels: AppChannels): void {
      for (const name of Object.keys(operations) as DocumentChannel[]) {
        // TypeScript can't match a name from the loop with the payload and answer of that channel,
        // so the cast drops the exact answer type. `Operations` has already checked each entry.
        const operation = operations[name] as (...given: Parameters<Operations[DocumentChannel]>) => Promise<unknown>;
        channels.handle(name, (async (sent: unknown, event: ChannelEvent) => {
          try {
            // The `await` is needed here: if the promise were returned directly, its rejection
            // would skip the catch below. Opening the coordinator is inside the `try` too, so a
            // failed load also becomes an answer.
            return await operation(await drawingDocuments(), recordOf(sent), event);
          } catch (error) {
            // A coded error reaches the page as its code: choosing a folder as the picture gives
            // `drawing_document_source_invalid`.
            return { ok: false, error: errorTextForPage(error, 'drawing_document_media_import_failed') };
          }
        }) as never);
      }
      // The draft channels bypass the coordinator and pass on the request as it was sent. The
      // fallback applies when there is no drafts object.
      channels.handle('drawing-document:ai-draft-list', async (sent) => (await openDrafts())?.list(sent) ?? NO_DRAFTS);
      channels.handle(
        'drawing-document:ai-draft-claim',
        async (sent) => (await openDrafts())?.claim(sent) ?? NO_DRAFTS,
      );
      channels.handle(
        'drawing-document:ai-draft-release',
        async (sent) => (await openDrafts())?.release(sent) ?? NO_DRAFTS,
      );
      channels.handle(
        'drawing-document:ai-draft-finish',
        async (sent) => (await openDrafts())?.finish(sent) ?? NO_DRAFTS,
      );
      channels.handle(
        'drawing-document:ai-draft-discard',
        async (sent) => (await openDrafts())?.discard(sent) ?? NO_DRAFTS,
      );
    },
  };

  function openDrafts(): Promise<MarkupAiDrafts | null> {
    // Loads the sync module with the first draft request. Storing the promise, not its result,
    // lets requests that arrive during the import share one drafts object. A null result is kept
    // as well, so the module isn't asked again.
    drafts ??= import('./sync/index.ts').then(({ createMarkupAiDrafts }) => createMarkupAiDrafts?.() ?? null);
    return drafts;
  }

  /** Returns the id of the window, and releases its documents when it closes or reloads. */
  function holderOf(documents: DrawingCoordinator, page: Page): number {
    const { id } = page;
    // A page that reloads keeps its listeners, so its later requests need only the id.
    if (watchedHolders.has(id)) return id;
    watchedHolders.add(id);
    const release = () => documents.releaseHolder(id);
    page.on('did-navigate', release);
    page.on('gone', release);
    // Forgetting the id lets a later page with the same id get listeners of its own. After a
    // reload the id must stay, because the listeners are still attached.
    page.once('destroyed', () => {
      watchedHolders.delete(id);
      release();
    });
    return id;
  }

  /** Returns null if the user cancels. */
  async function choosePicture(sender: Page): Promise<Uint8Array | null> {
    const window = platform.windows.fromPage(sender);
    // Takes the first chosen file. A cancelled dialog gives an empty list, which leaves `file`
    // undefined.
    const [file] = await platform.dialogs.open({ window, filters: PICTURES });
    if (!file) return null;
    // Checks the type and size before reading, so a folder gets a clear error code and an
    // oversized file isn't loaded into memory. A file of exactly the limit is accepted. Both
    // errors end in the catch of `register`, which turns them into answers.
    const status = await files.stat(file);
    if (!status.isFile()) throw codedError('drawing_document_source_invalid');
    if (status.size > MAX_IMPORTED_IMAGE_BYTES) throw codedError('drawing_document_source_safety_limit_exceeded');
    return files.readFile(file);
  }
}
