/*
 * Checks which product key, name and history category a stored generation record resolves to. Each
 * row gives a record and the expected triple, or null if the record gets no name. Many rows store
 * conflicting values in several places and so fix the order in which the fields are read.
 */
import { expect, it } from 'vitest';
import { resolveGenerationName } from './generationNamePolicy.ts';

const adjust = (version: unknown) => ({ requestPolicy: { adjustRealism: { version } } });

// Two rows show that the first filled field decides even if its value is useless. A version of 0
// in the record hides the nested 1, and "Focus" hides the later "focus". A blank label, by
// contrast, is skipped, so engine_label is still read. The type " img_edit " shows that spaces and
// case don't matter.
it.each([
  ['an unknown type', { type: 'ANALYSIS', options: { feature: 'detail-edit' } }, null],
  ['no record', [1], null],
  ['no name or feature', {}, null],
  ['another spelling of the type', { type: ' img_edit ' }, ['imgEdit', 'Rez Urur', 'IMG_EDIT']],
  ['a feature without domain', { options: { feature: 'Detail_Editor' } }, [null, 'Interior/Arch Edit', 'IMG2IMG']],
  ['a feature that contradicts its type', { type: 'IMG2IMG', feature: 'imgEdit' }, ['imgEdit', 'Rez Urur', 'IMG_EDIT']],
  [
    'a domain in the nested recipe',
    { type: 'IMG2IMG', options: { providerOutput: { img2imgEdit: { domain: 'exterior' } } } },
    ['archEdit', 'Arch Edit', 'IMG2IMG'],
  ],
  [
    'a domain that has no effect',
    { type: 'MATERIAL_VISUALIZER', imageEditDomain: 'interior' },
    ['selectAndChange', 'Rodora & Doriva', 'MATERIAL_VISUALIZER'],
  ],
  ['an Adjust render', { type: 'IMG2IMG', domain: 'interior', ...adjust('1') }, ['adjust', 'Adjust', 'ADJUST']],
  [
    'an Adjust marker that was reset in the record',
    { type: 'IMG2IMG', adjustRealismVersion: 0, ...adjust(1) },
    [null, 'Interior/Arch Edit', 'IMG2IMG'],
  ],
  ['an Adjust marker on an image edit', { type: 'IMG_EDIT', ...adjust(1) }, ['imgEdit', 'Rez Urur', 'IMG_EDIT']],
  [
    'a Focus & Extend mode',
    { type: 'IMG_EDIT', img2imgEdit: { focusExtendMode: 'focus' } },
    ['focusExtend', 'Focus & Extend', 'FOCUS_EXTEND'],
  ],
  [
    'a mode in another spelling',
    { type: 'IMG_EDIT', img2imgEdit: { focusExtendMode: 'Focus' }, requestPolicy: { focusExtendMode: 'focus' } },
    ['imgEdit', 'Rez Urur', 'IMG_EDIT'],
  ],
  [
    'an older label instead of a stored mode',
    { type: 'IMG_EDIT', publicLabel: ' ', engine_label: 'Focus & Extend (NanoBanana2 2K)' },
    ['focusExtend', 'Focus & Extend', 'FOCUS_EXTEND'],
  ],
  [
    'a first label of another tool',
    { type: 'IMG_EDIT', publicLabel: 'Rez Urur', engineName: 'Focus & Extend' },
    ['imgEdit', 'Rez Urur', 'IMG_EDIT'],
  ],
])('returns the name of a generation with %s', (_, record, expected) => {
  // A null result passes through the && unchanged, so rows that expect null use the same
  // comparison.
  const name = resolveGenerationName(record);
  expect(name && [name.productKey, name.name, name.category]).toEqual(expected);
});
