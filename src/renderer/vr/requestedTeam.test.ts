// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { followRequestedTeam, requestTeam } from './requestedTeam.ts';

test('passes on each request, also for the same team and before the window has opened', () => {
  const shown: string[] = [];
  /** Browsers send this event to the other windows. */
  const request = (newValue: string) => {
    requestTeam(newValue);
    dispatchEvent(new StorageEvent('storage', { key: localStorage.key(0), newValue }));
  };
  request('studio');
  const release = followRequestedTeam((id) => shown.push(id));
  request('studio');
  request('studio');
  release();
  request('branch');
  expect(shown).toEqual(['studio', 'studio', 'studio']);
});
