/*
 * Checks that the viewer's page contains the exact empty root element that `addExtractHint` looks
 * for and fills.
 */
import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { addExtractHint } from './offlineTour.ts';

it('tells visitors to extract the archive if its page was opened alone', () => {
  const page = readFileSync('src/renderer/vr/page/index.html', 'utf8');
  expect(addExtractHint(page)).toMatch(/<div id="root">.*Extract the ZIP file first/s);
});
