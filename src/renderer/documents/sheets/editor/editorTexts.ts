/** The texts of the spreadsheet editor, with a few corrections. */
import { type ILanguagePack, merge } from '@univerjs/presets';

export type EditorLanguage = 'ko' | 'en';

const TEXTS = {
  ko: () =>
    Promise.all([
      import('@univerjs/preset-sheets-core/locales/ko-KR'),
      import('@univerjs/preset-sheets-conditional-formatting/locales/ko-KR'),
      import('@univerjs/preset-sheets-find-replace/locales/ko-KR'),
      import('@univerjs/preset-sheets-sort/locales/ko-KR'),
    ]),
  en: () =>
    Promise.all([
      import('@univerjs/preset-sheets-core/locales/en-US'),
      import('@univerjs/preset-sheets-conditional-formatting/locales/en-US'),
      import('@univerjs/preset-sheets-find-replace/locales/en-US'),
      import('@univerjs/preset-sheets-sort/locales/en-US'),
    ]),
};

const CORRECTIONS = {
  ko: {
    'sheets-ui': {
      rightClick: {
        cut: '잘라내기',
        copySpecial: '골라서 복사',
        pasteSpecial: '골라서 붙여넣기',
        pasteBesidesBorder: '테두리 빼고 붙여넣기',
        clearSelection: '지우기',
        clearContent: '내용 지우기',
        clearFormat: '서식 지우기',
        clearAll: '모두 지우기',
        // The texts before and after the number of rows.
        insertRowsAbove: '위에',
        insertRowsAboveSuffix: '행 삽입',
        insertRowsAfter: '아래에',
        insertRowsAfterSuffix: '행 삽입',
        insertColsLeft: '왼쪽에',
        insertColsLeftSuffix: '열 삽입',
        insertColsRight: '오른쪽에',
        insertColsRightSuffix: '열 삽입',
      },
    },
    'sheets-sort-ui': {
      error: { 'formula-array': '정렬하면 결과가 달라지는 수식이 있습니다. 합계를 빼고 품목만 선택하세요.' },
    },
  },
  en: {
    'sheets-sort-ui': {
      error: {
        'formula-array': 'Sorting would change the result of a formula. Select only the items, without totals.',
      },
    },
  },
};

/** The editor looks for the name of its toolbar in its texts, but has none for it. */
export async function loadTexts(language: EditorLanguage, toolbar: string): Promise<ILanguagePack> {
  const files = await TEXTS[language]();
  return merge({}, ...files.map((file) => file.default), CORRECTIONS[language], { ribbon: { start: toolbar } });
}
