import { expect, it, vi } from 'vitest';
import { copyImagesOfOthers } from './copyImagesOfOthers.ts';

it('replaces the images of others with copies, and keeps the own ones', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const filesOf = (...ids: string[]) => ({
    async readFile(assetId: string) {
      if (!ids.includes(assetId)) throw new Error('not found');
      return new Blob([assetId]);
    },
  });
  const image = (id: string) => ({ type: 'image', props: { url: `tarvexbrd-asset:${id}` } });
  const inline = { type: 'inlineImage', props: { url: 'tarvexbrd-asset:theirs' } };
  const content = [image('own'), { type: 'paragraph', content: [inline], children: [image('theirs'), image('gone')] }];
  const copied = await copyImagesOfOthers(content, 'project', {
    own: filesOf('own'),
    others: filesOf('theirs'),
    store: async (file) => `tarvexbrd-asset:copy-of-${await file.text()}`,
  });
  expect(JSON.stringify(copied)).toBe(JSON.stringify(content).replaceAll(':theirs', ':copy-of-theirs'));
});
