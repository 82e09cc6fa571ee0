import { expect, it } from 'vitest';
import type { VrProject } from '../../../../shared/vr/model.ts';
import { createEmptyVrProject } from '../../../../shared/vr/project.ts';
import { compareWithSource, contentHash } from './vrSourceContent.ts';

const empty = createEmptyVrProject('Tower');
const types = ['a', 'b'].map((id) => ({ id, name: id, startSceneId: null }));
const saved: VrProject = { ...empty, types, activeTypeId: 'a' };
const binding = { revision: 1, savedContentHash: contentHash(saved), assetIds: {} };
const elsewhere = { ...saved, title: 'Changed on another computer' };

it.each([
  ['no edits', {}, 'outdated'],
  ['another type was opened', { activeTypeId: 'b' }, 'outdated'],
  ['an edit', { title: 'Changed here' }, 'conflict'],
  ['an edit after another type was opened', { activeTypeId: 'b', title: 'Changed here' }, 'conflict'],
])('compares a tour with a newer cloud copy: %s', (_, change, state) => {
  const local = { ...saved, ...change };
  expect(compareWithSource(local, binding, { project: elsewhere, revision: 2 })).toBe(state);
});
