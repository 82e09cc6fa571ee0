/*
 * Checks that `confirmLargePictures` asks once and leaves out oversized images if the user
 * declines, but passes on other files without a question.
 */
import { expect, test, vi } from 'vitest';
import { MAX_ASSET_BYTES } from '../../../shared/limits.ts';
import { confirm } from '../../ui/index.ts';
import { confirmLargePictures } from './importPictures.ts';

vi.mock('../../ui/index.ts', () => ({ addToast: vi.fn(), confirm: vi.fn(async () => false) }));

test('asks to scale down large images only, not other large files', async () => {
  // Overrides the size, so that a file is one byte over the limit without taking up that memory.
  const fileOf = (name: string, type = '') =>
    Object.defineProperty(new File([], name, { type }), 'size', { value: MAX_ASSET_BYTES + 1 });
  const others = [fileOf('house.skp'), fileOf('tour.mp4', 'video/mp4'), new File([], 'small.heic')];
  expect(await confirmLargePictures(others)).toEqual(others);
  expect(confirm).not.toHaveBeenCalled();

  expect(await confirmLargePictures([...others, fileOf('photo.heic')])).toEqual(others);
  expect(confirm).toHaveBeenCalledOnce();
});
