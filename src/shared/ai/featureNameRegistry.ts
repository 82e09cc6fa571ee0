/** The names of the AI features as users see them: on nodes, in the history, in job lists, menus and messages. */

export const PRODUCTS = Object.freeze({
  interiorEdit: 'Interior Edit',
  archEdit: 'Arch Edit',
  interiorGenerate: 'Interior Generate',
  archGenerate: 'Arch Generate',
  interiorPreset: 'Interior Preset',
  archPreset: 'Arch Preset',
  selectAndChange: 'Rodora & Doriva',
  imgCreate: 'Vad Aruvod',
  imgEdit: 'Rez Urur',
  focusExtend: 'Focus & Extend',
  adjust: 'Adjust',
  bgRemove: 'BG Remover',
  magicErase: 'Magic Erase',
  upscaler: 'Upscaler',
  video: 'Video',
  make3d: '3D',
  textureExtraction: 'Get Texture',
  seamlessTexture: 'Seamless Texture',
  pbrTexture: 'PBR Texture',
  tileManager: 'Tile Manager',
});

export type ProductKey = keyof typeof PRODUCTS;

/** "adjust" has no menu of its own. */
export const MENU_ID_TO_PRODUCT = Object.freeze({
  editor: 'interiorEdit',
  architectureEdit: 'archEdit',
  conceptToImage: 'interiorGenerate',
  architectureGenerate: 'archGenerate',
  img2style: 'interiorPreset',
  architectureStyle: 'archPreset',
  materialVisualizer: 'selectAndChange',
  textToImage: 'imgCreate',
  imgEdit: 'imgEdit',
  focusExtend: 'focusExtend',
  bgremove: 'bgRemove',
  magicErase: 'magicErase',
  upscaler: 'upscaler',
  video: 'video',
  make3d: 'make3d',
  textureExtraction: 'textureExtraction',
  seamlessTexture: 'seamlessTexture',
  pbrTexture: 'pbrTexture',
  tileManager: 'tileManager',
} as const satisfies Readonly<Record<string, ProductKey>>);

/** Keyed by the image-edit feature, and by its domain if the name depends on it. */
export const FEATURE_DOMAIN_TO_PRODUCT = Object.freeze({
  'detail-edit:interior': 'interiorEdit',
  'detail-edit:architecture': 'archEdit',
  'conceptToImage:interior': 'interiorGenerate',
  'conceptToImage:architecture': 'archGenerate',
  'img2style:interior': 'interiorPreset',
  'img2style:architecture': 'archPreset',
  'material-visualizer': 'selectAndChange',
  textToImage: 'imgCreate',
  imgEdit: 'imgEdit',
} as const satisfies Readonly<Record<string, ProductKey>>);

/** Names for features without a known domain. The keys are all aliases that jobs and history entries have ever used. */
export const BASE_PRODUCTS = Object.freeze({
  'detail-edit': 'Interior/Arch Edit',
  img2img: 'Interior/Arch Edit',
  IMG2IMG: 'Interior/Arch Edit',
  conceptToImage: 'Interior/Arch Generate',
  'concept-to-image': 'Interior/Arch Generate',
  CONCEPT_TO_IMAGE: 'Interior/Arch Generate',
  img2style: 'Interior/Arch Preset',
  'style-render': 'Interior/Arch Preset',
  IMG2STYLE: 'Interior/Arch Preset',
  'material-visualizer': 'Rodora & Doriva',
  material_visualizer: 'Rodora & Doriva',
  materialVisualizer: 'Rodora & Doriva',
  MATERIAL_VISUALIZER: 'Rodora & Doriva',
  textToImage: 'Vad Aruvod',
  CREATION: 'Vad Aruvod',
  imgEdit: 'Rez Urur',
  'img-edit': 'Rez Urur',
  IMAGE_EDIT: 'Rez Urur',
});

export function getProductName(productKey: unknown): string | null {
  return lookUp(PRODUCTS, productKey);
}

/** Returns null for unknown features; the caller then keeps its existing label. */
export function getFeatureBaseName(featureAlias: unknown): string | null {
  return lookUp(BASE_PRODUCTS, featureAlias);
}

export function productForMenuId(menuId: unknown): ProductKey | null {
  return lookUp(MENU_ID_TO_PRODUCT, menuId);
}

export function productForFeatureDomain(feature: unknown, domain?: unknown): ProductKey | null {
  const joined = typeof feature === 'string' && typeof domain === 'string' ? `${feature}:${domain}` : null;
  return lookUp(FEATURE_DOMAIN_TO_PRODUCT, joined) ?? lookUp(FEATURE_DOMAIN_TO_PRODUCT, feature);
}

export function getMenuItemDisplayName(menuId: unknown): string | null {
  return getProductName(productForMenuId(menuId));
}

/** Checks own properties only, because the keys come from stored records and could be "constructor". */
function lookUp<Value>(table: Readonly<Record<string, Value>>, key: unknown): Value | null {
  return typeof key === 'string' && Object.hasOwn(table, key) ? (table[key] ?? null) : null;
}
