/*
 * Checks that `canPublish` needs a job, a result and a feature name, by taking away one of them
 * per case.
 */
import { expect, test } from 'vitest';
import type { HistoryEntry } from '../../../shared/history/historyEntry.ts';
import { canPublish } from './historyList.ts';

/**
 * Meets all conditions, so a false answer comes from the field that the case replaces.
 */
const entry = {
  type: 'TEXT_TO_IMAGE',
  status: 'success',
  apiGenerationId: 'job',
  resultAssetId: 'result',
  options: {},
} as HistoryEntry;

test.each([
  ['a picture from the server', {}, true],
  ['a picture made in the window', { apiGenerationId: null }, false],
  ['a failed run', { resultAssetId: null }, false],
  ['a tool that the gallery does not list', { type: 'UPSCALE' }, false],
])('offers to publish %s: %s', (_, changes, expected) => {
  expect(canPublish({ ...entry, ...changes })).toBe(expected);
});
