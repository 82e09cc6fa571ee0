/** Validates a slide draft. Returns either the complete draft with default values, or a list of all problems. */
import { isRecord } from '../../records/looseValues.ts';
import type { NamedPagePreset } from '../pageSetup.ts';
import { type DraftContext, readElement } from './slideDraftElements.ts';
import {
  type NormalizedSlideDraft,
  SLIDE_DRAFT_FONTS,
  SLIDE_DRAFT_FORMAT,
  SLIDE_DRAFT_LIMITS,
  SLIDE_DRAFT_PAGE_SIZES,
  type SlideDraftImage,
  type SlideDraftPage,
} from './slideDraftFormat.ts';
import {
  createDraftFields,
  DOCUMENT_LOCATION,
  type DraftFields,
  type DraftReport,
  type SlideDraftProblem,
} from './slideDraftReader.ts';

export interface SlideDraftOptions {
  /** The images of the board. If missing, all valid image ids are accepted. */
  knownAssetIds?: ReadonlySet<string> | readonly string[] | null;
}

/**
 * Only the successful case carries a draft, because a draft read from faulty input contains
 * fallbacks in place of the wrong values. In the other case `errors` has at least one entry.
 */
export type SlideDraftResult =
  { ok: true; draft: NormalizedSlideDraft } | { ok: false; errors: SlideDraftProblem[]; truncated: boolean };

export function parseSlideDraftText(text: string | null | undefined, options?: SlideDraftOptions): SlideDraftResult {
  let input: unknown;
  try {
    // A syntax error makes JSON.parse throw. It is turned into a single problem for the whole
    // document, so callers handle bad JSON like any other rejected draft.
    input = JSON.parse(text ?? '');
  } catch (error) {
    const reason = (error instanceof Error && error.message) || '읽을 수 없습니다';
    return rejectedDraft(`JSON 문법 오류 — ${reason}`);
  }
  return validateSlideDraft(input, options);
}

/**
 * Reading doesn't stop at the first problem. readDraft builds a complete draft, and the collected
 * problems then decide whether it is handed out or dropped.
 */
export function validateSlideDraft(input: unknown, { knownAssetIds }: SlideDraftOptions = {}): SlideDraftResult {
  if (!isRecord(input)) return rejectedDraft('초안은 JSON 객체여야 합니다');
  // All field readers created for this draft write to this one object.
  const report: DraftReport = { problems: [], truncated: false };
  const draft = readDraft(createDraftFields(input, report), assetIdSet(knownAssetIds));
  // This has to come after readDraft, since `truncated` is copied here and is set while the fields
  // are being read.
  const { problems: errors, truncated } = report;
  return errors.length === 0 ? { ok: true, draft } : { ok: false, errors, truncated };
}

/**
 * Returns one line per problem. The messages already name the page and element, so no location is
 * added here.
 */
export function formatSlideDraftErrors(result: SlideDraftResult | null | undefined): string {
  if (!result || result.ok) return '';
  const lines = result.errors.map(({ message }) => message);
  if (result.truncated) lines.push(`… 오류가 ${SLIDE_DRAFT_LIMITS.errors}개를 넘어 나머지는 생략했습니다`);
  return lines.join('\n');
}

export function slideDraftFontFamily(name: string): string {
  // The check for an own property keeps names such as "constructor" from finding something
  // inherited. Names that aren't in the list get the Pretendard stack.
  return Object.hasOwn(SLIDE_DRAFT_FONTS, name)
    ? SLIDE_DRAFT_FONTS[name as keyof typeof SLIDE_DRAFT_FONTS]
    : SLIDE_DRAFT_FONTS.Pretendard;
}

/**
 * For input that has no fields to read. The prefix is the one that problems outside of pages get
 * from the reader.
 */
function rejectedDraft(text: string): SlideDraftResult {
  return { ok: false, errors: [{ ...DOCUMENT_LOCATION, message: `문서: ${text}` }], truncated: false };
}

/**
 * The order of the calls is the order of the reported problems, and it also matters for the list
 * limit, since later problems are the ones left out.
 */
function readDraft(fields: DraftFields, knownAssetIds: ReadonlySet<string> | null): NormalizedSlideDraft {
  // A wrong format is reported, but reading goes on, so that the other problems appear in the same
  // answer.
  if (fields.record.format !== SLIDE_DRAFT_FORMAT) {
    fields.problem('format', `format은 "${SLIDE_DRAFT_FORMAT}"이어야 합니다`);
  }
  fields.refuseOtherKeys(['format', 'title', 'pageSetup', 'background', 'master', 'pages']);
  const pageSetup = readPageSetup(fields);
  // The size must be known before the pages are read, because the coordinates of elements are
  // checked against it.
  const pageSize = SLIDE_DRAFT_PAGE_SIZES[pageSetup];
  const title = fields.title('title', '새 슬라이드');
  const background = readBackground(fields);
  const master = readMaster(fields);
  // Entries that aren't objects are removed after all have been read, so the numbers in messages
  // match the input: if the first of two pages is unusable, problems of the other one still say
  // page 2.
  const pages = readPageList(fields)
    .map((page, index) => readPage(fields, page, index, { pageSize, knownAssetIds }))
    .filter((page) => page !== null);
  const images = pages.flatMap(imagesOf);
  // A Set keeps the order of insertion, so images a, b, a result in a, b. Images whose id was
  // invalid are left out; readImage has already reported them.
  const assetIds = [...new Set(images.map(({ assetId }) => assetId).filter(Boolean))];
  // This limit counts different images, so one image on three pages counts once.
  if (assetIds.length > SLIDE_DRAFT_LIMITS.imagesPerDocument) {
    fields.problem('pages', `문서 전체의 서로 다른 그림은 ${SLIDE_DRAFT_LIMITS.imagesPerDocument}개까지입니다`);
  }
  return { format: SLIDE_DRAFT_FORMAT, title, pageSetup, pageSize, background, master, pages, assetIds };
}

/** If the size is invalid, elements are checked against the default size. */
function readPageSetup(fields: DraftFields): NamedPagePreset {
  const names = Object.keys(SLIDE_DRAFT_PAGE_SIZES) as NamedPagePreset[];
  if (!fields.has('pageSetup')) return 'widescreen';
  // The comparison is exact, so "Square" is refused while "square" is accepted.
  const preset = names.find((name) => name === fields.record.pageSetup);
  if (!preset) fields.problem('pageSetup', `pageSetup은 ${names.join(', ')} 중 하나여야 합니다`);
  return preset ?? 'widescreen';
}

/**
 * Null if the background or its color is missing, and also if either was refused.
 */
function readBackground(fields: DraftFields): NormalizedSlideDraft['background'] {
  const background = innerFields(fields, 'background', ['color']);
  const color = background?.color('color', null);
  return color ? { preset: 'solid', color } : null;
}

function readMaster(fields: DraftFields): NormalizedSlideDraft['master'] {
  const master = innerFields(fields, 'master', ['documentTitle', 'pageNumber']);
  const documentTitle = master?.flag('documentTitle', false) ?? false;
  const given = master?.record.pageNumber ?? false;
  // One of the valid values is false, so the result of `find` must be compared with undefined. A
  // test for truthiness would refuse an explicit false.
  const pageNumber = ([false, 'number', 'number-total'] as const).find((known) => known === given);
  if (pageNumber === undefined) {
    master?.problem('pageNumber', 'pageNumber는 false, "number", "number-total" 중 하나여야 합니다');
  }
  return { documentTitle, pageNumber: pageNumber ?? false };
}

/**
 * Null means that there is nothing to read, either because the key is missing, which is allowed,
 * or because the value isn't an object, which is reported.
 */
function innerFields(fields: DraftFields, key: string, keys: readonly string[]): DraftFields | null {
  const value = fields.record[key];
  if (!fields.has(key)) return null;
  if (!isRecord(value)) {
    fields.problem(key, `${key}는 객체여야 합니다`);
    return null;
  }
  const inner = fields.inner(key, value);
  inner.refuseOtherKeys(keys);
  return inner;
}

function readPageList(fields: DraftFields): unknown[] {
  const { pages } = fields.record;
  if (!Array.isArray(pages) || pages.length === 0) {
    fields.problem('pages', '쪽(pages)이 한 장 이상 있어야 합니다');
    return [];
  }
  // With too many pages none of them is read, so the result is this one problem instead of a long
  // list from pages that have to be cut anyway.
  if (pages.length > SLIDE_DRAFT_LIMITS.pages) {
    fields.problem('pages', `쪽은 ${SLIDE_DRAFT_LIMITS.pages}장까지입니다(지금 ${pages.length}장)`);
    return [];
  }
  return pages;
}

function readPage(
  document: DraftFields,
  value: unknown,
  index: number,
  surroundings: DraftContext,
): SlideDraftPage | null {
  // The path counts from 0 and the message from 1: the second page is "pages[1]" in the path and
  // page 2 in the text.
  const key = `pages[${index}]`;
  const page = index + 1;
  if (!isRecord(value)) {
    document.problem(key, '쪽은 객체여야 합니다', { page });
    return null;
  }
  const fields = document.inner(key, value, { page });
  fields.refuseOtherKeys(['title', 'elements']);
  // Elements are read before the title of the page, so their problems are reported first.
  const elements = readElementList(fields)
    .map((element, position) => readElement(fields, element, position, surroundings))
    .filter((element) => element !== null);
  // Unlike the limit for the document, this counts image elements, so the same image placed twice
  // counts as two.
  const { length: count } = imagesOf({ elements });
  if (count > SLIDE_DRAFT_LIMITS.imagesPerPage) {
    fields.problem('elements', `한 쪽에 그림은 ${SLIDE_DRAFT_LIMITS.imagesPerPage}개까지입니다(지금 ${count}개)`);
  }
  return { title: fields.title('title', `Page ${page}`), elements };
}

/**
 * The return type depends on TypeScript inferring from the comparison that the remaining elements
 * are images.
 */
function imagesOf({ elements }: Pick<SlideDraftPage, 'elements'>): SlideDraftImage[] {
  return elements.filter((element) => element.kind === 'image');
}

/**
 * A page without elements is valid and stays empty, whereas a draft without pages is refused.
 */
function readElementList(fields: DraftFields): unknown[] {
  const { elements } = fields.record;
  if (!fields.has('elements')) return [];
  if (!Array.isArray(elements)) {
    fields.problem('elements', 'elements는 배열이어야 합니다');
    return [];
  }
  if (elements.length > SLIDE_DRAFT_LIMITS.elementsPerPage) {
    fields.problem(
      'elements',
      `한 쪽에 항목은 ${SLIDE_DRAFT_LIMITS.elementsPerPage}개까지입니다(지금 ${elements.length}개)`,
    );
    return [];
  }
  return elements;
}

/**
 * Ids are converted to lower case because readImage does the same before looking them up. Null
 * turns the check off, but an empty list doesn't: then no image is known and each one is reported.
 */
function assetIdSet(ids: SlideDraftOptions['knownAssetIds']): ReadonlySet<string> | null {
  const isList = Array.isArray(ids) || ids instanceof Set;
  return isList ? new Set([...ids].map((id) => String(id).toLowerCase())) : null;
}
