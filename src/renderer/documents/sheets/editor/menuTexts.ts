import type { ILanguagePack } from '@univerjs/presets';
import { recordOf } from '../../../../shared/records/looseValues.ts';

/** The texts before and after the number of rows. The editor repeats itself in Korean: "위에 행 삽입 1 행 위". */
const KOREAN_INSERT_TEXTS = {
  insertRowsAbove: '위에',
  insertRowsAboveSuffix: '행 삽입',
  insertRowsAfter: '아래에',
  insertRowsAfterSuffix: '행 삽입',
  insertColsLeft: '왼쪽에',
  insertColsLeftSuffix: '열 삽입',
  insertColsRight: '오른쪽에',
  insertColsRightSuffix: '열 삽입',
};

export function shortenInsertTexts(texts: ILanguagePack): ILanguagePack {
  const menus = recordOf(texts['sheets-ui']);
  return { ...texts, 'sheets-ui': { ...menus, rightClick: { ...recordOf(menus.rightClick), ...KOREAN_INSERT_TEXTS } } };
}
