/** Decides by feature and model how the images of an image edit are prepared before they are uploaded. */

import { prepareDetailEditProviderImages } from '../../../../../shared/ai/providerImagePreparation.ts';
import type { ProviderInputRequest } from '../../../../../shared/channels/ai.ts';
import { codedError, codeOf, messageOf } from '../../../../../shared/errors/codedError.ts';
import { type LooseRecord, recordOf } from '../../../../../shared/records/looseValues.ts';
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

/**
 * Answers "detail-edit:prepare-provider-input". Windows call it before they write the prompt, because padding moves the
 * coordinates in it.
 */
export async function handleDetailEditPrepareProviderInput(request: ProviderInputRequest) {
  const bundle = await prepareBundle(recordOf(request)).catch((cause) => {
    // A page would only receive the Korean message, but it has texts in both languages for the code.
    throw codedError(codeOf(cause) ?? messageOf(cause), { cause });
  });
  return {
    ...bundle,
    sourceData: Buffer.from(bundle.sourceData).toString('base64'),
    extraImages: bundle.extraImages.map((image) => {
      const { data, mime } = image;
      return data instanceof Uint8Array ? { ...image, data: dataUrlOf(data, String(mime)) } : image;
    }),
  };
}

async function prepareBundle(request: LooseRecord) {
  const prepared = await prepareDetailEditProviderImages(request, desktopImageEngine);
  return padGptImage25DetailEditBundle(prepared, recordOf(request.requestPolicy));
}
