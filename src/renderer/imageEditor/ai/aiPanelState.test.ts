import { expect, test } from 'vitest';
import { aiPanel, newRequest, openPanelFor, resetPanelFor } from './aiPanelState.ts';

test('keeps the requests for a document away from the next one', () => {
  const typed = () => aiPanel.getState().requests.map(({ prompt, area }) => ({ prompt, area }));
  const open = (docId: string, width = 400) => {
    openPanelFor([docId, `photo of ${docId[0]}`]);
    resetPanelFor(`${docId} ${width}`);
  };
  open('kitchen');
  aiPanel.setState({ requests: [{ ...newRequest(), prompt: 'a red sofa', area: null }], framePrompt: 'a garden' });
  open('office');
  expect(typed()).toEqual([{ prompt: '', area: 'current' }]);
  expect(aiPanel.getState().framePrompt).toBe('');
  open('kitchen');
  expect(typed()).toEqual([{ prompt: 'a red sofa', area: null }]);
  for (const [docId, width] of [
    ['kitchen', 300],
    ['k2', 400],
  ] as const) {
    open(docId, width);
    expect(typed()).toEqual([{ prompt: 'a red sofa', area: 'current' }]);
  }
});
