import { expect, test } from 'vitest';
import { promptContent } from './promptContent.ts';

const ALL = { wait: 'Wait and try again', force: 'Close anyway', restart: 'Close and reopen' };
const SAVE_PENDING = 'The save check has not finished yet';

test.each([
  ['', { language: 'en', theme: 'dark', title: SAVE_PENDING, team: null, labels: ALL, primary: 'wait' }],
  ['locale=KO-KR&theme=light', { language: 'ko', theme: 'light', title: '저장 확인이 아직 끝나지 않았어요' }],
  ['situation=accountChanged', { title: 'The account changed' }],
  ['situation=constructor', { title: SAVE_PENDING }],
  ['retry=0', { labels: { force: ALL.force, restart: ALL.restart }, primary: 'force' }],
  [
    'mode=failed&retry=0&detail=crashed',
    {
      title: 'The screen could not be reloaded (crashed)',
      labels: { force: 'Close', restart: 'Close and reopen' },
      primary: 'restart',
    },
  ],
  ['mode=failed&detail=two%20words', { title: 'The screen could not be reloaded' }],
  [
    'mode=hang&team=1',
    { team: 'Team board changes that were not sent can be lost.', labels: { wait: 'Wait', restart: 'Reload' } },
  ],
  ['mode=constructor&detail=crashed', { title: SAVE_PENDING, labels: ALL }],
])('"%s"', (query, expected) => {
  expect(promptContent(new URLSearchParams(query))).toMatchObject(expected);
});
