import { expect, test } from 'vitest';
import type { ImageDocument } from '../../../shared/imageEditor/imageDocument.ts';
import { extendedFrame } from './extendDocument.ts';
import { readDocumentTarget } from './sentRuns.ts';

const box = { x: -100, y: 0, width: 500, height: 200 };

test.each([
  ['enlarges the document', 400, { extendedFrom: { width: 400, height: 200 } }, box],
  ['keeps the size that the user has chosen since', 450, { extendedFrom: { width: 400, height: 200 } }, null],
  ['keeps the size for other results', 400, {}, null],
])('%s', (_, width, change, expected) => {
  const run = { tool: 'focusExtend', sourceId: null, width: 500, height: 200, box };
  const saved = readDocumentTarget({ docId: 'document', run, place: { at: box, change } });
  if (!saved) throw new Error('The run could not be read.');
  expect(extendedFrame({ width, height: 200, layers: [] } as unknown as ImageDocument, saved)).toEqual(expected);
});
