import { expect, test } from 'vitest';
import { calculateFormulas } from './calculateFormulas.ts';

async function calculated(row: object, facts = {}) {
  const sheet = { id: 's', name: 's', rowCount: 9, columnCount: 20, cellData: { 0: { ...row } } };
  const { sheets } = await calculateFormulas({ id: 'w', sheetOrder: ['s'], sheets: { s: sheet }, ...facts });
  return Object.values(sheets.s?.cellData?.[0] ?? {});
}

test('replaces outdated results, but keeps those of unknown functions', async () => {
  const cells = await calculated([
    { v: 5, t: 2 },
    { f: '=A1*2', si: 'double', v: 4, t: 2 },
    { si: 'double', v: 8, t: 2 },
    { f: '=OTHERPROGRAM(A1)', v: 7, t: 2 },
  ]);
  expect(cells.map((cell) => cell?.v)).toEqual([5, 10, 20, 7]);
});

test('shows a date plus a number as a date, and the difference of two dates as a number', async () => {
  const formulas = ['=A1+30', '=7+A1', '=A1-7', '=B1-A1', '=B1*2'];
  const cells = await calculated([{ v: 46_385, t: 2, s: 'date' }, ...formulas.map((f) => ({ f, s: 'bold' }))], {
    styles: { date: { n: { pattern: 'yyyy-mm-dd' } }, bold: { bl: 1 } },
  });
  const date = { bl: 1, n: { pattern: 'yyyy-mm-dd' } };
  expect(cells.slice(1).map((cell) => [cell?.v, cell?.s])).toEqual([
    [46_415, date],
    [46_392, date],
    [46_378, date],
    [30, 'bold'],
    [92_830, 'bold'],
  ]);
});

test('shows calculated days as dates, and added times as hours', async () => {
  const results = {
    '=EOMONTH(A1,1)': [46_418, 'yyyy. m. d.'],
    '=WORKDAY(A1,5)': [46_392, 'yyyy. m. d.'],
    '=WORKDAY.INTL(A1,5,1,A1+1)': [46_393, 'yyyy. m. d.'],
    '=EOMONTH("2026-12-29",0)': [46_387, 'yyyy-mm-dd'],
    '=B1+B1': [1.5, '[h]:mm'],
    '=B1-B1/2': [0.375, 'h:mm'],
    '=B1-C1': [0.25, '[h]:mm'],
    '=C1-B1': [-0.25, undefined],
    '=SUM(B1:C1)': [1.25, '[h]:mm'],
    '=A1+B1': [46_385.75, 'yyyy. m. d.'],
    '=AVERAGE(B1:C1)': [0.625, 'h:mm'],
    '=LARGE(A1:A1,1)': [46_385, 'yyyy. m. d.'],
  };
  const cells = await calculated(
    [
      { v: 46_385, s: 'day' },
      { v: 0.75, s: 'time' },
      { v: 0.5, s: 'time' },
      ...Object.keys(results).map((f) => ({ f })),
    ],
    { styles: { day: { n: { pattern: 'yyyy. m. d.' } }, time: { n: { pattern: 'h:mm' } } } },
  );
  const shown = cells
    .slice(3)
    .map((cell) => [cell?.v, (cell?.s as { n?: { pattern: string } } | undefined)?.n?.pattern]);
  expect(shown).toEqual(Object.values(results));
});

test('shows payments in won if the sheet was edited in English', async () => {
  const [payment] = await calculated([{ f: '=PMT(0.01,12,-1000000)' }], { locale: 'enUS' });
  expect(JSON.stringify(payment?.s)).toContain('₩');
});

test('writes amounts in Korean words', async () => {
  const cells = await calculated([
    { f: '="일금 "&NUMBERSTRING(13501005,1)&"원정"' },
    { f: '=NUMBERSTRING(0,1)' },
    { f: '=NUMBERSTRING(2026,3)' },
    { f: '=NUMBERSTRING(123456789,2)' },
    { f: '=NUMBERSTRING(100010005,2)' },
    { f: '=TEXT(13501005,"[DBNum4]G/표준")&"원정"' },
  ]);
  expect(cells.map((cell) => cell?.v)).toEqual([
    '일금 일천삼백오십만일천오원정',
    '영',
    '이영이육',
    '壹億貳阡參百四拾伍萬六阡七百八拾九',
    '壹億壹萬伍',
    '일천삼백오십만일천오원정',
  ]);
});

test.each(['https://example.com', '#A20'])('returns the text and address of a link to %s', async (url) => {
  const [link] = await calculated([{ f: `=HYPERLINK("${url}","Oak")` }]);
  expect(link?.p).toMatchObject({ body: { dataStream: 'Oak\r\n', customRanges: [{ properties: { url } }] } });
});
