/**
 * Adds office files to a board. All functions end in `create`, which validates the content and uploads it as version 1.
 */

import { randomBytes } from 'node:crypto';
import type { Application, Dialogs } from '../../../../desktop/contract.ts';
import type {
  ConvertedSheet,
  OfficeFailure,
  OfficeFileRecord,
  OfficeFilesCalls,
} from '../../../../shared/channels/officeFiles.ts';
import { messageOf } from '../../../../shared/errors/codedError.ts';
import type { ProjectId } from '../../../../shared/ids.ts';
import { MAX_OFFICE_FILE_BYTES } from '../../../../shared/limits.ts';
import {
  OFFICE_BOARD_ID,
  OFFICE_MAX_NAME,
  safeTitle,
  titleOfLegacySheet,
  titleOfOfficeName,
} from '../../../../shared/office/officeFiles.ts';
import type { PageBlock } from '../../../../shared/pages/pageBlocks.ts';
import type { LooseRecord } from '../../../../shared/records/looseValues.ts';
import { mainTexts } from '../../../locales/index.ts';
import type { httpFetch } from '../../../utils/http.ts';
import { isChosenFile } from '../../file/localFileAccess.ts';
import { localFileStorageService as files } from '../../storage/localFileStorageService.ts';
import type { OfficeApi } from '../officeFileApi.ts';
import type { ReadPreview } from '../officeFilePreview.ts';
import { uploadVersion } from '../officeFileUpload.ts';
import { type NotePictures, noteBlocksForHwpx, notePictures } from './noteBlocks.ts';
import { inspectOfficeFile } from './officeKind.ts';

/** Converts bytes, or the file at a path. Returns null if the name is not that of an older spreadsheet. */
export type ConvertLegacySheet = (sheet: {
  name: string;
  content: Uint8Array | string;
  title: string;
}) => Promise<{ bytes: Uint8Array; converted: ConvertedSheet; hasMissingLinks?: boolean } | null>;

export interface IntakeParts {
  dialogs: Pick<Dialogs, 'open'>;
  application: Pick<Application, 'locale'>;
  api: OfficeApi;
  fetchImpl: typeof httpFetch;
  readPreview: ReadPreview;
  convertSheet: ConvertLegacySheet;
}

interface WrittenDocument {
  title: string;
  blocks: readonly PageBlock[];
  pictures: NotePictures;
}

type Created = { success: true; file: OfficeFileRecord; converted?: ConvertedSheet; hasMissingLinks?: boolean };
type Answer<Channel extends keyof OfficeFilesCalls> = Promise<OfficeFilesCalls[Channel]['answer']>;

const PICK_EXTENSIONS = {
  document: ['hwpx', 'hwp', 'docx'],
  sheet: ['xlsx', 'xls', 'xlsm', 'ods', 'csv'],
  slides: ['pptx'],
};
const EMPTY_PAGE: readonly PageBlock[] = [{ type: 'paragraph', props: {}, content: [], children: [] }];

export function createOfficeFileIntake({
  dialogs,
  application,
  api,
  fetchImpl,
  readPreview,
  convertSheet,
}: IntakeParts) {
  /** Converts older spreadsheets. */
  async function create(
    boardId: ProjectId,
    givenName: string,
    content: Uint8Array | string,
  ): Promise<Created | OfficeFailure> {
    const sheetTitle = titleOfLegacySheet(givenName);
    const sheet = await convertSheet({ name: givenName, content, title: sheetTitle });
    const name = sheet ? `${sheetTitle}.xlsx` : givenName;
    const bytes = sheet?.bytes ?? (typeof content === 'string' ? await files.readFile(content) : content);
    const inspected = inspectOfficeFile(name, bytes);
    if ('refused' in inspected) return { ...refusal('office_unsupported_file'), reason: inspected.refused };
    const file = await uploadVersion({
      api,
      fetchImpl,
      mode: 'create',
      fileId: `office_${randomBytes(12).toString('hex')}`,
      kind: inspected.kind,
      bytes,
      extra: { boardId, title: titleOfOfficeName(name) },
      readPreview,
    });
    const { converted, hasMissingLinks } = sheet ?? {};
    return { success: true, file, ...(converted && { converted }), ...(hasMissingLinks && { hasMissingLinks }) };
  }

  async function createWritten(boardId: ProjectId, name: string, write: () => Promise<Uint8Array>) {
    let bytes: Uint8Array;
    try {
      bytes = await write();
    } catch (error) {
      console.error('[office-files] a new document could not be written:', messageOf(error));
      return refusal('office_file_write_failed');
    }
    return create(boardId, name, bytes);
  }

  /** Without blocks, the document is empty. */
  async function createFromNote(
    { boardId, title, blocks, pictures }: LooseRecord,
    kind: 'docx' | 'hwpx',
    empty: readonly PageBlock[],
    write: (document: WrittenDocument) => Promise<Uint8Array>,
  ): Promise<(Created & { skipped?: number }) | OfficeFailure> {
    if (!isBoardId(boardId) || !isName(title)) return invalid();
    const isEmpty = blocks === undefined || blocks === null;
    const vetted = notePictures(isEmpty ? null : pictures);
    const note = vetted && (isEmpty ? { blocks: empty, skipped: 0 } : noteBlocksForHwpx(blocks, vetted));
    if (!note) return invalid();
    const name = safeTitle(title);
    const document = { title: name, blocks: note.blocks, pictures: vetted };
    const created = await createWritten(boardId, `${name}.${kind}`, () => write(document));
    return created.success && note.skipped ? { ...created, skipped: note.skipped } : created;
  }

  async function importPath(boardId: ProjectId, name: string, path: string): Promise<Created | OfficeFailure> {
    const status = await files.stat(path);
    if (!status.isFile() || !isSize(status.size)) return refusal('office_file_too_large');
    return create(boardId, name, path);
  }

  return {
    async importFile({ boardId, accept = 'document' }: LooseRecord): Answer<'office-files:import'> {
      if (!isBoardId(boardId) || !isPickKind(accept)) return invalid();
      const extensions = PICK_EXTENSIONS[accept];
      const { filters } = mainTexts(application.locale).office;
      const [path] = await dialogs.open({ filters: [{ name: filters[accept], extensions }] });
      if (!path) return refusal('cancelled');
      const extension = files.extname(path).slice(1).toLowerCase();
      if (!extensions.includes(extension)) return refusal('office_unsupported_file');
      return importPath(boardId, files.basename(path), path);
    },

    /** Takes the path of a file on this computer, because passing the bytes of a large one would block the process. */
    async importBytes({ boardId, name, bytes, path }: LooseRecord): Answer<'office-files:import-bytes'> {
      if (!isBoardId(boardId) || !isName(name)) return invalid();
      if (typeof path === 'string') return isChosenFile(path) ? importPath(boardId, name, path) : invalid();
      if (!(bytes instanceof Uint8Array)) return invalid();
      return isSize(bytes.length) ? create(boardId, name, bytes) : refusal('office_file_too_large');
    },

    create,

    createHwpx: (request: LooseRecord): Answer<'office-files:create-hwpx'> =>
      createFromNote(request, 'hwpx', [], async (document) => {
        const { writeHwpx } = await import('../../../../../server/shared/officeFormats/hwpxWrite.ts');
        return writeHwpx(document);
      }),

    createDocx: (request: LooseRecord): Answer<'office-files:create-docx'> =>
      createFromNote(request, 'docx', EMPTY_PAGE, async (document) => {
        const { writeDocx } = await import('../../../../../server/shared/officeFormats/docxWrite.ts');
        return writeDocx(document);
      }),
  };
}

function isBoardId(value: unknown): value is string {
  return typeof value === 'string' && OFFICE_BOARD_ID.test(value);
}

function isName(value: unknown): value is string {
  return typeof value === 'string' && value.length <= OFFICE_MAX_NAME;
}

function isPickKind(accept: unknown): accept is keyof typeof PICK_EXTENSIONS {
  return typeof accept === 'string' && Object.hasOwn(PICK_EXTENSIONS, accept);
}

function isSize(bytes: number): boolean {
  return bytes >= 1 && bytes <= MAX_OFFICE_FILE_BYTES;
}

function refusal(error: string): OfficeFailure {
  return { success: false, error };
}

const invalid = () => refusal('office_file_input_invalid');
