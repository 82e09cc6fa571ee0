// @vitest-environment jsdom
import { expect, test, vi } from 'vitest';
import { openTestScreen } from '../../ui/testScreen.ts';
import { SceneSound } from './SceneSound.tsx';

vi.mock('./assets.tsx', () => ({ useVrAssetUrl: () => 'blob:rain' }));

test('pauses the sound while the page is hidden', async () => {
  const calls: string[] = [];
  vi.spyOn(HTMLMediaElement.prototype, 'play').mockImplementation(async () => void calls.push('play'));
  vi.spyOn(HTMLMediaElement.prototype, 'pause').mockImplementation(() => void calls.push('pause'));
  const { close } = await openTestScreen(<SceneSound asset={null} isMuted={false} />);
  for (const isHidden of [true, false]) {
    vi.spyOn(document, 'hidden', 'get').mockReturnValue(isHidden);
    document.dispatchEvent(new Event('visibilitychange', { bubbles: true }));
  }
  expect(calls).toEqual(['play', 'pause', 'play']);
  close();
});
