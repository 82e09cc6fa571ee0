/** Reads the text of a text element, which is either plain or consists of runs with their own styles. */
import { isRecord } from '../../records/looseValues.ts';
import { SLIDE_DRAFT_LIMITS, type SlideDraftRun } from './slideDraftFormat.ts';
import type { DraftFields } from './slideDraftReader.ts';

/**
 * `text` holds the whole text in both cases. With runs it is their texts joined together.
 */
interface TextContent {
  text: string;
  runs: SlideDraftRun[] | null;
}

/**
 * One object serves all refused texts, so it is frozen.
 */
const NOTHING: TextContent = Object.freeze({ text: '', runs: null });

export function readTextContent(fields: DraftFields): TextContent {
  // With both fields it is unclear which one counts, so neither is examined further. A field set
  // to null doesn't count as given.
  if (fields.has('text') && fields.has('runs')) {
    fields.problem('runs', 'text와 runs는 함께 쓸 수 없습니다(둘 중 하나)');
    return NOTHING;
  }
  // If both are missing, the plain text is read, which reports the missing content.
  const key = fields.has('runs') ? 'runs' : 'text';
  const content = key === 'runs' ? readRuns(fields) : readPlainText(fields);
  const { length } = content.text;
  // For runs the limit applies to the sum: three runs of 1500 characters exceed 4000, although
  // each of them alone would fit.
  if (length > SLIDE_DRAFT_LIMITS.textChars) {
    fields.problem(key, `글은 ${SLIDE_DRAFT_LIMITS.textChars}자까지입니다(지금 ${length}자)`);
  }
  return content;
}

function readPlainText(fields: DraftFields): TextContent {
  const { text } = fields.record;
  // Trimming is only for the test. The text keeps its spaces and line breaks at both ends.
  if (typeof text === 'string' && text.trim()) return { text, runs: null };
  fields.problem('text', '글 내용(text)이 없습니다');
  return NOTHING;
}

function readRuns(fields: DraftFields): TextContent {
  const { runs: values } = fields.record;
  if (!Array.isArray(values) || values.length === 0) {
    fields.problem('runs', 'runs는 글 조각이 하나 이상인 배열이어야 합니다');
    return NOTHING;
  }
  if (values.length > SLIDE_DRAFT_LIMITS.textRuns) {
    fields.problem('runs', `글 조각은 ${SLIDE_DRAFT_LIMITS.textRuns}개까지입니다(지금 ${values.length}개)`);
    return NOTHING;
  }
  const runs = values.map((value: unknown, index) => {
    if (isRecord(value)) return readRun(fields.inner(`runs[${index}]`, value), index + 1);
    fields.problem(`runs[${index}]`, `${index + 1}번째 글 조각은 객체여야 합니다`);
    // An unusable run still takes its place in the list, so that the other runs are read and their
    // problems found.
    return { text: '' };
  });
  // Nothing is inserted between the runs, so a space between words must be part of one of them.
  const text = runs.map((run) => run.text).join('');
  // Single runs may be blank as long as the joined text isn't.
  if (!text.trim()) fields.problem('runs', '글 조각에 글이 없습니다');
  return { text, runs };
}

/** Returns only the properties that the run contains itself. */
function readRun(fields: DraftFields, position: number): SlideDraftRun {
  const { text } = fields.record;
  fields.refuseOtherKeys(['text', 'bold', 'italic', 'underline', 'color', 'size']);
  if (typeof text !== 'string') fields.problem('text', `${position}번째 글 조각에 글(text)이 없습니다`);
  const run: SlideDraftRun = { text: typeof text === 'string' ? text : '' };
  // An explicit false is kept, because it turns off a style that the run would otherwise inherit
  // from the element.
  for (const key of ['bold', 'italic', 'underline'] as const) if (fields.has(key)) run[key] = fields.flag(key, false);
  // The fallbacks for color and size are reached only with an invalid value, since a missing one
  // leaves the property out.
  if (fields.has('color')) run.color = fields.color('color', '#000000');
  if (fields.has('size')) run.size = fields.number('size', [8, 240], 32);
  return run;
}
