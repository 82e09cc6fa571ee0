import { expect, it, vi } from 'vitest';
import { addToast } from '../../ui/index.ts';
import { createFileNotices } from './fileNotices.ts';

vi.mock('../../ui/index.ts', () => ({ addToast: vi.fn() }));

it('shows one message for all files that fail for the same reason', () => {
  const notify = createFileNotices((names) => `Not added: ${names}`);
  for (const name of ['a', 'b', 'c', 'd', 'e']) notify(name, 'The disk is full.');
  notify('f', 'The file is damaged.');
  const shown = new Map(vi.mocked(addToast).mock.calls.map(([{ replaceKey, title }]) => [replaceKey, title]));
  expect([...shown.values()]).toEqual(['Not added: a, b, c +2', 'Not added: f']);
});
