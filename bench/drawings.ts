/**
 * Opens documents, changes pages and saves them through the service's channels. Compares a long document with a short
 * one.
 */
import { createDrawingDocumentService } from '../src/main/services/drawing/drawingDocumentService.ts';
import { createFakeChannels, createFakeWindow } from '../src/main/services/window/fakeWindow.ts';
import type { PublicDrawingDocument } from '../src/shared/drawing/drawingDocument.ts';
import { openAccount } from './account.ts';
import { type Measured, median, timed } from './table.ts';

/**
 * Both documents need at least three pages, because each round turns to the third one.
 */
const PAGES = { long: 200, short: 5 };
const OBJECTS = 60;
const ROUNDS = 21;

export async function measureDrawings(): Promise<Measured[]> {
  // Has to come first: it initializes the database and signs in, and the service is created only
  // afterwards. The returned account isn't needed here.
  await openAccount();
  const { page } = createFakeWindow();
  const schemes = { publishFile: (path: string) => path };
  const fake = createFakeChannels();
  // The service gets only the two dependencies listed here, and the cast hides the rest from the
  // type check. If it starts to use another one, this fails at run time, not when compiling.
  createDrawingDocumentService({ schemes, windows: { all: () => [] } } as never).register(fake.channels);
  // Sends a request as a page would and throws if the answer has no document, so that a failed
  // operation can't pass as a fast one. Fields of `input` win over the default document space.
  async function call(operation: string, input: object): Promise<PublicDrawingDocument> {
    const sent = { documentSpace: { kind: 'personal' }, ...input };
    const answer = await fake.call(`drawing-document:${operation}`, sent, page);
    const { document, error } = answer as { document: PublicDrawingDocument; error?: string };
    if (!document) throw new Error(error);
    return document;
  }
  const overlayJson = (text: string) => ({
    schemaVersion: 1,
    objects: Array.from({ length: OBJECTS }, (_, index) => ({
      type: 'i-text',
      text,
      left: index * 20,
      top: index * 10,
    })),
  });

  // Creates a document and duplicates its first page until it has enough pages. Each save must
  // name the revision from the previous answer, so the saves can't run at the same time.
  async function make(pages: number): Promise<PublicDrawingDocument> {
    let document = await call('create', { overlayJson: overlayJson('first') });
    while (document.pages.length < pages) {
      const copy = { operation: 'duplicate-page', pageId: document.pages[0]?.id, expectedRevision: document.revision };
      document = await call('save', { id: document.id, ...copy });
    }
    return document;
  }

  // The originals are only cloned from here on, never saved, so each round starts from the same
  // content.
  const originals = { long: await make(PAGES.long), short: await make(PAGES.short) };
  const times = { open: { long: [], short: [] }, turn: { long: [], short: [] }, save: { long: [], short: [] } };
  for (let round = 0; round < ROUNDS; round += 1) {
    for (const length of ['short', 'long'] as const) {
      // Times one operation and files it under its name and the current document length. The cast
      // is needed because the lists start out empty and have no element type.
      const note = async (what: keyof typeof times, work: () => Promise<unknown>) => {
        (times[what][length] as number[]).push(await timed(work));
      };
      // Use a new copy in each round, because the service caches documents that it has read.
      const { id, pages } = await call('create', { cloneDocumentFromId: originals[length].id });
      // Opening must be the first request for the new copy. After it, the service may already hold
      // the document, and this would no longer measure a first read.
      await note('open', () => call('load', { id }));
      const pageId = pages[2]?.id;
      await note('turn', () => call('load', { id, pageId }));
      // The copy has only been loaded so far, so the save expects it and its page to be at their
      // first revision. This works for one save per copy.
      const revisions = { expectedRevision: 1, expectedPageRevision: 1 };
      await note('save', () => call('save', { id, pageId, ...revisions, overlayJson: overlayJson('saved') }));
    }
  }
  const rows = {
    open: ['open a document', 1.5],
    turn: ['turn to another page', 1.5],
    save: ['save a page', 1.2],
  } as const;
  // The keys of `rows` must match those of `times`. The short document fills the `bare` column, so
  // a goal of 1.5 relates the long document's median to the short one's.
  return Object.entries(rows).map(([name, [what, goal]]) => {
    const { long, short } = times[name as keyof typeof times];
    return { what, ours: median(long), bare: median(short), unit: 'ms', goal };
  });
}
