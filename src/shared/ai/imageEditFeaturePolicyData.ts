export interface ImageEditFeaturePolicy {
  /** The `type` of history entries that this feature creates. */
  readonly historyType: string;
  readonly usageFeature: string;
  readonly parentFeature: string;
  readonly jobType: string;
  /** The start of the public label of a result, such as "Image Stylizer (NanoBanana2 1K)". */
  readonly labelPrefix: string;
}

const features = {
  'detail-edit': featurePolicy('detail-edit', 'IMG2IMG', 'Detail Editor'),
  imgEdit: featurePolicy('imgEdit', 'IMG2IMG', 'Rez Urur'),
  img2style: featurePolicy('img2style', 'IMG2STYLE', 'Image Stylizer'),
  conceptToImage: featurePolicy('conceptToImage', 'CONCEPT_TO_IMAGE', 'Concept Generator'),
  textToImage: featurePolicy('textToImage', 'TEXT_TO_IMAGE', 'Vad Aruvod'),
  'material-visualizer': featurePolicy('material-visualizer', 'IMG2IMG', 'Vozizora Vavedevodi'),
};

export type ImageEditFeature = keyof typeof features;

export const imageEditFeaturePolicyData = {
  features,
  /**
   * The exact values that team tools send and team recipes store. Text-to-image isn't listed, because team boards
   * handle it separately.
   */
  teamImageFeatures: ['detail-edit', 'imgEdit', 'img2style', 'conceptToImage', 'material-visualizer'],
};

function featurePolicy(feature: string, historyType: string, labelPrefix: string): ImageEditFeaturePolicy {
  return Object.freeze({
    historyType,
    usageFeature: feature,
    parentFeature: 'image-edit',
    jobType: feature,
    labelPrefix,
  });
}
