// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { AI_TOOLS } from '../ai/allTools.ts';
import { entryOfTeam } from '../ai/history/teamEntries.ts';
import { registerAiTools, toolOfEntry } from '../ai/tools/registry.ts';
import { IMAGE_EDITOR_TOOLS } from '../imageEditor/ai/editorTools.ts';

// `toolOfEntry` looks tools up in the registry, which has to be filled before the cases run.
registerAiTools([...AI_TOOLS, ...IMAGE_EDITOR_TOOLS]);

// The first two cases share the feature "imgEdit". Only the extend mode in the recipe tells them
// apart, so a lookup by feature alone would fail here.
test.each([
  ['focusExtend', { feature: 'imgEdit', img2imgEdit: { focusExtendMode: 'extend' } }],
  ['imgEdit', { feature: 'imgEdit' }],
  ['detailEdit', { feature: 'detail-edit' }],
  ['materialVisualizer', { feature: 'material-visualizer' }],
])('lists results of %s in the history of a team under this tool', (tool, recipe) => {
  expect(toolOfEntry(entryOfTeam({ type: 'IMG2IMG', recipe } as never))?.id).toBe(tool);
});
