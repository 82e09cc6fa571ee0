/** The two ways to create a material: from a part of an image, or as a seamless texture from the whole image. */
import { PRODUCTS } from './featureNameRegistry.ts';

export const TEXTURE_FEATURE_VARIANT_GET_TEXTURE = 'get_texture';
export const TEXTURE_FEATURE_VARIANT_SEAMLESS_TEXTURE = 'seamless_texture';

export interface TextureFeatureVariant {
  id: string;
  historyType: string;
  /** The server's name for it. */
  pipeline: string;
  resultLabel: string;
}

export const TEXTURE_FEATURE_VARIANTS = {
  get_texture: {
    id: TEXTURE_FEATURE_VARIANT_GET_TEXTURE,
    historyType: 'TEXTURE_EXTRACTION',
    pipeline: 'zivodo_selection_crop',
    resultLabel: PRODUCTS.textureExtraction,
  },
  seamless_texture: {
    id: TEXTURE_FEATURE_VARIANT_SEAMLESS_TEXTURE,
    historyType: 'SEAMLESS_TEXTURE',
    pipeline: 'zivodo_full_image',
    resultLabel: PRODUCTS.seamlessTexture,
  },
} as const satisfies Record<string, TextureFeatureVariant>;

const SEAMLESS_WORDS = ['seamless_texture', 'seamless_pro', 'seamless texture', 'seamless-texture', 'seamlesspro'];

export function normalizeTextureFeatureVariant(value: unknown): TextureFeatureVariant {
  const isSeamless = typeof value === 'string' && SEAMLESS_WORDS.includes(value.trim().toLowerCase());
  return TEXTURE_FEATURE_VARIANTS[isSeamless ? 'seamless_texture' : 'get_texture'];
}
