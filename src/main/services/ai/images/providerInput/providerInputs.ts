/** What an image edit needs done to its pictures before they are stored, by feature and model. */

import { prepareDetailEditProviderImages } from '../../../../../shared/ai/providerImagePreparation.ts';
import type { ProviderInputRequest } from '../../../../../shared/channels/ai.ts';
import { recordOf } from '../../../../../shared/records/looseValues.ts';
import { dataUrlOf } from '../../../file/assets/assetFolder.ts';
import type { ImageEditContext } from '../imageEditContext.ts';
import { desktopImageEngine } from './desktopImageEngine.ts';
import { padGptImage25DetailEditBundle, padImg2StyleSource } from './gptImage25InputPadding.ts';
import { prepareGptImage25Inputs } from './gptImage25InputPreparer.ts';
import { prepareMaterialVisualizerInputs } from './materialVisualizerInputPreparer.ts';

export async function prepareProviderInputs(context: ImageEditContext, isGpt: boolean): Promise<ImageEditContext> {
  const padded = context.feature === 'img2style' ? await padImg2StyleSource(context, isGpt) : context;
  if (isGpt) return prepareGptImage25Inputs(padded);
  return context.feature === 'material-visualizer' ? prepareMaterialVisualizerInputs(padded) : padded;
}

/** "detail-edit:prepare-provider-input": a window asks before it writes the prompt, whose coordinates move along. */
export async function handleDetailEditPrepareProviderInput(request: ProviderInputRequest) {
  const prepared = await prepareDetailEditProviderImages(recordOf(request), desktopImageEngine);
  const bundle = await padGptImage25DetailEditBundle(prepared, recordOf(recordOf(request).requestPolicy));
  return {
    ...bundle,
    sourceData: Buffer.from(bundle.sourceData).toString('base64'),
    extraImages: bundle.extraImages.map((image) => {
      const { data, mime } = image;
      return data instanceof Uint8Array ? { ...image, data: dataUrlOf(data, String(mime)) } : image;
    }),
  };
}
