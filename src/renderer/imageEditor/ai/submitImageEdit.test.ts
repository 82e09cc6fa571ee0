import { expect, it } from 'vitest';
import { wholePicturePrompt } from './submitImageEdit.ts';

it('names the reference picture of each request for the whole picture', () => {
  const request = { id: 'a', prompt: 'warmer light', maskAssetId: '', reference: null };
  const reference = { assetId: 'oak', label: 'Oak' };
  const text = wholePicturePrompt([
    request,
    { ...request, prompt: 'only the sofa', maskAssetId: 'mask', reference },
    { ...request, prompt: 'an oak floor', reference },
  ]);
  expect(text.split('\n')).toEqual(['warmer light', 'an oak floor', expect.stringContaining('"request_3_ref"')]);
});
