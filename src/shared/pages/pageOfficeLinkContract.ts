/** A block that links to a Hangul document of the board. The document itself isn't part of the page. */
import { recordOf, textOf } from '../records/looseValues.ts';
import { cutText } from '../records/texts.ts';

export const PAGE_OFFICE_LINK_TYPE = 'officeFileLink';
export const PAGE_OFFICE_LINK_NAME_MAX = 200;
export const PAGE_OFFICE_LINK_KINDS = Object.freeze(['hwp', 'hwpx'] as const);

export interface PageOfficeLinkProps {
  fileId: string;
  name: string;
  kind: (typeof PAGE_OFFICE_LINK_KINDS)[number];
}

const OFFICE_FILE_ID = /^office_[0-9a-f]{24}$/;

export function isPageOfficeLinkFileId(value: unknown): value is string {
  return typeof value === 'string' && OFFICE_FILE_ID.test(value);
}

/** Returns null if the link contains no valid file id. */
export function normalizePageOfficeLinkProps(props: unknown): PageOfficeLinkProps | null {
  const { fileId, name, kind } = recordOf(props);
  if (!isPageOfficeLinkFileId(fileId)) return null;
  return {
    fileId,
    name: cutText(textOf(name), PAGE_OFFICE_LINK_NAME_MAX).trim(),
    kind: PAGE_OFFICE_LINK_KINDS.find((known) => known === kind) ?? 'hwpx',
  };
}
