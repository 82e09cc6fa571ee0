/*
 * Checks how free-form labels, stored records and prompts become prompt vocabulary. The tables pin
 * down which keyword wins when a label matches several, and the later cases cover text that is
 * carried over, deduplicated or inserted. The cases share no state, so they can run in any order.
 */
import { expect, it } from 'vitest';
import {
  areaPromptText,
  carrySurfaceInstruction,
  classifyPersonMotionKey,
  peopleStampKey,
  presetInstructionItems,
  surfaceDescriptorPhrase,
  surfaceKindOfLabel,
  withGlobalConstraints,
} from './editVocabulary.ts';

// The first row contains both the wall and the floor word, so it fails if the floor entry is moved
// ahead of the wall entry.
it.each([
  ['벽지 바닥', 'wall'],
  ['Glass door', 'glass'],
  [' CEILING ', 'ceiling'],
  ['', null],
  ['sofa', null],
])('classifies the surface %j as %j', (label, kind) => expect(surfaceKindOfLabel(label)).toBe(kind));

// "stand" counts only as the whole label, which is why "bystander" finds nothing.
it.each([
  ['Child seat', 'seated'],
  ['kid', 'child'],
  ['stand', 'standing'],
  ['bystander', null],
  ['car', 'car'],
  ['Car motion', 'carMotion'],
  ['', null],
])('classifies the figure %j as %j', (label, key) => {
  expect(classifyPersonMotionKey(label)).toBe(key);
  expect(peopleStampKey(label)).toBe(key ?? 'standing');
});

it('moves the instruction of a removed surface to the next surface of its group', () => {
  const entry = (surfaceId: string, groupKey: string, instruction: string) => ({
    surfaceId,
    groupKey,
    instruction,
    refAssetId: null,
    refAsset: null,
  });
  const entries = [entry('a', 'floor', 'oak'), entry('b', 'wall', ''), entry('c', 'floor', '')];
  // "b" comes next but belongs to another group, so "oak" skips it and lands on "c".
  expect(carrySurfaceInstruction(entries, 'a').map((each) => each.instruction)).toEqual(['', 'oak']);
  expect(carrySurfaceInstruction(entries, 'c').map((each) => each.instruction)).toEqual(['oak', '']);
  // `toBe` requires the same array back, not an equal copy.
  expect(carrySurfaceInstruction(entries, null)).toBe(entries);
});

it('describes areas and surfaces without repeating itself', () => {
  expect(areaPromptText({ label: 'Sofa', name: 'sofa', material: 'linen' })).toBe('Sofa\nMaterial: linen');
  expect(areaPromptText({}, 'Area 2')).toBe('Area 2');
  // "Floor surface" says no more than the kind, so the search goes on to the label.
  expect(surfaceDescriptorPhrase({ material: 'Floor surface', label: 'oak planks' }, 'floor')).toBe('oak planks');
});

it('adds the constraints only once, after existing ones', () => {
  const once = withGlobalConstraints('Make it warmer');
  expect(once.split('\n').slice(0, 2)).toEqual(['[Global Constraints]', expect.stringMatching(/^- /)]);
  expect(withGlobalConstraints(once)).toBe(once);
  // The leading space shows that the header is matched after trimming. The built-in rules start at
  // index 3, right behind "- Two", and the blank line still separates them from the request.
  const lines = withGlobalConstraints(' [Global Constraints]\n- One\n- Two\n\nMake it warmer').split('\n');
  expect([lines[2], lines[3]?.startsWith('- Change only'), lines.at(-2)]).toEqual(['- Two', true, '']);
});

it('lists the selected presets in the order of the categories', () => {
  const catalog = [{ key: 'lighting', id: 'golden', label: 'Golden hour', prompt: 'low sun' }] as const;
  expect(presetInstructionItems({ extra: 'old-one', lighting: 'golden' }, catalog)).toMatchObject([
    { key: 'lighting', category: 'Lighting', label: 'Golden hour', prompt: 'low sun', slug: null },
    { key: 'extra', label: 'old one', prompt: '' },
  ]);
});
