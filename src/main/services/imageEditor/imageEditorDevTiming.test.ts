/*
 * Checks the timing log by writing real lines to a temporary folder and reading them back. Each
 * test makes its own logger, sends it records, and waits for the queued writes before it compares.
 * The time stamp is dropped from each line, because it differs from run to run.
 */
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { createImageEditorDevTiming } from './imageEditorDevTiming.ts';

function open(isEnabled = true) {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'tarvexbrd-timing-'));
  onTestFinished(() => fs.rmSync(folder, { recursive: true }));
  const timing = createImageEditorDevTiming({ isEnabled: () => isEnabled, folder: () => folder });
  const lines = async () => {
    await timing.written();
    const file = path.join(folder, 'image-editor-timing.jsonl');
    if (!fs.existsSync(file)) return [];
    const texts = fs.readFileSync(file, 'utf8').trim().split('\n');
    return texts.map((line) => {
      const { at: _, ...record } = JSON.parse(line);
      return record;
    });
  };
  return { timing, lines };
}

// The first note comes before the start event and the last one after the end event, so neither is
// logged. The start event itself is not written either. 12.3456 is rounded to one decimal, 12.3.
it('logs only while a document is being opened', async () => {
  const { timing, lines } = open();
  timing.note({ kind: 'asset.load', ms: 1 });
  timing.received({ kind: 'document', event: 'start' });
  timing.note({ kind: 'asset.load', ms: 12.3456 });
  timing.received({ kind: 'document', event: 'end' });
  timing.note({ kind: 'asset.load', ms: 2 });
  expect(await lines()).toEqual([
    { kind: 'asset.load', ms: 12.3, during: ['document'] },
    { kind: 'document', event: 'end' },
  ]);
});

it('leaves out all personal data', async () => {
  const { timing, lines } = open();
  const secrets = {
    assetId: 1,
    imageUrl: 2,
    boardName: 3,
    note: 'f'.repeat(32),
    title: '거실',
    far: { a: { b: { c: {} } } },
  };
  // "name" stays because the pattern for private fields needs a character before it, as in
  // "boardName". "note" and "title" have harmless names and are dropped for their values. In the
  // list, NaN becomes null to keep its place.
  timing.received({ kind: 'document', name: 'read', steps: [1, Number.NaN, { userCount: 1, ms: 2 }], ...secrets });
  expect(await lines()).toEqual([
    { kind: 'document', name: 'read', steps: [1, null, { ms: 2 }], far: { a: { b: {} } } },
  ]);
});

it('writes nothing in an installed program', async () => {
  const { timing, lines } = open(false);
  timing.received({ kind: 'document', event: 'start' });
  timing.note({ kind: 'asset.load' });
  expect([timing.running(), await lines()]).toEqual([[], []]);
});
