// @vitest-environment jsdom
import { act, createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { OfficeFilesCalls } from '../../../shared/channels/officeFiles.ts';
import { officeRows, retryMissingPictures, useOfficeFacts } from './officeRows.ts';

/**
 * The factory of `vi.mock` runs before the rest of this module, so its function has to come from
 * `vi.hoisted`. A plain constant would not be initialised yet.
 */
const callOffice = vi.hoisted(() => vi.fn());
vi.mock('./officeCalls.ts', () => ({ callOffice }));

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

function Card() {
  useOfficeFacts('board', 'offer');
  return null;
}

test('draws the preview of a spreadsheet if that failed when it was saved, and again after a failure', async () => {
  const row = {
    id: 'offer',
    title: 'Offer',
    kind: 'xlsx',
    sizeBytes: 1,
    hasPreview: false,
    updatedAt: '2030',
  } as const;
  // The list has the file but no facts are stored for it, so the card counts as outdated and reads
  // them when it mounts.
  officeRows.setState({ rowsByBoard: { board: [row] } });
  let isOffline = true;
  callOffice.mockImplementation(
    async (_channel: string, { draw }: OfficeFilesCalls['office-files:preview']['argument']) => {
      if (draw && isOffline) throw new Error('offline');
      return { file: { id: 'offer', kind: 'xlsx' }, previewDataUrl: draw ? 'data:drawn' : null };
    },
  );
  const root = createRoot(document.createElement('div'));
  onTestFinished(() => act(() => root.unmount()));
  await act(async () => root.render(createElement(Card)));
  expect(officeRows.getState().facts.offer?.picture).toBeNull();
  // The plain read returned no picture, which led to a second call with `draw`, and that one
  // failed.
  expect(callOffice).toHaveBeenCalledTimes(2);

  isOffline = false;
  // This drops the facts whose picture is null, so the mounted card reads and draws again: 2 + 2 =
  // 4 calls.
  await act(async () => retryMissingPictures());
  expect(officeRows.getState().facts.offer?.picture).toBe('data:drawn');
  expect(callOffice).toHaveBeenCalledTimes(4);
});
