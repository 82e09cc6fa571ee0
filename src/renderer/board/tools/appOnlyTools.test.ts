import { Box } from 'lucide-react';
import { expect, test } from 'vitest';
import { APP_ONLY_BUNDLE, bundleAppOnlyTools } from './appOnlyTools.ts';

const tool = (id: string, appOnlyChannel?: string) => ({
  id,
  label: 'canvas:label' as const,
  icon: Box,
  ...(appOnlyChannel && { appOnlyChannel }),
});

test('replaces tools without a channel with one entry at the position of the first one', () => {
  const tools = [tool('a'), tool('b', 'x'), tool('c'), tool('d', 'y'), tool('e', 'here')];
  const shown = bundleAppOnlyTools(tools, 'canvas:label', (channel) => channel === 'here');
  expect(shown.map(({ id }) => id)).toEqual(['a', APP_ONLY_BUNDLE, 'c', 'e']);
  expect(bundleAppOnlyTools(tools, 'canvas:label', () => true)).toBe(tools);
});
