// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { ToolSession } from '../../kit/page/useTool.ts';
import { readVideoSettings } from '../../tools/video.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const { storePicture } = vi.hoisted(() => ({ storePicture: vi.fn() }));
vi.mock('../../run/storePicture.ts', () => ({ storePicture }));
vi.mock('../../../../shared/ai/videoReferenceInputs.ts', async (original) => ({
  ...(await original<object>()),
  readMp4DurationSeconds: () => 5,
}));

import { ReferenceInputs } from './ReferenceInputs.tsx';

test.each([
  ['adds a reference video after it was stored', false, 1],
  ['ignores a reference video that was stored after the user has left', true, 0],
])('%s', async (_, hasLeft, changes) => {
  const stored = Promise.withResolvers<string>();
  storePicture.mockReturnValue(stored.promise);
  const onChange = vi.fn();
  const whileStarting = vi.fn((start: () => unknown) => start());
  const session = { boardId: null, isStarting: false, whileStarting } as unknown as ToolSession;
  const screen = document.createElement('div');
  const root = createRoot(screen);
  const settings = readVideoSettings({ mode: 'references' }, { isTeam: false });
  await act(async () => root.render(<ReferenceInputs session={session} settings={settings} onChange={onChange} />));
  const input = screen.querySelector('input') as HTMLInputElement;
  const file = Object.assign(new File(['video'], 'a.mp4', { type: 'video/mp4' }), {
    arrayBuffer: async () => new ArrayBuffer(1),
  });
  Object.defineProperty(input, 'files', { value: [file] });
  await act(async () => input.dispatchEvent(new Event('change', { bubbles: true })));
  expect(storePicture).toHaveBeenCalled();
  expect(whileStarting).toHaveBeenCalledOnce();
  if (hasLeft) await act(async () => root.unmount());
  await act(async () => stored.resolve('asset'));
  expect(onChange).toHaveBeenCalledTimes(changes);
});
