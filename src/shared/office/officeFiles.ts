/** The names and types of office files that projects can contain. */
import { cleanFileName } from '../files/fileNames.ts';
import { MAX_DOCUMENT_TITLE_LENGTH } from '../limits.ts';
import { cutText } from '../records/texts.ts';

export const OFFICE_FILE_KINDS = ['hwp', 'hwpx', 'docx', 'xlsx', 'pptx'] as const;
export type OfficeFileKind = (typeof OFFICE_FILE_KINDS)[number];

export const OFFICE_FILE_ID = /^office_[0-9a-f]{24}$/;
export const OFFICE_BOARD_ID = /^[A-Za-z0-9_-]{1,120}$/;
/** The maximum length of a name, title or other text from a window. */
export const OFFICE_MAX_NAME = 255;

const KIND_FROM_NAME = /\.(hwpx|hwp|docx|xlsx|pptx)$/i;
/** Older spreadsheets are converted to xlsx. */
const LEGACY_SHEET = /\.(xls|xlsm|ods|csv)$/i;

export function isOfficeFileId(value: unknown): value is string {
  return typeof value === 'string' && OFFICE_FILE_ID.test(value);
}

export function isOfficeFileKind(value: unknown): value is OfficeFileKind {
  return OFFICE_FILE_KINDS.some((kind) => kind === value);
}

/** Titles are also names of files. The result can be empty. */
export function cleanTitle(name: string): string {
  return cutText(cleanFileName(name), MAX_DOCUMENT_TITLE_LENGTH);
}

export function safeTitle(name: string): string {
  return cleanTitle(name) || 'document';
}

export function officeKindOfName(name: string): OfficeFileKind | null {
  const kind = KIND_FROM_NAME.exec(name)?.[1]?.toLowerCase();
  return isOfficeFileKind(kind) ? kind : null;
}

export const titleOfOfficeName = (name: string): string => safeTitle(name.replace(KIND_FROM_NAME, ''));
export const titleOfLegacySheet = (name: string): string => safeTitle(name.replace(LEGACY_SHEET, ''));
