// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import page from './splash.html?raw';

declare global {
  var showTarvexbrdSplashStatus: (status?: object) => void;
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function openSplash(query: string, language: string) {
  history.replaceState(null, '', `/splash.html?${query}`);
  vi.spyOn(navigator, 'language', 'get').mockReturnValue(language);
  const parsed = new DOMParser().parseFromString(page, 'text/html');
  document.body.replaceWith(parsed.body);
  new Function(document.querySelector('script')?.textContent ?? '')();
  return {
    frame: () => document.querySelector('img')?.getAttribute('src'),
    say(status?: object) {
      globalThis.showTarvexbrdSplashStatus(status);
      const line = document.querySelector<HTMLElement>('[role="status"]');
      return line?.hidden ? null : line?.textContent;
    },
  };
}

test('the frames that are there follow each other without end', () => {
  const { frame } = openSplash('frame1=a.png&frame2=&frame4=d.png', 'en-US');
  const seen = [frame()];
  for (const _ of [1, 2]) {
    vi.advanceTimersByTime(180);
    seen.push(frame());
  }
  expect(seen).toEqual(['a.png', 'd.png', 'a.png']);
});

test('without frames there is neither a picture nor a timer', () => {
  expect(openSplash('', 'en-US').frame()).toBeNull();
  expect(vi.getTimerCount()).toBe(0);
});

test.each([
  ['en-US', { phase: 'downloading', percent: 0 }, 'Downloading the new version 0%'],
  ['en-US', { phase: 'downloading', percent: 12.5 }, 'Downloading the new version…'],
  ['KO', { phase: 'checking', percent: null }, '업데이트 확인 중…'],
  ['ko-KR', { phase: 'toString' }, null],
  ['en-US', undefined, null],
])('%s %j shows %s', (language, status, text) => {
  expect(openSplash('', language).say(status)).toBe(text);
});
