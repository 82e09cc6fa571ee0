import type { ILanguagePack } from '@univerjs/presets';
import { recordOf } from '../../../../shared/records/looseValues.ts';

const KOREAN_MENU_TEXTS = {
  // The editor's own text means that only the borders are pasted.
  pasteBesidesBorder: '테두리 빼고 붙여넣기',
  // The texts before and after the number of rows. The editor repeats itself in Korean: "위에 행 삽입 1 행 위".
  insertRowsAbove: '위에',
  insertRowsAboveSuffix: '행 삽입',
  insertRowsAfter: '아래에',
  insertRowsAfterSuffix: '행 삽입',
  insertColsLeft: '왼쪽에',
  insertColsLeftSuffix: '열 삽입',
  insertColsRight: '오른쪽에',
  insertColsRightSuffix: '열 삽입',
};

/** The editor's own text leaves out which character is forbidden at the start and the end. */
const KOREAN_NAME_ERROR =
  "이름은 31자까지 쓸 수 있고, 작은따옴표(')로 시작하거나 끝날 수 없어요. [ ] : \\ ? * / 는 쓸 수 없어요.";

/** The editor's own messages, such as "Across a merged cell", don't say what to do. */
export function explainMergedCells(texts: ILanguagePack, explanation: string): ILanguagePack {
  const changed = structuredClone(texts);
  const { info } = recordOf(changed.sheets);
  const { paste } = recordOf(recordOf(changed['sheets-ui']).clipboard);
  Object.assign(recordOf(info), { acrossMergedCell: explanation, partOfCell: explanation });
  Object.assign(recordOf(paste), { overlappingMergedCells: explanation });
  return changed;
}

export function correctKoreanTexts(texts: ILanguagePack): ILanguagePack {
  const menus = recordOf(texts['sheets-ui']);
  const corrected = {
    ...menus,
    rightClick: { ...recordOf(menus.rightClick), ...KOREAN_MENU_TEXTS },
    sheetConfig: { ...recordOf(menus.sheetConfig), sheetNameSpecCharError: KOREAN_NAME_ERROR },
  };
  return { ...texts, 'sheets-ui': corrected };
}
