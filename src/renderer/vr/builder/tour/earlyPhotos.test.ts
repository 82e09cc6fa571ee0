import { expect, it, vi } from 'vitest';
import { addToast } from '../../../ui/index.ts';
import { keepEarlyPhotos, keepPhotosWhile, takeEarlyPhotos } from './earlyPhotos.ts';

vi.mock('../../../ui/index.ts', () => ({ addToast: vi.fn() }));

it('reports photos of a tour if the user opens another one instead', async () => {
  const [hall, kitchen] = [new File([], 'hall.jpg'), new File([], 'kitchen.jpg')];
  await keepPhotosWhile(async () => keepEarlyPhotos([hall]));
  await keepPhotosWhile(async () => keepEarlyPhotos([kitchen]));
  expect(addToast).toHaveBeenCalledTimes(1);
  expect(takeEarlyPhotos()).toEqual([kitchen]);
});

it('keeps photos for the newer tour if the request for the previous one ends later', async () => {
  const kitchen = new File([], 'kitchen.jpg');
  const { promise, reject } = Promise.withResolvers<void>();
  const previous = keepPhotosWhile(() => promise);
  await keepPhotosWhile(async () => {
    reject(new Error('superseded'));
    await expect(previous).rejects.toThrow('superseded');
    keepEarlyPhotos([kitchen]);
  });
  expect(takeEarlyPhotos()).toEqual([kitchen]);
});

it('adds photos to the tour that is created for them', async () => {
  const [hall, kitchen] = [new File([], 'hall.jpg'), new File([], 'kitchen.jpg')];
  await keepPhotosWhile(async () => keepEarlyPhotos([kitchen]), [hall]);
  expect(takeEarlyPhotos()).toEqual([hall, kitchen]);
});
