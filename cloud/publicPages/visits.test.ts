import { expect, it } from 'vitest';
import { isVisit } from './visits.ts';

it.each([
  ['Mozilla/5.0 (iPhone; CPU iPhone OS 18_1 like Mac OS X) AppleWebKit/605.1.15 Mobile/15E148 KAKAOTALK 25.1.0', true],
  ['Mozilla/5.0 (Linux; Android 13; CUBOT X30) AppleWebKit/537.36 Chrome/130.0 Mobile Safari/537.36', true],
  ['facebookexternalhit/1.1; kakaotalk-scrap/1.0; +https://devtalk.kakao.com/t/scrap/33984', false],
  ['Slackbot-LinkExpanding 1.0 (+https://api.slack.com/robots)', false],
  ['Mozilla/5.0 (compatible; Yeti/1.1; +https://naver.me/spd)', false],
])('counts people, but not messengers and search engines: %s', (userAgent, expected) => {
  expect(isVisit({ method: 'GET', userAgent })).toBe(expected);
  expect(isVisit({ method: 'HEAD', userAgent })).toBe(false);
});
