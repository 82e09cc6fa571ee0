import { expect, it } from 'vitest';
import { toBoardContent } from '../../../shared/board/content/storedForm.ts';
import { editedContent } from './lostEdits.ts';

const node = (id: string, more = {}) => ({ id, type: 'textNode', position: { x: 0, y: 0 }, data: {}, ...more });
const nodes = [node('frame'), node('inside', { parentId: 'frame' }), node('lamp'), node('sofa')];
const base = toBoardContent({ nodes, planning: { ganttTasks: [{ id: 'demolition' }] } });

it.each([
  [
    'a changed item with its frame',
    { nodes: nodes.with(1, node('inside', { parentId: 'frame', data: { text: 'oak' } })) },
    ['frame', 'inside'],
  ],
  [
    'a new connector with both ends',
    { edges: [{ id: 'tie', source: 'lamp', target: 'sofa' }] },
    ['lamp', 'sofa', 'tie'],
  ],
  ['the whole schedule if it was changed', { planning: { ganttTasks: [{ id: 'painting' }] } }, ['painting']],
  ['nothing if items were only deleted', { nodes: nodes.slice(0, 3) }, null],
])('saves %s', (_, edits, expected) => {
  const content = editedContent({ base, mine: toBoardContent({ ...base, ...edits }) });
  const tasks = (content?.planning.ganttTasks ?? []) as { id: string }[];
  expect(content && [...content.nodes, ...content.edges, ...tasks].map(({ id }) => id)).toEqual(expected);
});
