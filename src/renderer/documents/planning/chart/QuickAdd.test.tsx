// @vitest-environment jsdom
import { act } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { normalizePlanningTask } from '../../../../shared/pages/planning/planningTask.ts';
import { i18n } from '../../../locales/index.ts';
import { openTestScreen } from '../../../ui/testScreen.ts';
import { QuickAdd } from './QuickAdd.tsx';
import { namesWithoutDate, readTasks, searchStartFor } from './readTasks.ts';

test.each([
  ['Tiles\r\n\r\n  Paint\t3 days \n', [[[{ name: 'Old Tiles' }, { name: 'Paint', days: 3 }]]]],
  [
    'Tiles\t2027-02-27\t2027. 3. 1.\nPaint\t2027/3/2\nDoors\t2027-02-24\t2027-02-22\nLamps\t2027-02-31\n',
    [
      [
        [
          { name: 'Old Tiles', start: '2027-02-27', days: 3 },
          { name: 'Paint', start: '2027-03-02', days: 1 },
          { name: 'Doors 2027-02-24 2027-02-22' },
          { name: 'Lamps 2027-02-31' },
        ],
      ],
    ],
  ],
  [
    'Balance\t2027-03-02\t2000\nShelf\t2027-03-02\t2.4\nDoors\t2027-03-01\t2027-03-05\t4.6',
    [
      [
        [
          { name: 'Old Balance 2000', start: '2027-03-02', days: 1 },
          { name: 'Shelf 2.4', start: '2027-03-02', days: 1 },
          { name: 'Doors 4.6', start: '2027-03-01', days: 5 },
        ],
      ],
    ],
  ],
  ['Tiles\t2027-02-22\t2027-02-22\r\n', [[[{ name: 'Old Tiles', start: '2027-02-22', days: 1 }]]]],
  [
    'Tiles\t2027-03-02\t2027-03-06\t5일\nPaint\t7\t2027-03-08\t2027-03-12\tKitchen\nDoors\t2027-03-15\t3\tKitchen\nLamps\t2027-03-18\t\t2 days',
    [
      [
        [
          { name: 'Old Tiles', start: '2027-03-02', days: 5 },
          { name: 'Paint 7 Kitchen', start: '2027-03-08', days: 5 },
          { name: 'Doors Kitchen', start: '2027-03-15', days: 3 },
          { name: 'Lamps', start: '2027-03-18', days: 2 },
        ],
      ],
    ],
  ],
  [
    '1-1\tTiles\tKim\t3월 2일\t3월 8일 (월)\n2\tPaint\t27.03.02 (화)\t2027년 3월 8일\n3\tDoors\t12/30 ~ 1/5\nTaps\t1.11(월)\t1.13(수)\n4\tLamps\t3.2',
    [
      [
        [
          { name: 'Old 1-1 Tiles Kim', start: '2027-03-02', days: 7 },
          { name: 'Paint', start: '2027-03-02', days: 7 },
          { name: 'Doors', start: '2026-12-30', days: 7 },
          { name: 'Taps', start: '2027-01-11', days: 3 },
          { name: '4 Lamps 3.2' },
        ],
      ],
    ],
  ],
  [
    'Tiles\t12\t㎡\t3/2\n3/2\t3/8\tPaint\nDoors\t1-2\t3/2\t3/8\nPlan\t3/2\t3/8\t3/4\t3/9',
    [
      [
        [
          { name: 'Old Tiles 12 ㎡', start: '2027-03-02', days: 1 },
          { name: 'Paint', start: '2027-03-02', days: 7 },
          { name: 'Doors 1-2', start: '2027-03-02', days: 7 },
          { name: 'Plan 3/2 3/8 3/4 3/9' },
        ],
      ],
    ],
  ],
  [
    '공종\t담당자\t시작일\t종료일\t인원\nTiles\tKim\t3/2\t3/8\t12\nPaint\t\t3/2\t3/8\t5\nDoors\tLee\t\t\t',
    [
      [
        [
          { name: 'Tiles 12', start: '2027-03-02', days: 7, assignee: 'Kim' },
          { name: 'Paint', start: '2027-03-02', days: 7 },
          { name: 'Doors', assignee: 'Lee' },
        ],
      ],
    ],
  ],
  ['공종\t담당자\nTiles\tKim', [[[{ name: 'Tiles', assignee: 'Kim' }]]]],
  ['No.\t공종\t기간\n1\tTiles\t3/2~3/8', [[[{ name: 'Tiles', start: '2027-03-02', days: 7 }]]]],
  ['공종\t위치\nTiles\tKitchen', [[[{ name: 'Tiles Kitchen' }]]], ''],
  ['공종\t위치\n', [], ''],
  [
    'Schedule\nTask\tStart\tEnd\tDays (d)\nTiles\t3/2\t3/8\t7',
    [[[{ name: 'Old Schedule' }, { name: 'Tiles', start: '2027-03-02', days: 7 }]]],
  ],
  [
    'Tiles\tJun\t3/2\t3/8\nJun\t3/9\nPaint\tAnn\t3/9',
    [
      [
        [
          { name: 'Old Tiles', start: '2027-03-02', days: 7, assignee: 'Jun' },
          { name: 'Jun', start: '2027-03-09', days: 1 },
          { name: 'Paint', start: '2027-03-09', days: 1, assignee: 'Ann' },
        ],
      ],
    ],
  ],
  ['착공\tKitchen\n철거', [[[{ name: '착공 Kitchen' }, { name: '철거' }]]], ''],
  ['착공\n철거', [[[{ name: '착공' }, { name: '철거' }]]], ''],
  ['착공\t3/2\n철거', [[[{ name: '착공', start: '2027-03-02', days: 1 }, { name: '철거' }]]], ''],
  [
    [
      '철거 1/4~1/6',
      '- 1/8 - 1/9 전기 배선',
      '1/7-1/8: 설비',
      '욕실 2 타일(1/11(월)~1/13(수))',
      '목공 2027-01-14 ~ 2027-01-20 (7일)',
      '3월 2일 (화) ~ 3월 5일 (금) 도장 2회 (주방)',
      '마감 1월 29일 (오전)',
      '필름 1/25 1/26',
      '석고보드 9.5 (T)',
      '1월 4일 ~ 6일 청소',
      '3/4 합판 5겹 1/2',
      '101동 1-2 도배',
    ].join('\n'),
    [
      [
        [
          { name: '철거', start: '2027-01-04', days: 3 },
          { name: '전기 배선', start: '2027-01-08', days: 2 },
          { name: '설비', start: '2027-01-07', days: 2 },
          { name: '욕실 2 타일', start: '2027-01-11', days: 3 },
          { name: '목공', start: '2027-01-14', days: 7 },
          { name: '도장 2회 (주방)', start: '2027-03-02', days: 4 },
          { name: '마감 (오전)', start: '2027-01-29', days: 1 },
          { name: '필름', start: '2027-01-25', days: 2 },
          { name: '석고보드 9.5 (T)' },
          { name: '청소', start: '2027-01-04', days: 3 },
          { name: '3/4 합판 5겹 1/2' },
          { name: '101동 1-2 도배' },
        ],
      ],
    ],
    '',
  ],
  ['Tiles\t3/2\t~\t3/8', [[[{ name: 'Tiles', start: '2027-03-02', days: 7 }]]], ''],
  [
    '공종\t일수\t시작\t종료\n철거\t3\t1/4\t1/6\n설비\t2일\t1/7\t\n목공\t7\t\t\n합계\t12\t\t',
    [
      [
        [
          { name: '철거', start: '2027-01-04', days: 3 },
          { name: '설비', start: '2027-01-07', days: 2 },
          { name: '목공', days: 7 },
        ],
      ],
    ],
    '',
  ],
  [
    [
      '보양 1일',
      '목공: 7일',
      '욕실 방수 2회 (3 days)',
      '도장 2주',
      '필름\t2일\t3일 뒤 검수',
      '타일 1/18 4일',
      '거실 렌더링 3D',
      '욕실 2',
      '청소 1월 4일 ~ 6일',
      '준공 1월 29일',
      '7일',
    ].join('\n'),
    [
      [
        [
          { name: '보양', days: 1 },
          { name: '목공', days: 7 },
          { name: '욕실 방수 2회', days: 3 },
          { name: '도장', days: 14 },
          { name: '필름 3일 뒤 검수', days: 2 },
          { name: '타일', start: '2027-01-18', days: 4 },
          { name: '거실 렌더링 3D' },
          { name: '욕실 2' },
          { name: '청소', start: '2027-01-04', days: 3 },
          { name: '준공', start: '2027-01-29', days: 1 },
          { name: '7일' },
        ],
      ],
    ],
    '',
  ],
  [
    [
      '목공 1/14~20',
      '타일 1월 21일~23일',
      '조명 1/21(목)-23일',
      '도배 1.25~1.26',
      '가구 12.30 ～ 1.2(토)',
      '1/27–28 필름',
      '설비 2027-01-14 ~ 01-15 (2일)',
      '청소 1/29~미정',
      '도장 1/20~14',
      '유리 1.2',
    ].join('\n'),
    [
      [
        [
          { name: '목공', start: '2027-01-14', days: 7 },
          { name: '타일', start: '2027-01-21', days: 3 },
          { name: '조명', start: '2027-01-21', days: 3 },
          { name: '도배', start: '2027-01-25', days: 2 },
          { name: '가구', start: '2026-12-30', days: 4 },
          { name: '필름', start: '2027-01-27', days: 2 },
          { name: '설비', start: '2027-01-14', days: 2 },
          { name: '청소 1/29~미정' },
          { name: '도장 1/20~14' },
          { name: '유리 1.2' },
        ],
      ],
    ],
    '',
  ],
  // Beside other tasks, these are dates.
  [
    '철거 1/4\n목공 1/6',
    [
      [
        [
          { name: '철거', start: '2027-01-04', days: 1 },
          { name: '목공', start: '2027-01-06', days: 1 },
        ],
      ],
    ],
    '',
  ],
  ['공종\t기간\n목공\t2/8~12', [[[{ name: '목공', start: '2027-02-08', days: 5 }]]], ''],
  [
    [
      '1/14 목 샷시',
      '1/21,22 타일',
      '29일 조명설치',
      '2/10,11 도배',
      '2월 3일부터 5일까지 마루',
      '3일(수) 조명',
      '필름 2월 1일부터 3일간',
      '2월 26일(금) 도장 2일',
      '2일~4일 가구',
      '03.08(월) ~ 03.09(화) 청소',
      '3일 뒤 검수',
      '1/21, 25 줄눈',
      '3/8까지 준공',
    ].join('\n'),
    [
      [
        [
          { name: '샷시', start: '2027-01-14', days: 1 },
          { name: '타일', start: '2027-01-21', days: 2 },
          { name: '조명설치', start: '2027-01-29', days: 1 },
          { name: '도배', start: '2027-02-10', days: 2 },
          { name: '마루', start: '2027-02-03', days: 3 },
          { name: '조명', start: '2027-02-03', days: 1 },
          { name: '필름', start: '2027-02-01', days: 3 },
          { name: '도장', start: '2027-02-26', days: 2 },
          { name: '가구', start: '2027-03-02', days: 3 },
          { name: '청소', start: '2027-03-08', days: 2 },
          { name: '3일 뒤 검수' },
          { name: '1/21, 25 줄눈' },
          { name: '3/8까지 준공' },
        ],
      ],
    ],
    '',
  ],
  [
    [
      'Task\tStart\tEnd',
      'Tiles\t3/15/2027\t3/17/2027',
      'Paint\tMar 4\tMar 8, 2027',
      'Doors\t4-Mar\t8-Mar-27',
      'Lamps\t4 March 2027\tMonday, March 8, 2027',
      'Taps\t4 Mar 2028 – 8 Mar 2028',
      'Mar 4 samples\t3/2',
    ].join('\n'),
    [
      [
        [
          { name: 'Tiles', start: '2027-03-15', days: 3 },
          { name: 'Paint', start: '2027-03-04', days: 5 },
          { name: 'Doors', start: '2027-03-04', days: 5 },
          { name: 'Lamps', start: '2027-03-04', days: 5 },
          { name: 'Taps', start: '2028-03-04', days: 5 },
          { name: 'Mar 4 samples', start: '2028-03-02', days: 1 },
        ],
      ],
    ],
    '',
  ],
  [
    '공종\t시작일\t종료 날짜\n철거\t1-4\t1-6\n설비 1-2\t01-07(목)\t1.8\n전기\t1-32\t\n도장\t27. 1. 11.\t27-1-12',
    [
      [
        [
          { name: '철거', start: '2027-01-04', days: 3 },
          { name: '설비 1-2', start: '2027-01-07', days: 2 },
          { name: '전기 1/32' },
          { name: '도장', start: '2027-01-11', days: 2 },
        ],
      ],
    ],
    '',
  ],
  [
    '공종\t"시작\n날짜"\t종료일\r\n"목공\n(천장, 가벽)"\t1/7\t1/15\r\n"12"" 타일\r\n욕실"\t1/18\t1/20',
    [
      [
        [
          { name: '목공 (천장, 가벽)', start: '2027-01-07', days: 9 },
          { name: '12" 타일 욕실', start: '2027-01-18', days: 3 },
        ],
      ],
    ],
    '',
  ],
  ['날짜\t공정\n1-4\t철거', [[[{ name: '철거', start: '2027-01-04', days: 1 }]]], ''],
  [
    '"1/4 철거\n1/5 설비"',
    [
      [
        [
          { name: '철거', start: '2027-01-04', days: 1 },
          { name: '설비', start: '2027-01-05', days: 1 },
        ],
      ],
    ],
    '',
  ],
  ['날짜\t공정\n8-9일\t철거', [[[{ name: '8-9일 철거' }]]], ''],
  ['일자\t내용\n1/4\t철거', [[[{ name: '철거', start: '2027-01-04', days: 1 }]]], ''],
  [
    '작업 이름\t기간\t시작 날짜\t완료 날짜\t선행 작업\t자원 이름\n철거\t3 일\t27-01-04 (월)\t27-01-06 (수)\t\tKim\n설비\t2 일\t27-01-07 (목)\t27-01-08 (금)\t1\tLee',
    [
      [
        [
          { name: '철거', start: '2027-01-04', days: 3, assignee: 'Kim' },
          { name: '설비', start: '2027-01-07', days: 2, assignee: 'Lee' },
        ],
      ],
    ],
    '',
  ],
  ['Tiles\n', []],
])('adds a task for each pasted line, but not for a single name', async (pasted, expected, text = 'Old ') => {
  const { field, onAdd, close } = await openField(text);
  field.setSelectionRange(text.length, text.length);
  const clipboardData = { getData: () => pasted };
  await act(async () => field.dispatchEvent(Object.assign(new Event('paste', { bubbles: true }), { clipboardData })));
  expect(onAdd.mock.calls).toEqual(expected);
  close();
});

test.each([
  ['가구 설치 2/1~2/2', { name: '가구 설치', start: '2027-02-01', days: 2 }],
  ['1/29 준공청소', { name: '준공청소', start: '2027-01-29', days: 1 }],
  ['1/2 철거', { name: '철거', start: '2027-01-02', days: 1 }],
  ['준공 검사 3/15', { name: '준공 검사', start: '2027-03-15', days: 1 }],
  ['입주 청소, 2/8', { name: '입주 청소', start: '2027-02-08', days: 1 }],
  ['타일 2.3~2.7', { name: '타일', start: '2027-02-03', days: 5 }],
  ['층고 2.3~2.7', { name: '층고 2.3~2.7' }],
  ['Phase (1/2)', { name: 'Phase (1/2)' }],
  ['Phase 1/2 1/20~1/25', { name: 'Phase 1/2', start: '2027-01-20', days: 6 }],
  ['Design phase 3/15', { name: 'Design phase', start: '2027-03-15', days: 1 }],
  ['입면도 1/50', { name: '입면도 1/50' }],
  ['타일 (욕실 2곳) 1/25~1/28', { name: '타일 (욕실 2곳)', start: '2027-01-25', days: 4 }],
  ['타일 (2곳) 1/25', { name: '타일 (2곳)', start: '2027-01-25', days: 1 }],
  ['타일 1/25 (욕실) (3일)', { name: '타일 (욕실)', start: '2027-01-25', days: 3 }],
  ['철거 1/4(월)', { name: '철거', start: '2027-01-04', days: 1 }],
  // Without a line before, this can also be a duration.
  ['3일 양생', { name: '3일 양생' }],
  ['도장 1/14(오전)~15(오후)', { name: '도장 (오전) (오후)', start: '2027-01-14', days: 2 }],
  ['철거 (1/14~1/16, 3일)', { name: '철거', start: '2027-01-14', days: 3 }],
  ['타일 (욕실, 3일)', { name: '타일 (욕실)', days: 3 }],
  ['목공 1/12~1/20 김목수', { name: '목공 김목수', start: '2027-01-12', days: 9 }],
  ['목공 (1월 12일 ~ 20일) 김목수', { name: '목공 김목수', start: '2027-01-12', days: 9 }],
  ['목공 1/12(화)부터 1/20까지 2명 김목수', { name: '목공 2명 김목수', start: '2027-01-12', days: 9 }],
  ['목공 1월 12일 김목수', { name: '목공 김목수', start: '2027-01-12', days: 1 }],
  ['목공 5일 김반장', { name: '목공 5일 김반장', days: 5 }],
  ['목공 5일 뒤 검수', { name: '목공 5일 뒤 검수' }],
  ['목공 5일 전기팀', { name: '목공 5일 전기팀', days: 5 }],
  ['철거 2월 30일 김반장', { name: '철거 2월 30일 김반장' }],
  ['철거 1/4~1/6 목공 1/7~1/9 김반장', { name: '철거 1/4~1/6 목공 1/7~1/9 김반장' }],
  ['A동 1/21 도장', { name: 'A동 도장', start: '2027-01-21', days: 1 }],
  ['거실 층고 2.3~2.7 확인', { name: '거실 층고 2.3~2.7 확인' }],
  ['욕실 타일 300~600 교체', { name: '욕실 타일 300~600 교체' }],
  ['오픈 D-7일', { name: '오픈 D-7일' }],
  ['유리 5.5-8', { name: '유리 5.5-8' }],
  [' 합계 ', { name: '합계' }],
  ['Handover Feb 26', { name: 'Handover', start: '2027-02-26', days: 1 }],
  ['Painting from Feb 10 for 3 days', { name: 'Painting', start: '2027-02-10', days: 3 }],
  ['Feb 10-12: tiles', { name: 'tiles', start: '2027-02-10', days: 3 }],
  ['Tiles Dec 30-Jan 5', { name: 'Tiles', start: '2026-12-30', days: 7 }],
  ['Demolition 28 Feb-12 Mar', { name: 'Demolition', start: '2027-02-28', days: 13 }],
  ['Paint March 8th to 12th, 2028', { name: 'Paint', start: '2028-03-08', days: 5 }],
  ['Doors Mar 8 – Mar 12, 2028', { name: 'Doors', start: '2028-03-08', days: 5 }],
  ['Bedroom 2 Mar 8', { name: 'Bedroom 2', start: '2027-03-08', days: 1 }],
  ['Lamps 4 Mar 3 days', { name: 'Lamps', start: '2027-03-04', days: 3 }],
  ['Taps, Mar 4, 3 days', { name: 'Taps', start: '2027-03-04', days: 3 }],
  ['Mon 3/8 inspection', { name: 'inspection', start: '2027-03-08', days: 1 }],
  ['Paint from 3/2 to 3/5', { name: 'Paint', start: '2027-03-02', days: 4 }],
  ['Tiles with Jun 3 days', { name: 'Tiles with Jun', days: 3 }],
  ['Handover by Feb 26', { name: 'Handover by Feb 26' }],
])('reads the dates in the typed text "%s"', async (text, task) => {
  const { field, onAdd, close } = await openField(text);
  await act(async () => field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true })));
  expect(onAdd.mock.calls).toEqual([[[task]]]);
  close();
});

test.each([
  ['철거 1/4\n목공 A\n전기 1/32 박기사', ['목공 A', '전기 1/32 박기사']],
  ['전기 1/32 박기사\n목공', ['전기 1/32 박기사']],
  ['목공 5일 김반장\n철거', []],
  ['Doors Feb 30', ['Doors Feb 30']],
])('names the tasks of "%s" whose dates may be missing', (text, names) => {
  expect(namesWithoutDate(readTasks(text, new Set()))).toEqual(names);
});

test.each([
  ['2027-01-01', [], '7/20 Cleaning\n12/1 Handover', ['2027-07-20', '2027-12-01']],
  ['2027-01-01', [], '12/14 Plan', ['2026-12-14']],
  ['2027-01-01', [], '1/4~8/31 Works\nPaint\t1/4\t8/31', ['2027-01-04', '2027-01-04']],
  ['2027-01-01', ['2027-01-04', '2027-08-27'], '9월 1일 Handover', ['2027-09-01']],
  ['2027-02-15', ['2026-09-01', '2027-03-20'], '9/10 Demolition', ['2026-09-10']],
  ['2027-01-01', ['2028-03-01', '2028-08-20'], '4/1 Tiles', ['2028-04-01']],
  ['2027-06-15', ['2027-04-20', '2027-07-30'], '4/10 Contract', ['2027-04-10']],
  ['2027-06-15', [], '3/2 Demolition\n5/20 Tiles', ['2027-03-02', '2027-05-20']],
  ['2027-03-04', [], '5/20 Handover\n3/10 Demolition', ['2027-05-20', '2027-03-10']],
  // The schedule of an earlier project is reused.
  ['2027-01-01', ['2026-01-05', '2026-02-20'], '1/14 Tiles', ['2027-01-14']],
])('on %s, beside the tasks on %j, reads the year of "%s" as in %j', (today, days, text, starts) => {
  vi.setSystemTime(today);
  const tasks = days.map((start) => normalizePlanningTask({ start, duration: 1 }));
  expect(readTasks(text, new Set(), searchStartFor(tasks)).map(({ start }) => start)).toEqual(starts);
});

test.each([
  ['철거 1월 11일~13일\n설비 14일\n목공 15일~22일\n타일 25일~29일', ['11+3', '14+1', '15+8', '25+5']],
  ['철거\t1월 11일\n설비\t14일\n전기\t14일\n목공\t15일~22일\n청소 25일', ['11+1', '14+1', '14+1', '15+8', '25+1']],
  // As dates, these would be months apart.
  ['날짜\t공정\n1/11\t철거\n12-14\t설비\n15-22\t목공', ['11+1', '12+3', '15+8']],
  ['날짜\t공정\n1-3\t철거\n4-6\t설비', ['+', '+']],
  ['날짜\t공정\n1-4\t철거\n1-6\t설비', ['04+1', '06+1']],
  ['"1/11 철거\n1/12 설비"\t"1/18 목공\n1/25 타일"\n1/29 청소', ['11+1', '12+1', '18+1', '25+1', '29+1']],
  ['공정\t마감\n목공\t9-12', ['+']],
  ['공정\t시작\t마감\n목공\t1-9\t1-12', ['09+4']],
  // These are durations.
  ['철거 1월 11일~13일\n설비 14일', ['11+3', '+14']],
  ['철거 1월 11일~13일\n설비 14일\n전기 2일\n목공 1월 29일', ['11+3', '+14', '+2', '29+1']],
  ['1/4 철거\n목공 10일\n2/1 타일', ['04+1', '+10', '01+1']],
  ['철거 1/11~1/13\n가구 제작 20일\n가구 설치 1/25', ['11+3', '+20', '25+1']],
  ['공정\t시작\t종료\n철거\t1-5\t1-9\n목공\t1-12\t1-15', ['05+5', '12+4']],
  ['설비 14일\n목공 1월 15일', ['+14', '15+1']],
])('reads the days and durations in "%s"', (text, expected) => {
  vi.setSystemTime('2027-01-04');
  const tasks = readTasks(text, new Set());
  expect(tasks.map(({ start = '', days }) => `${start.slice(8)}+${days ?? ''}`)).toEqual(expected);
});

test('reads short American dates in English, but not the numbers of a list', () => {
  i18n.language = 'en';
  onTestFinished(() => {
    i18n.language = 'ko';
  });
  expect(readTasks('1.2.10\tTiles\t3/4/27\t03/08/27', new Set())).toEqual([
    { name: '1.2.10 Tiles', start: '2027-03-04', days: 5 },
  ]);
});

async function openField(text: string) {
  vi.setSystemTime('2027-01-15');
  const onAdd = vi.fn();
  const { screen, close } = await openTestScreen(
    <QuickAdd
      text={text}
      onType={() => {}}
      onAdd={onAdd}
      assignees={new Set(['Jun'])}
      searchStart={searchStartFor([])}
      hint={undefined}
      hasFocus={false}
      onFocus={() => {}}
    />,
  );
  return { field: screen.querySelector('input') as HTMLInputElement, onAdd, close };
}
